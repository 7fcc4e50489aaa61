#pragma once

#include <filesystem>
#include <functional>
#include <set>
#include <span>
#include <vector>

#include "chain/ledger/execution/engine.hpp"
#include "chain/ledger/headers/header_rules.hpp"
#include "foundation/concurrency/limits/budget.hpp"
#include "foundation/database/database.hpp"
#include "node/chain_store/branches/entry.hpp"
#include "node/chain_store/branches/snapshots.hpp"
#include "node/chain_store/retention/height_range.hpp"
#include "node/chain_store/store/store.hpp"

namespace korvane::chain_store::branches {

struct Position {
  std::uint64_t height = 0;
  Id block_id;

  bool operator==(const Position&) const = default;
};

// The way from the tip of one branch to that of another.
struct CandidatePath {
  std::vector<Id> detached;  // blocks of the first behind the fork, its tip first
  std::vector<Id> attached;  // blocks of the second, by rising height
  Position fork;
  U512 work;  // of the second branch

  std::uint64_t depth() const { return detached.size(); }
};

// Consecutive blocks whose bodies are all there.
struct ReplayPlan {
  struct Record {
    Id block_id;
    ledger::Header header;
    std::uint64_t body_bytes = 0;
  };
  std::vector<Record> records;
  std::uint64_t body_bytes = 0;  // of all

  std::uint64_t largest_body() const;
};

// A change from one branch to another, and back.
struct SwitchReplay {
  CandidatePath path;
  ReplayPlan detached, attached;
};

// Every header that this node has checked, on its own chain and on all others, and the bodies of
// blocks that may still be needed. It says which branch has the most work.
//
// A header is only stored behind its parent, and never removed. Copies of bodies of our own chain
// go once 24 blocks stand on them: the chain's own store has them.
//
// One thread at a time may use it. What the `capture` functions return belongs to other threads.
class BranchStore {
 public:
  struct Capacity {
    std::uint64_t headers = 1'100'000;
    std::uint64_t body_bytes = std::uint64_t{64} << 30;
  };

  // A new file. What a killed creation has left counts as none.
  static Result<BranchStore> create(const std::filesystem::path& path,
                                    const ledger::HeaderRules& rules, const Capacity& capacity);
  static Result<BranchStore> open(const std::filesystem::path& path,
                                  const ledger::HeaderRules& rules, const Capacity& capacity);
  // The file if there is one, else a new one. A damaged file is set aside, and the operator is
  // told: all that it held comes again.
  static Result<BranchStore> open_or_create(const std::filesystem::path& path,
                                            const ledger::HeaderRules& rules,
                                            const Capacity& capacity);
  // The same for the open file, which the disk may have damaged since: true if this store is a new
  // one now. What was captured before goes on reading the old file.
  Result<bool> begin_anew_if_damaged();

  const ledger::HeaderRules& rules() const { return rules_; }
  // Counts what may change which branch is the best.
  std::uint64_t revision() const { return revision_; }
  // No stored header has more work than this.
  const U512& greatest_work() const { return greatest_work_; }

  Result<std::optional<Entry>> entry(const Id& block_id) const;
  // Only for a block that breaks the rules, never for what this node lacks.
  Result<> mark_invalid(const Id& block_id);
  // All of them, or none.
  Result<> record_execution(std::span<const ledger::CommittedBlock> blocks);

  // Checks a header that has just arrived against its ancestors and keeps it. False: one of them is
  // missing, or it is dated ahead; it may be offered again. The time is in seconds since 1970.
  // `work_checked`: somebody has made the proof of work already.
  Result<bool> retain_incremental_header(const ledger::Header& header, std::uint64_t local_time,
                                         bool work_checked = false);

  // A run of headers behind a stored one, the oldest first, as somebody tells it.
  enum class PathState {
    good,     // in order, or stored
    not_now,  // its beginning is not known, or it is dated ahead; or proofs of work are left
    invalid,  // nobody has it from an honest node
  };
  struct Claim {
    PathState state;
    U512 work;  // that the chain up to its end is worth, if its proofs are right
  };
  // Everything that can be said without making a proof of work.
  Result<Claim> claim_of(std::span<const ledger::Header> path, std::uint64_t local_time) const;
  // Makes at most so many proofs of work, and keeps the headers that have passed.
  Result<PathState> retain_path(std::span<const ledger::Header> path, std::size_t most_proofs);

  // Headers behind a stored one whose proofs of work were checked before, at whatever time.
  Result<> retain_verified_headers(std::span<const ledger::Header> headers);

  // The body of a stored header. If room is short, the body of least work gives way.
  Result<> retain_body(const ledger::Header& header, const ledger::Body& body);
  // A block that our own chain has just taken.
  Result<> retain_committed(const ledger::Header& header, const ledger::Body& body,
                            const ledger::CommittedBlock& block);
  // Copies what this store lacks of our own chain: headers, and the bodies above a height, at most
  // 24 below the tip.
  Result<> archive_canonical_suffix(const Store& chain, std::uint64_t height);
  // Takes back that blocks are invalid. Damage may have said so, and would keep the node from its
  // network for ever; a block that is invalid is found out once more.
  Result<> forgive(const Store& chain);
  // After a body could not be read or executed: removes it if the disk has spoiled it, and then
  // somebody has to send it again.
  Result<bool> drop_spoiled_body(const Id& block_id);

  Result<std::optional<ledger::Body>> body(const Id& block_id,
                                           const ledger::BodyPolicy& policy) const;
  Result<std::optional<std::uint64_t>> body_size(const Id& block_id) const;
  Result<std::optional<BlockView>> view(const Id& block_id) const;

  // The heaviest branch that holds the finalised block, whether its bodies are here or not, and the
  // heaviest of those that do not hold it, if it is heavier. A chain that was left for a
  // certificate conflicts only if others go on with it.
  struct Choice {
    std::optional<Id> candidate, conflicting;
  };
  Result<Choice> select_candidate(const std::optional<Position>& finalized) const;
  // The heaviest branch to which the chain could change now: behind the finalised block, with more
  // work than the chain, and with every body. `skip` leaves a block out, and all behind it.
  //
  // `certified`: whatever its work, but only a branch that holds this checkpoint and is as long as
  // when it was signed.
  Result<std::optional<Id>> select_shadow_candidate(
      const Store& chain, const std::optional<Position>& finalized, const Budget& budget,
      const std::function<bool(const Id&)>& skip,
      const ledger::Statement* certified = nullptr) const;

  Result<CandidatePath> candidate_path(const Id& tip, const Id& candidate) const;
  // Blocks by rising height, the first behind `start`.
  Result<ReplayPlan> replay_plan(const Id& start, std::span<const Id> blocks) const;
  Result<StoredBlock> replay_block(const ReplayPlan& plan, std::uint64_t index,
                                   const ledger::BodyPolicy& policy) const;

  // For a change in place: the candidate is better than the tip, at most 24 blocks go, and all
  // bodies are here.
  Result<SwitchReplay> prepare_switch(const Id& tip, const Id& candidate) const;

  // A change of branch that was refused because it goes back too far. The record stays.
  Result<bool> has_deep_refusal(const Position& head) const;
  Result<> persist_deep_refusal(const Position& head, const Id& candidate,
                                const CandidatePath& path);

  // Removes bodies at and below `floor`, some at a time, and keeps their receipts.
  struct Pruned {
    std::uint64_t bodies = 0;
    std::uint64_t bytes = 0;
    std::optional<Id> cursor;  // for the next call; nothing at the end
  };
  // The receipt of a block's header and body, as they are stored.
  using MakeReceipt = std::function<Result<Bytes>(ByteView header, ByteView body)>;
  Result<Pruned> prune_expired_bodies(std::uint64_t floor,
                                      std::span<const retention::HeightRange> pinned,
                                      const std::optional<Id>& cursor, const Budget& budget,
                                      const MakeReceipt& make_receipt);

  // The store as it is now, for other threads.
  Result<ShadowBranch> capture_shadow_branch() const;
  Result<CheckpointHeaders> capture_checkpoint_headers() const;
  HistoryResult<HistoryRead> historical_read() const;

 private:
  BranchStore(std::filesystem::path path, database::Database database,
              const ledger::HeaderRules& rules, const Capacity& capacity)
      : path_(std::move(path)),
        database_(std::move(database)),
        rules_(rules),
        capacity_(capacity) {}

  Result<database::ReadTransaction> read() const;
  Result<database::WriteTransaction> write();
  Result<> update_entry(const Id& block_id, const Entry& entry);

  // In the caller's transaction.
  Result<std::optional<Entry>> find(const database::ReadTransaction& read,
                                    const Id& block_id) const;
  Result<std::optional<ledger::HeaderTip>> tip_at(const database::ReadTransaction& read,
                                                  const Id& block_id) const;
  Result<std::optional<Id>> ancestor(const database::ReadTransaction& read, Id block_id,
                                     std::uint64_t blocks) const;
  Result<> insert(database::WriteTransaction& write, const Id& block_id, Entry entry);
  Result<> insert_body(database::WriteTransaction& write, const Id& block_id, const U512& work,
                       ByteView body);
  Result<> erase_body(database::WriteTransaction& write, const Id& block_id);
  Result<> drop_buried_bodies(database::WriteTransaction& write, const ledger::Header& tip);
  Result<> make_room(database::WriteTransaction& write, std::uint64_t needed, const U512& work);

  std::filesystem::path path_;
  database::Database database_;
  ledger::HeaderRules rules_;
  Capacity capacity_;
  std::uint64_t revision_ = 0;
  U512 greatest_work_;
  std::set<Id> marked_;  // as invalid, by this run
};

}  // namespace korvane::chain_store::branches
