#include "node/mining/production/context.hpp"

namespace korvane::mining {

using Kind = Failure::Kind;
using sync::SearchGate;

Outcome<Guarded<Driver>::Lock> Context::owner() const {
  return or_failed(driver.lock("resident owner lock poisoned"), Kind::owner_access_failed);
}

Outcome<Guarded<ProductionStatus>::Lock> Context::locked_status() const {
  return or_failed(status.lock("resident status lock poisoned"), Kind::status_update_failed);
}

Outcome<> Context::set_phase(std::string_view phase) const {
  const auto lock = KORVANE_TRY(locked_status());
  lock->phase = phase;
  return {};
}

Outcome<bool> is_chain_ready(const Context& context, const Driver& driver) {
  if (!driver.activities_allowed()) return false;
  const bool blocked =
      KORVANE_TRY(or_failed(context.checkpoint_blocks(), Kind::readiness_check_failed));
  if (blocked) return false;
  const auto head = KORVANE_TRY(or_failed(driver.head(), Kind::preparation_head_failed));
  return or_failed(context.peers_ready(head.tip), Kind::readiness_check_failed);
}

Outcome<bool> is_due(const Context& context, const Driver& driver) {
  const chain_store::Store& store = driver.store();
  const ledger::Config& rules = store.engine().genesis().rules();
  const std::uint64_t height = store.engine().height();
  if (height == 0 || rules.genesis_target != U256::max().to_be()) return true;
  const auto first = KORVANE_TRY(or_failed(store.compact(1), Kind::readiness_check_failed));
  return Pace::is_due(rules, height, first.header.timestamp,
                      store.engine().state().chain.timestamp(), context.clock->unix_seconds());
}

Outcome<bool> is_mining_ready(const Context& context) {
  const auto driver = KORVANE_TRY(context.owner());
  KORVANE_TRY(or_failed(driver->store().ensure_exportable(), Kind::readiness_check_failed));
  if (context.hub.search_gate() != SearchGate::open) return false;
  const bool due = KORVANE_TRY(is_due(context, *driver));
  return due ? is_chain_ready(context, *driver) : false;
}

bool has_operator_request(const Context& context, bool busy) {
  return !busy && context.operations != nullptr && context.hub.search_gate() == SearchGate::open &&
         context.operations->has_request();
}

Outcome<bool> discard_template_for_refresh(const Context& context) {
  const auto driver = KORVANE_TRY(context.owner());
  return or_failed(
      context.hub.with_open_search_gate([&] { driver->padding().discard_unpublished_template(); }),
      Kind::readiness_check_failed);
}

}  // namespace korvane::mining
