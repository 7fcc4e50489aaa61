#include "chain/ledger/execution/staged_block.hpp"

#include "chain/ledger/snapshots/restart_image.hpp"

namespace korvane::ledger {

Result<Bytes> StagedBlock::restart_image(const State& state, const StateLimits& limits) const {
  KORVANE_TRY(delta.check_parent(state));
  return ledger::restart_image(delta.head, ledgers(), execution_commitment, limits);
}

Result<ChainPreview> StagedBlock::template_inputs(const State& state) const {
  return ChainPreview::create(state, delta);
}

}  // namespace korvane::ledger
