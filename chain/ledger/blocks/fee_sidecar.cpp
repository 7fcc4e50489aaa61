#include "chain/ledger/blocks/fee_sidecar.hpp"

#include <cstring>

#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::ledger {
namespace {

constexpr std::string_view SIDECAR_MAGIC = "PMFS";
constexpr std::uint16_t SIDECAR_VERSION = 2;

enum SidecarOffset : std::size_t { STATEMENT = 6, FEE = 38, BLIND = 46 };
static_assert(BLIND + 4 * proofs::FEE_BLIND_LEN == Sidecar::BYTES);

}  // namespace

FixedBytes<Sidecar::BYTES> Sidecar::encode() const {
  FixedBytes<BYTES> result;
  std::uint8_t* const to = result.data();
  std::memcpy(to, SIDECAR_MAGIC.data(), SIDECAR_MAGIC.size());
  store_le(to + SIDECAR_MAGIC.size(), SIDECAR_VERSION);
  std::memcpy(to + STATEMENT, statement_id.data(), statement_id.size());
  store_le(to + FEE, fee);
  for (std::size_t i = 0; i < blind.size(); ++i) store_le(to + BLIND + 4 * i, blind[i].value());
  return result;
}

Result<Sidecar> Sidecar::decode(ByteView bytes) {
  if (bytes.size() != BYTES) return fail("fee sidecar byte length");
  if (!equal(bytes.first<SIDECAR_MAGIC.size()>(), bytes_of(SIDECAR_MAGIC)))
    return fail("fee sidecar magic");
  if (load_le<std::uint16_t>(bytes.data() + SIDECAR_MAGIC.size()) != SIDECAR_VERSION) {
    return fail("unsupported fee sidecar version");
  }
  Sidecar sidecar;
  sidecar.statement_id = fixed_bytes(bytes.subspan<STATEMENT, 32>());
  sidecar.fee = load_le<std::uint64_t>(bytes.data() + FEE);
  for (std::size_t i = 0; i < sidecar.blind.size(); ++i) {
    const auto element =
        proofs::Field::from_canonical(load_le<std::uint32_t>(bytes.data() + BLIND + 4 * i));
    if (!element) return fail("noncanonical fee sidecar blind");
    sidecar.blind[i] = *element;
  }
  return sidecar;
}

Result<> Sidecar::check_opening(const PublicRecord& record, const Id& network_id) const {
  KORVANE_TRY(record.validate());
  if (record.statement_id(network_id) != statement_id) {
    return fail("fee sidecar transaction mismatch");
  }
  if (proofs::Hasher::fee_commitment(fee, blind).to_bytes() != record.fee_commitment) {
    return fail("fee sidecar opening mismatch");
  }
  return {};
}

Result<Bytes> encode_gossip(const BorrowedTransaction& transaction, const Sidecar& sidecar,
                            const Id& network_id) {
  if (transaction.record.statement_id(network_id) != sidecar.statement_id) {
    return fail("gossip sidecar identity mismatch");
  }
  const Bytes envelope = KORVANE_TRY(transaction.encode_envelope(network_id));
  ByteWriter writer(4 + envelope.size() + Sidecar::BYTES);
  writer.u32(static_cast<std::uint32_t>(envelope.size())).bytes(envelope).bytes(sidecar.encode());
  return std::move(writer).take();
}

}  // namespace korvane::ledger
