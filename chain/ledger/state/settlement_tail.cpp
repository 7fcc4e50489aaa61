#include "chain/ledger/state/settlement_tail.hpp"

#include "chain/ledger/blocks/block_rules.hpp"
#include "chain/proofs/notes/hasher.hpp"
#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::ledger {
namespace {

const crypto::HashContext TAIL("pelmira native zero fee settlement tail v1");

}  // namespace

Result<std::vector<proofs::SettlementSlot>> tail_slots_for(const Id& network_id,
                                                           std::uint64_t height,
                                                           std::size_t positions,
                                                           bool reduced_minimum) {
  if (!slots_allowed(positions, reduced_minimum)) return fail("invalid settlement position count");
  std::vector<proofs::SettlementSlot> slots(MOST_SLOTS - positions);
  for (std::size_t i = 0; i < slots.size(); ++i) {
    const Id random = TAIL.hash(ByteWriter()
                                    .bytes(network_id)
                                    .u64(height)
                                    .u16(static_cast<std::uint16_t>(positions))
                                    .u16(static_cast<std::uint16_t>(positions + i))
                                    .view());
    proofs::FeeOpening& opening = slots[i].opening;
    opening.dummy = true;
    for (std::size_t word = 0; word < opening.blind.size(); ++word) {
      opening.blind[word] = stark::Field(load_le<std::uint32_t>(&random.bytes[4 * word]));
    }
    slots[i].commitment = proofs::Hasher::fee_commitment(0, opening.blind);
  }
  return slots;
}

}  // namespace korvane::ledger
