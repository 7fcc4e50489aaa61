#include "node/mining/production/settlement_check.hpp"

#include "chain/proofs/proving/verification_permits.hpp"

namespace korvane::mining {

SettlementVerification::SettlementVerification(
    ledger::SettlementCheck check, std::shared_ptr<const proofs::BlockVerifier> verifier)
    : state_(State::pending), check_(std::move(check)), verifier_(std::move(verifier)) {}

Outcome<> SettlementVerification::try_start() {
  if (state_ != State::pending) return {};
  auto permit = proofs::verification_permits().try_acquire();
  if (!permit) return {};
  state_ = State::running;
  auto thread =
      start_thread("zer2-settlement-check", 0, [this, permit = std::move(permit)]() mutable {
        // A check that ends by an exception counts as failed.
        State result = State::failed;
        try {
          if (check_->verify_admitted(*verifier_)) result = State::confirmed;
        } catch (...) {
        }
        permit.reset();
        state_ = result;
      });
  if (!thread) {
    state_ = State::pending;
    return failed(Failure::Kind::work_preparation_failed);
  }
  thread_ = *std::move(thread);
  return {};
}

}  // namespace korvane::mining
