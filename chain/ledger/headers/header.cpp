#include "chain/ledger/headers/header.hpp"

#include <cstring>

#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::ledger {

const crypto::HashContext BODY_CONTEXT("pelmira zer2 canonical block body v1");

namespace {

const crypto::HashContext SEED_CONTEXT("pelmira zer2 header pow seed v1");
const crypto::HashContext ID_CONTEXT("pelmira zer2 block identity v1");

constexpr std::uint8_t START[6] = {'P', 'M', 'E', '2', 2, 0};

enum Offset : std::size_t {
  CHAIN_ID = 6,
  HEIGHT = 38,
  PARENT_ID = 46,
  TIMESTAMP = 78,
  TARGET = 86,
  EXECUTION = 118,
  BODY = 150,
  NONCE = 182,
};
static_assert(NONCE == Header::SEED_BYTES && NONCE + 8 == Header::BYTES);

}  // namespace

std::expected<FixedBytes<Header::BYTES>, HeaderError> Header::encode() const {
  if (target == WorkTarget{}) return std::unexpected(HeaderError::target);
  FixedBytes<BYTES> result;
  std::uint8_t* const to = result.data();
  const auto put = [to](std::size_t offset, const Id& value) {
    std::memcpy(to + offset, value.data(), value.size());
  };
  std::memcpy(to, START, sizeof START);
  put(CHAIN_ID, chain_id);
  store_le(to + HEIGHT, height);
  put(PARENT_ID, parent_id);
  store_le(to + TIMESTAMP, timestamp);
  put(TARGET, target);
  put(EXECUTION, execution_commitment);
  put(BODY, body_commitment);
  store_le(to + NONCE, nonce);
  return result;
}

std::expected<Header, HeaderError> Header::decode(ByteView bytes, const Id& expected_chain_id) {
  if (bytes.size() != BYTES || !equal(bytes.first<sizeof START>(), START)) {
    return std::unexpected(HeaderError::encoding);
  }
  const auto id_at = [bytes](std::size_t offset) {
    return fixed_bytes<32>(bytes.subspan(offset).first<32>());
  };
  const auto number_at = [bytes](std::size_t offset) {
    return load_le<std::uint64_t>(bytes.data() + offset);
  };
  Header header;
  header.chain_id = id_at(CHAIN_ID);
  header.height = number_at(HEIGHT);
  header.parent_id = id_at(PARENT_ID);
  header.timestamp = number_at(TIMESTAMP);
  header.target = id_at(TARGET);
  header.execution_commitment = id_at(EXECUTION);
  header.body_commitment = id_at(BODY);
  header.nonce = number_at(NONCE);
  if (header.chain_id != expected_chain_id) return std::unexpected(HeaderError::network);
  if (header.target == WorkTarget{}) return std::unexpected(HeaderError::target);
  return header;
}

std::expected<Id, HeaderError> Header::seed() const {
  const auto encoding = KORVANE_TRY(encode());
  return SEED_CONTEXT.hash(ByteView(encoding.bytes).first<SEED_BYTES>());
}

std::expected<Id, HeaderError> Header::id() const {
  const Id own_seed = KORVANE_TRY(seed());
  std::uint8_t number[8];
  store_le(number, nonce);
  return ID_CONTEXT.hash({own_seed.bytes, number});
}

std::expected<void, HeaderError> Header::verify_body(ByteView body,
                                                     std::uint64_t maximum_length) const {
  const Id commitment = KORVANE_TRY(ledger::body_commitment(body, maximum_length));
  if (commitment != body_commitment) return std::unexpected(HeaderError::body);
  return {};
}

std::expected<Id, HeaderError> body_commitment(ByteView body, std::uint64_t maximum_length) {
  if (body.size() > maximum_length) return std::unexpected(HeaderError::body_limit);
  std::uint8_t length[8];
  store_le(length, std::uint64_t{body.size()});
  return BODY_CONTEXT.hash({length, body});
}

}  // namespace korvane::ledger
