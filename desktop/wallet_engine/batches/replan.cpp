#include <algorithm>

#include "desktop/wallet_engine/batches/duv_batch.hpp"

namespace korvane::wallet_engine {
namespace {

using Parts = std::vector<DuvPaymentPart>;

class Replanning {
 public:
  Replanning(const LightState& state, const DuvBatchIndex& index, const DuvBatchReservation& batch,
             const std::set<Id>& finally_absent)
      : state_(state), index_(index), batch_(batch) {
    for (std::uint32_t number = 0; number < batch.parts.size(); ++number) {
      const DuvBatchPart part{batch.id, number};
      const DuvBatchAttempt* const attempt = index.attempt(part);
      const bool sent = index.was_sent(part);
      // Its coins can never pay it any more, and neither can what was sent.
      const bool lost = attempt != nullptr && finally_absent.contains(attempt->statement_id) &&
                        !unspent_value(state, batch.parts[number]);
      open_.push_back(!sent || lost);
      if (sent) kept_places_ = number + 1;
    }
  }

  bool is_open(std::uint32_t number) const { return open_[number]; }
  bool nothing_open() const { return std::ranges::count(open_, true) == 0; }

  Result<std::optional<SecretBytes>> run(const HeldCoins& held) const {
    DuvBatchReservation next = batch_;
    if (fit_fees(next.parts, held)) {
      if (next.parts == batch_.parts) return std::nullopt;
    } else {
      KORVANE_TRY(plan_anew(next, held));
    }
    KORVANE_TRY(next.validate());
    SecretBytes file = KORVANE_TRY(index_.encode({.reservation = &next}));
    return file;
  }

 private:
  // Whether the open parts can be paid with their own coins, at the fee in force.
  bool fit_fees(Parts& parts, const HeldCoins& held) const {
    const std::uint64_t fee = payment_fee(state_, batch_.terms.priority);
    for (std::size_t i = 0; i < parts.size(); ++i) {
      if (!open_[i]) continue;
      const auto inputs = unspent_value(state_, parts[i]);
      const auto fitted = inputs ? with_fee(parts[i], *inputs, fee) : std::nullopt;
      if (!fitted || !validate_duv_part(state_, *fitted, batch_.terms.priority, held)) return false;
      parts[i] = *fitted;
    }
    return true;
  }

  Result<> plan_anew(DuvBatchReservation& next, const HeldCoins& held) const {
    const bool priority = batch_.terms.priority;
    U128 amount = 0;
    std::size_t places = 0;  // that need a part, since something was sent for them or behind them
    for (std::size_t i = 0; i < open_.size(); ++i) {
      if (!open_[i]) continue;
      amount += batch_.parts[i].amount;
      if (i < kept_places_) ++places;
    }
    if (kept_places_ == 0) {
      amount = batch_.terms.amount;
      next.anchor_tip = state_.tip_snapshot().block_id;
      next.anchor_height = state_.tip_snapshot().height;
    }
    auto plan = duv_payment_parts(state_, amount, priority, held);
    if (!plan) return fail(std::string(text(plan.error())));
    if (plan->size() < places) {
      auto more = duv_spend::plan_in(
          duv_inputs(state_, held),
          {.fee = payment_fee(state_, priority), .minimum = MINIMUM_OUTPUT}, amount, places);
      if (!more || !*more) return fail("zer2 remainder cannot preserve the staged part positions");
      plan = **std::move(more);
    }
    auto part = plan->begin();
    next.parts.resize(kept_places_);
    for (std::size_t i = 0; i < kept_places_; ++i) {
      if (open_[i]) next.parts[i] = *part++;
    }
    next.parts.insert(next.parts.end(), part, plan->end());

    const DuvBatchQuote all = next.quote();
    if (kept_places_ != 0 &&
        all.amount + all.fee > batch_.terms.amount + batch_.terms.fee_ceiling) {
      return fail("zer2 remainder differs from the confirmed fee ceiling");
    }
    return {};
  }

  const LightState& state_;
  const DuvBatchIndex& index_;
  const DuvBatchReservation& batch_;
  std::vector<bool> open_;       // by part: whether it can be planned again
  std::size_t kept_places_ = 0;  // up to the last part for which something was sent
};

}  // namespace

Result<std::optional<SecretBytes>> replan_duv_batch(const LightState& state,
                                                    const DuvBatchIndex& index, const Id& batch,
                                                    const PendingCoins& pending,
                                                    const std::set<Id>& finally_absent) {
  if (index.scope() != duv_batch_scope(state)) {
    return fail("zer2 batch index belongs to another wallet");
  }
  const DuvBatchReservation* const known = index.reservation(batch);
  if (known == nullptr) return fail("zer2 payment reservation is missing");
  const Replanning replanning(state, index, *known, finally_absent);
  if (replanning.nothing_open()) return std::nullopt;
  KORVANE_TRY(check_duv_preparation(state, PaymentAnchor::newest(state)));
  if (!pending) return fail("zer2 pending payment has unknown inputs");
  return replanning.run(index.held_coins(
      [&](const DuvBatchPart& part) {
        return part.batch != batch || !replanning.is_open(part.number);
      },
      *pending));
}

}  // namespace korvane::wallet_engine
