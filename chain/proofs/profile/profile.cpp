#include "chain/proofs/profile/profile.hpp"

#include <algorithm>
#include <string_view>

#include "chain/stark/field/extension.hpp"
#include "chain/stark/field/poseidon2.hpp"
#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::proofs {
namespace {

const crypto::HashContext PROFILE_ID("pelmira retained independent input leaf profile v3");
constexpr std::string_view PROFILE_NAME = "native-d8-w24-independent-input-leaf-v3";
constexpr std::string_view SUITE = "shake256/canonical-u32le/count-u64le/map64x31/12/v1";
constexpr std::uint16_t PROFILE_VERSION = 3;

}  // namespace

Id Profile::id() const {
  ByteWriter writer;
  writer.text(PROFILE_NAME).text(SUITE).u16(PROFILE_VERSION);
  writer.u32(stark::Extension::DEGREE).u32(stark::HASH_WIDTH).u32(stark::HASH_RATE);
  writer.u32(stark::Digest::ELEMENTS).u32(SALT_ELEMENTS).u32(stark::RANDOM_CODEWORDS);
  writer.u32(stark::INPUT_CAP_HEIGHT).u32(stark::FOLD_CAP_HEIGHT);
  writer.u32(params.log_blowup).u32(params.num_queries).u32(params.query_pow_bits);
  writer.u32(params.commit_pow_bits).u32(params.batch_pow_bits).u32(params.max_log_arity);
  writer.u32(0);  // log2 of the final polynomial's length
  return PROFILE_ID.hash(writer.view());
}

std::array<std::uint8_t, stark::ShakeLeafHash::HEADER_BYTES> input_leaf_header(const Id& profile) {
  ByteWriter writer(stark::ShakeLeafHash::HEADER_BYTES);
  writer.text("PELMIRA-NATIVE-INPUT-LEAF").u8(0).u16(1);
  writer.u8(1);  // the kind of leaf: a row of committed columns
  writer.u32(stark::Field::ORDER).u8(Profile::SALT_ELEMENTS).u8(stark::Digest::ELEMENTS);
  writer.u8(1);  // how squeezed words become elements
  writer.bytes(profile);
  std::array<std::uint8_t, stark::ShakeLeafHash::HEADER_BYTES> header;
  std::ranges::copy(writer.view(), header.begin());
  return header;
}

}  // namespace korvane::proofs
