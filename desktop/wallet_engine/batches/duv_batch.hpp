#pragma once

#include "desktop/wallet_engine/batches/batch_index.hpp"
#include "desktop/wallet_engine/payments/own_spends.hpp"

// What becomes of a batch between its confirmation and the chain. Nothing here changes the index:
// where a new one results, its bytes are returned, and the caller stores them before he goes on.
//
// Transactions are named by their statement id. `pending` are the coins that payments beside the
// batches hold; without it nothing can be planned.
namespace korvane::wallet_engine {

using PendingCoins = std::optional<HeldCoins>;
// Whether the caller has looked for a transaction in all blocks up to the tip and found it in none.
using CheckedAbsent = std::function<bool(const Id& statement_id)>;

// Adds a batch. Nothing if it is there already, on the same terms.
Result<std::optional<SecretBytes>> confirm_duv_batch(const LightState& state,
                                                     const DuvBatchIndex& index, const Id& batch,
                                                     const DuvBatchTerms& terms,
                                                     const PendingCoins& pending);

// Finds what the chain says was paid for the batches and the index doesn't know: another copy of
// the wallet has sent it, on this computer or on another one. It takes the place of a part, and
// what is left to pay shrinks by it. Nothing if there is nothing new.
//
// Comes before anything else: a part that was paid is never sent, planned again or replaced.
Result<std::optional<SecretBytes>> count_duv_payments(const LightState& state,
                                                      const DuvBatchIndex& index,
                                                      const OwnSpends& spends,
                                                      const CheckedAbsent& checked_absent,
                                                      std::uint64_t time);

// Plans again what can no longer be paid as planned: coins were spent elsewhere, or the fee has
// changed. What was sent stays, unless it is finally absent and one of its coins is gone. Nothing
// if the plan still holds.
Result<std::optional<SecretBytes>> replan_duv_batch(const LightState& state,
                                                    const DuvBatchIndex& index, const Id& batch,
                                                    const PendingCoins& pending,
                                                    const std::set<Id>& finally_absent);

struct DuvSending {
  std::size_t most_in_flight = 0;  // never more than 4
  HeldCoins pending;
  std::set<Id> finally_absent;                // as `current_duv_batch_final_absences` gives it
  std::function<bool(const Id&)> is_pending;  // whether a transaction was not found in a block yet
  std::optional<Id> only{};                   // the one batch that a part is wanted of
};
// The next part that was never sent. Nothing if there is none or if it must wait.
Result<std::optional<DuvBatchPart>> next_duv_batch_submission(const LightState& state,
                                                              const DuvBatchIndex& index,
                                                              const DuvSending& sending);
// `spends`, here and below, are those of all blocks.
Result<DuvBatchPacket> prove_duv_batch_part(const LightState& state, const DuvBatchIndex& index,
                                            const DuvBatchPart& part, const HeldCoins& pending,
                                            const PaymentProofs& proofs, const OwnSpends& spends);

// Whether a transaction that was sent can still come into the chain.
enum class DuvAttemptStatus : std::uint8_t {
  live = 0,
  expired = 1,
  anchor_unusable = 2,
  inputs_gone = 3,
};
struct DuvAttemptState {
  DuvAttemptStatus status = DuvAttemptStatus::live;
  U128 inputs = 0;  // what its coins are worth, while it is live
};
Result<DuvAttemptState> inspect_duv_batch_original(const LightState& state,
                                                   const DuvBatchIndex& index,
                                                   const DuvBatchPart& part);
// Before a packet that is kept beside the index is sent again.
Result<> check_duv_batch_detached_packet(const LightState& state, const DuvBatchIndex& index,
                                         const DuvBatchPart& part, ByteView packet);

// Records what can never come into the chain any more, with the checkpoint that says so: its anchor
// is ruled out, or another transaction has spent its coin. Nothing if there is nothing new.
Result<std::optional<SecretBytes>> stage_duv_batch_final_absences(
    const LightState& state, const DuvBatchIndex& index, const VerifiedCheckpoint& checkpoint,
    const CheckedAbsent& checked_absent, const OwnSpends& spends);
// What is recorded and holds on this chain.
Result<std::set<Id>> current_duv_batch_final_absences(const LightState& state,
                                                      const DuvBatchIndex& index,
                                                      const VerifiedCheckpoint& checkpoint,
                                                      const CheckedAbsent& checked_absent);

struct DuvFinality {
  std::optional<VerifiedCheckpoint> checkpoint;
  CheckedAbsent checked_absent;
  const OwnSpends& spends;  // outlives this
  // Whether what was sent for a part publishes this nullifier.
  std::function<bool(const DuvBatchPart&, const ledger::Nullifier&)> publishes{};
  // Whether nobody here can send it again, although it may still come. It has a mark.
  std::function<bool(const DuvBatchPart&)> is_lost{};
};

// A part whose transaction is finally absent is paid once more, with the same coins and the fee in
// force: of the two only one could ever be paid. So it is where another transaction has just spent
// the one coin of a part: the new one has another coin, and the second input of the old one. And so
// it is with what nobody here can send again: its packet is lost, the block is gone that it was
// proved against, or another copy of the wallet has sent it and its block is gone.
struct DuvBatchReplacement {
  DuvBatchPacket packet;
  Id replaced;
  DuvPaymentPart part;  // as it is paid now
};
Result<std::optional<DuvBatchPart>> next_duv_batch_replacement(const LightState& state,
                                                               const DuvBatchIndex& index,
                                                               const DuvSending& sending,
                                                               const DuvFinality& finality);
Result<DuvBatchReplacement> prove_duv_batch_replacement(
    const LightState& state, const DuvBatchIndex& index, const DuvBatchPart& part,
    const HeldCoins& pending, const DuvFinality& finality, const PaymentProofs& proofs);
Result<DuvBatchDetachedAttempt> stage_duv_batch_replacement(
    const LightState& state, const DuvBatchIndex& index, DuvBatchReplacement replacement,
    std::uint64_t time, const HeldCoins& pending, const DuvFinality& finality);

// The change that comes back from what was sent and is not in a block yet.
Result<U128> duv_batch_pending_change(const LightState& state, const DuvBatchIndex& index,
                                      const CheckedAbsent& checked_absent);

}  // namespace korvane::wallet_engine
