#include "node/mining/production/staging.hpp"

#include "chain/ledger/blocks/block_rules.hpp"
#include "foundation/concurrency/threads/interruption.hpp"

namespace korvane::mining {

using block_building::PreparedBlock;

namespace {

constexpr std::uint64_t TEMPLATE_BYTES = 33'554'432;

// Proves a template. Empty if another proof is running, or if the template is no longer wanted.
std::optional<Proved> prove(PreparedBlock prepared, ProofWorkspace& workspace,
                            const Cancellation& cancelled) {
  const std::unique_lock proving(workspace.proving, std::try_to_lock);
  if (!proving || cancelled.is_cancelled()) return std::nullopt;
  const ProvingGate::Pass pass = workspace.gate.prove();
  if (cancelled.is_cancelled()) return std::nullopt;
  const Instant started = std::chrono::steady_clock::now();
  auto block = compute_until(
      cancelled, [&] { return std::move(prepared).prove(*workspace.prover, workspace.pool); });
  if (!block || !*block || cancelled.is_cancelled()) return std::nullopt;
  return Proved{**std::move(block), started, std::chrono::steady_clock::now()};
}

}  // namespace

std::optional<std::optional<Proved>> StagedTemplate::wait(std::chrono::milliseconds most) {
  std::unique_lock lock(answer_->mutex);
  answer_->known.wait_for(lock, most, [this] { return answer_->proved.has_value(); });
  return std::exchange(answer_->proved, std::nullopt);
}

void Staging::arm(Arm arm) {
  const std::unique_lock lock(mutex_, std::try_to_lock);
  if (lock) arm_ = std::move(arm);
}

void Staging::disarm() {
  std::optional<Thread> thread;
  std::unique_ptr<StagedTemplate> staged;  // destroyed first, so that the thread ends soon
  const std::lock_guard lock(mutex_);
  arm_.reset();
  thread = std::exchange(proving_, std::nullopt);
  staged = std::move(published_);
}

std::unique_ptr<chain_driver::Staging::Successor> Staging::start_verified(
    const ledger::Engine& engine, const ledger::StagedBlock& block, const ledger::Header& header,
    const block_building::Mempool& mempool, const block_building::PaddingPool& padding) {
  const std::unique_lock lock(mutex_, std::try_to_lock);
  if (!lock || !arm_ || (proving_ && !proving_->is_finished())) return nullptr;
  const ledger::Genesis& genesis = engine.genesis();
  if (genesis.fee_mode() != ledger::FeeMode::native || arm_->round.is_cancelled() ||
      arm_->tip != engine.tip_id()) {
    return nullptr;
  }
  const auto preview = block.template_inputs(engine.state().chain);
  if (!preview) return nullptr;

  auto staged = std::make_unique<StagedTemplate>();
  staged->cancelled = arm_->round.child();
  staged->started = clock_->monotonic();
  auto reservation = budget_.reserve(TEMPLATE_BYTES);
  if (!reservation) return nullptr;
  std::uint64_t bytes = TEMPLATE_BYTES;
  auto chosen = chain_driver::preview_template_positions(
      mempool, padding, *preview, ledger::least_slots(genesis.reduced_minimum()), bytes);
  if (!chosen) return nullptr;
  const std::uint64_t timestamp =
      std::max(clock_->unix_seconds(), preview->head().tip.timestamps.median() + 1);
  auto prepared = PreparedBlock::prepare_for_state(genesis, *preview, block.economics,
                                                   std::move(chosen->positions), arm_->recipient,
                                                   {timestamp, {}, {}});
  if (!prepared) return nullptr;
  staged->prepared = clock_->monotonic();
  staged->statement_ids = std::move(chosen->statement_ids);
  staged->padding_ids = std::move(chosen->padding_ids);
  staged->parent = {block.height(), block.block_id()};
  staged->execution_commitment = header.execution_commitment;
  staged->generation = arm_->generation;

  auto thread = start_thread(
      "zer2-successor", 0,
      [prepared = *std::move(prepared), workspace = arm_->workspace, answer = staged->answer_,
       cancelled = staged->cancelled, reservation = *std::move(reservation)]() mutable {
        std::optional<Proved> proved;
        try {
          proved = prove(std::move(prepared), *workspace, cancelled);
        } catch (...) {  // the miner prepares another template
        }
        reservation = {};
        const std::lock_guard known(answer->mutex);
        answer->proved.emplace(std::move(proved));
        answer->known.notify_all();
      });
  if (!thread) return nullptr;
  proving_ = *std::move(thread);
  return staged;
}

void Staging::published(std::unique_ptr<Successor> successor, const ledger::CommittedBlock& block,
                        std::uint64_t template_generation, std::uint64_t canonical_revision) {
  // The cast is safe, because every successor comes from `start_verified`.
  std::unique_ptr<StagedTemplate> staged(static_cast<StagedTemplate*>(successor.release()));
  if (staged->cancelled.is_cancelled() ||
      staged->parent != BlockPosition{block.height, block.block_id} ||
      staged->execution_commitment != block.execution_commitment ||
      staged->generation != template_generation) {
    return;
  }
  staged->revision = canonical_revision;
  const std::lock_guard lock(mutex_);
  std::swap(published_, staged);
}

std::unique_ptr<StagedTemplate> Staging::take(const BlockPosition& tip, std::uint64_t generation,
                                              std::uint64_t revision) {
  const std::unique_lock lock(mutex_, std::try_to_lock);
  if (!lock) return nullptr;
  std::unique_ptr<StagedTemplate> staged = std::move(published_);
  if (!staged || staged->cancelled.is_cancelled() || staged->parent != tip ||
      staged->generation != generation || staged->revision != revision) {
    return nullptr;
  }
  return staged;
}

}  // namespace korvane::mining
