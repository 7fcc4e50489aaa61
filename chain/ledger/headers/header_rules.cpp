#include "chain/ledger/headers/header_rules.hpp"

#include "foundation/values/errors/result.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::ledger {

bool HeaderRules::valid() const {
  if (chain_id == Id{} || genesis_id == Id{} || genesis_timestamp == 0) return false;
  if (genesis_target == WorkTarget{} || spacing != 300 || iterations > 1'000'000) return false;
  if (randomx && (iterations != 0 || !short_half_life)) return false;
  return maximum_headers != 0;
}

HeaderTip HeaderTip::genesis(const HeaderRules& rules) {
  return {0, rules.genesis_id, TimestampWindow(rules.genesis_timestamp), U512()};
}

SelectionResult<> HeaderTip::check_next(const HeaderRules& rules, const Header& header) const {
  const auto next_height = checked_add(height, 1);
  if (header.chain_id != rules.chain_id || header.height != next_height || header.parent_id != id) {
    return std::unexpected(SelectionError::sequence);
  }
  if (header.timestamp <= timestamps.median()) return std::unexpected(SelectionError::timestamp);
  const WorkTarget target =
      asert_target_with_half_life(rules.genesis_target, rules.genesis_timestamp, rules.spacing,
                                  height, timestamps.newest(), rules.short_half_life);
  if (header.target != target) return std::unexpected(SelectionError::difficulty);
  return {};
}

SelectionResult<> HeaderTip::advance(const Header& header) {
  const auto new_id = header.id();
  if (!new_id) return std::unexpected(selection_error(new_id.error()));
  const auto new_work = checked_add(work, block_work(header.target));
  if (!new_work) return std::unexpected(SelectionError::work_overflow);
  height = header.height;
  id = *new_id;
  timestamps.push(header.timestamp);
  work = *new_work;
  return {};
}

}  // namespace korvane::ledger
