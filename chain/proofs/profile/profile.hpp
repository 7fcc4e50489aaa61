#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "chain/proofs/profile/relations.hpp"
#include "chain/stark/commitment/leaf_hash.hpp"
#include "foundation/values/bytes/bytes.hpp"

namespace korvane::proofs {

// How proofs with salts are made and checked. Its identity names the backend alone; what is proved,
// and for which network, is bound by the identity of the frame and by the transcript.
struct Profile {
  static constexpr std::size_t SALT_ELEMENTS = 9;  // random elements hashed behind every row

  FriParams params;

  static Profile transaction() { return {TRANSACTION_IN_FORCE.params}; }
  static Profile settlement() { return {SETTLEMENT_IN_FORCE.params}; }
  static Profile issuance() { return {ISSUANCE_IN_FORCE.params}; }

  bool operator==(const Profile&) const = default;

  stark::Parameters parameters() const { return params.with_salts(SALT_ELEMENTS); }
  std::size_t minimum_height() const { return params.hiding_min_height(); }
  Id id() const;
};

// Rows of committed columns are hashed with SHAKE256 behind this header, and not with the field's
// own hash as everything else is.
std::array<std::uint8_t, stark::ShakeLeafHash::HEADER_BYTES> input_leaf_header(const Id& profile);

}  // namespace korvane::proofs
