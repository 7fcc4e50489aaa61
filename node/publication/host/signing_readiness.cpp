#include "node/publication/host/signing_readiness.hpp"

namespace korvane::publication {

ResidentSigningReadiness::Context ResidentSigningReadiness::Context::of(
    const chain_store::Store& store) {
  const ledger::Engine& engine = store.engine();
  const ImmutableContext chain = ImmutableContext::of(engine.genesis());
  return {chain, engine.tip_id(), engine.state().governance.roster().digest(chain.network_id)};
}

Readiness ResidentSigningReadiness::guard(const chain_store::Store& store) const {
  if (!store.ensure_exportable() || Context::of(store) != then_) return Readiness::changed;
  return observer_.trouble() ? Readiness::unsettled : Readiness::ready;
}

}  // namespace korvane::publication
