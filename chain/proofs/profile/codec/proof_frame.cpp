#include "chain/proofs/profile/codec/proof_frame.hpp"

#include "foundation/values/bytes/reader.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::proofs {
namespace {

constexpr std::uint16_t FRAME_VERSION = 2;

std::unexpected<FrameError> refuse(FrameError error) { return std::unexpected(error); }

std::expected<void, FrameError> check_limit(Relation relation, std::size_t limit) {
  if (limit <= FRAME_HEADER_BYTES || limit > maximum_frame_bytes(relation)) {
    return refuse(FrameError::invalid_limit);
  }
  return {};
}

}  // namespace

static_assert(TRANSACTION_IN_FORCE.proof_limit == MOST_TRANSACTION_PROOF_BYTES);
static_assert(SETTLEMENT_IN_FORCE.proof_limit == MOST_TRANSACTION_PROOF_BYTES);
static_assert(ISSUANCE_IN_FORCE.proof_limit == MOST_ISSUANCE_PROOF_BYTES);

std::size_t maximum_frame_bytes(Relation relation) {
  switch (relation) {
    case Relation::transaction:
      return MOST_TRANSACTION_PROOF_BYTES;
    case Relation::settlement:
    case Relation::complete_fee:
      return MOST_FEE_PROOF_BYTES;
    case Relation::issuance:
      return MOST_ISSUANCE_PROOF_BYTES;
  }
  return 0;
}

FixedBytes<ConsensusProofLimits::BYTES> ConsensusProofLimits::encode() {
  ByteWriter writer(BYTES);
  writer.text("PM2PLM01").u16(1).u32(MOST_TRANSACTION_PROOF_BYTES).u32(MOST_FEE_PROOF_BYTES);
  writer.u32(MOST_ISSUANCE_PROOF_BYTES).u8(FEE_PROOFS_PER_BLOCK).u8(0);
  return fixed_bytes<BYTES>(writer.view().first<BYTES>());
}

std::expected<Bytes, FrameError> encode_frame(const Identity& identity, ByteView body,
                                              std::size_t limit) {
  KORVANE_TRY(check_limit(identity.relation, limit));
  if (body.empty() || body.size() > limit - FRAME_HEADER_BYTES) return refuse(FrameError::size);
  ByteWriter writer(FRAME_HEADER_BYTES + body.size());
  writer.bytes(FRAME_MAGIC).u16(FRAME_VERSION).u8(static_cast<std::uint8_t>(identity.relation));
  writer.u8(0).bytes(identity.profile).u32(static_cast<std::uint32_t>(body.size())).bytes(body);
  return std::move(writer).take();
}

std::expected<void, FrameError> check_declared_size(Relation relation, std::size_t declared,
                                                    std::size_t limit) {
  KORVANE_TRY(check_limit(relation, limit));
  if (declared <= FRAME_HEADER_BYTES || declared > limit) return refuse(FrameError::size);
  return {};
}

std::expected<std::size_t, FrameError> check_header(
    std::span<const std::uint8_t, FRAME_HEADER_BYTES> header, const Identity& expected,
    std::size_t declared, std::size_t limit) {
  KORVANE_TRY(check_declared_size(expected.relation, declared, limit));
  ByteReader reader(header, "");  // cannot fail: the header has the right length
  const auto magic = *reader.fixed<FRAME_MAGIC.size()>();
  const std::uint16_t version = *reader.u16();
  const std::uint8_t relation = *reader.u8();
  const std::uint8_t reserved = *reader.u8();
  if (magic.bytes != FRAME_MAGIC || version != FRAME_VERSION || reserved != 0) {
    return refuse(FrameError::header);
  }
  const Id profile = *reader.fixed<32>();
  if (relation != static_cast<std::uint8_t>(expected.relation) || profile != expected.profile) {
    return refuse(FrameError::identity);
  }
  const std::size_t body = *reader.u32();
  if (body == 0 || body != declared - FRAME_HEADER_BYTES) return refuse(FrameError::size);
  return body;
}

std::expected<ByteView, FrameError> parse_frame(ByteView frame, const Identity& expected,
                                                std::size_t limit) {
  KORVANE_TRY(check_limit(expected.relation, limit));
  if (frame.size() < FRAME_HEADER_BYTES) return refuse(FrameError::size);
  KORVANE_TRY(check_header(frame.first<FRAME_HEADER_BYTES>(), expected, frame.size(), limit));
  return frame.subspan(FRAME_HEADER_BYTES);
}

}  // namespace korvane::proofs
