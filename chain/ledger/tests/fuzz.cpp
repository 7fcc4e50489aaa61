#include <cstdlib>

#include "chain/ledger/assets/asset_registry.hpp"
#include "chain/ledger/checkpoints/packet.hpp"
#include "chain/ledger/economics/config.hpp"
#include "chain/ledger/economics/economic_state.hpp"
#include "chain/ledger/economics/fund_claim.hpp"
#include "chain/ledger/governance/governance_state.hpp"

using namespace korvane;
using namespace korvane::ledger;

namespace {

// What is decoded must encode to the same bytes again.
void must_encode_to(ByteView bytes, const auto& encoded) {
  if (!equal(encoded, bytes)) std::abort();
}

const FundAllocation ALLOCATION = FundAllocation::new_bps({5000, 5000}, 1).value();

// The third part stands for all; the lengths of the others are fixed.
void decode_economy(ByteView bytes) {
  if (bytes.size() < 62 + 110 + 46) return;
  const std::array<ByteView, 3> parts = {bytes.first(62), bytes.subspan(62, 110),
                                         bytes.subspan(62 + 110)};
  Id network;
  std::copy_n(parts[0].begin() + 6, 32, network.begin());
  const auto state = EconomicState::from_components(network, parts[0][38], parts);
  if (!state) return;
  const EconomicState::Parts encoded = state->component_bytes();
  for (std::size_t i = 0; i < parts.size(); ++i) must_encode_to(parts[i], encoded[i]);
}

}  // namespace

// The first byte chooses the decoder.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  const ByteView bytes(data + 1, size - 1);
  // Formats that name their chain name it here.
  const auto id_at = [bytes](std::size_t offset) {
    return bytes.size() < offset + 32 ? Id{} : fixed_bytes<32>(bytes.subspan(offset).first<32>());
  };
  switch (data[0]) {
    case 0:
      if (const auto config = Config::decode_rules(bytes)) {
        must_encode_to(bytes, config->encode_rules());
      }
      break;
    case 1:
      decode_economy(bytes);
      break;
    case 2:
      if (const auto fund = FundLedger::decode_component(bytes, id_at(8), ALLOCATION)) {
        must_encode_to(bytes, fund->canonical_component_bytes());
      }
      break;
    case 3:
      if (const auto claim = PublicFundClaim::decode(bytes)) must_encode_to(bytes, claim->encode());
      break;
    case 4:
      if (const auto action = SignedAction::decode(bytes)) {
        must_encode_to(bytes, action->encode().value());
      }
      break;
    case 5:
      if (const auto state = GovernanceState::decode_component(bytes, id_at(8))) {
        must_encode_to(bytes, state->canonical_component_bytes());
      }
      break;
    case 6:
      if (const auto record = IssuanceRecord::decode(bytes)) {
        must_encode_to(bytes, record->encode().value());
      }
      break;
    case 7:
      if (const auto registry = AssetRegistry::decode_canonical_state(bytes, 100)) {
        must_encode_to(bytes, registry->encode_canonical_state());
      }
      break;
    case 8:
      if (const auto packet = Incoming::decode(bytes, id_at(13), Incoming::MOST_GOVERNANCE_BYTES)) {
        must_encode_to(bytes, packet->encode(Incoming::MOST_GOVERNANCE_BYTES).value());
      }
      break;
    default:
      break;
  }
  return 0;
}
