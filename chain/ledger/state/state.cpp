#include "chain/ledger/state/state.hpp"

#include <string>
#include <utility>

#include "chain/ledger/headers/difficulty.hpp"

namespace korvane::ledger {

Result<State> State::create(Config rules, const Id& genesis_id) {
  if (genesis_id == Id()) return fail("invalid pinned engineering genesis");
  KORVANE_TRY(rules.validate());
  const auto in_words = [](auto result) {
    return result ? Result<EconomicsLedger>(*std::move(result))
                  : Result<EconomicsLedger>(fail(std::string(text(result.error()))));
  };
  EconomicsLedger economics = KORVANE_TRY(in_words(EconomicsLedger::create(rules.economics)));
  if (rules.fund_allocation) {
    economics =
        KORVANE_TRY(in_words(std::move(economics).with_fund_allocation(*rules.fund_allocation)));
  }
  const CommitmentTree tree;
  ChainHead head{.tip = {.height = 0,
                         .id = genesis_id,
                         .timestamps = TimestampWindow(rules.genesis_timestamp),
                         .work = {}},
                 .tree = tree,
                 .snapshots = SnapshotWindow(tree.root(), genesis_id),
                 .nullifiers = {},
                 .assets = {}};
  return State(std::move(rules), std::move(economics), std::move(head), CommitmentSet());
}

State::State(Config rules, EconomicsLedger economics, ChainHead head, CommitmentSet notes)
    : rules_(std::move(rules)),
      economics_(std::move(economics)),
      head_(std::move(head)),
      notes_(std::move(notes)) {
  KORVANE_REQUIRE(notes_.size() == head_.tree.size(), "the notes are not those of the tree");
}

WorkTarget State::next_target() const {
  return asert_target_with_half_life(rules_.genesis_target, rules_.genesis_timestamp,
                                     rules_.block_spacing, height(), timestamp(),
                                     rules_.short_half_life);
}

void State::commit(ChainHead next, std::span<const EncodedDigest> new_notes) noexcept {
  KORVANE_REQUIRE(notes_.append(new_notes) && notes_.size() == next.tree.size(),
                  "a block's notes differ from its tree");
  head_ = std::move(next);
}

std::expected<CanonicalSnapshot, SnapshotError> State::snapshot_checked(
    const SnapshotReference& reference) const {
  return head_.snapshots.find(reference, height());
}

bool State::is_spent(const Nullifier& nullifier) const {
  return head_.nullifiers.contains(nullifier);
}

bool State::has_note(const EncodedDigest& commitment) const { return notes_.contains(commitment); }

}  // namespace korvane::ledger
