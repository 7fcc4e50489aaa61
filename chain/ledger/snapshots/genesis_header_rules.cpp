#include "chain/ledger/snapshots/genesis_header_rules.hpp"

namespace korvane::ledger {

HeaderRules header_rules(const Genesis& genesis, std::uint64_t maximum_headers) {
  const Config& rules = genesis.rules();
  return {.chain_id = rules.network_id,
          .genesis_id = genesis.genesis_id(),
          .genesis_target = rules.genesis_target,
          .genesis_timestamp = rules.genesis_timestamp,
          .spacing = rules.block_spacing,
          .iterations = rules.iteration_count,
          .short_half_life = rules.short_half_life,
          .randomx = rules.randomx,
          .maximum_headers = maximum_headers};
}

}  // namespace korvane::ledger
