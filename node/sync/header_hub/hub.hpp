#pragma once

#include <atomic>
#include <functional>

#include "foundation/concurrency/threads/guarded.hpp"
#include "foundation/concurrency/time/clock.hpp"
#include "node/chain_driver/acceptance/driver.hpp"
#include "node/sync/downloads/download.hpp"
#include "node/sync/header_hub/candidates.hpp"
#include "node/sync/header_hub/news.hpp"
#include "node/sync/header_hub/progress_runs.hpp"

namespace korvane::sync {

// Why a header was not taken.
struct HeaderRefusal : Error {
  HeaderRefusal(Error error, bool by_sender = false)
      : Error(std::move(error)), false_header(by_sender) {}

  // Its target or its proof of work is wrong: whoever sent it has not checked it, and can be
  // banned.
  bool false_header = false;
};

// Whether miners may search. What is heavier than our chain and not ours keeps them waiting.
enum class SearchGate : std::uint8_t {
  open = 0,
  announced = 1,  // the next block was announced: a search that runs may go on
  arriving = 2,   // and its body comes or is here
  elsewhere = 3,  // a heavier block further ahead or on another branch, or the hub has failed
};

// A block that is pushed to a peer without being asked for.
struct PushClaim {
  ledger::Header header;
  Deadline deadline;
};
struct RelayBody {
  std::shared_ptr<const LocalBody> body;
  Deadline deadline;
};

// The headers that were announced lately, and who fetches their bodies. All connections share it:
// each header is checked once, each body comes once, and miners know when to wait.
//
// Any thread may call it, with the owner lock or without. Its lock, the header cache lock, comes
// after that one.
class Hub final : public chain_driver::HeaderHub, public std::enable_shared_from_this<Hub> {
 public:
  // `local_identity` is the node's own fingerprint. Called before the driver has the hub.
  static Result<std::shared_ptr<Hub>> create(
      const chain_driver::Driver& driver, const Id& local_identity,
      std::shared_ptr<const Clock> clock = std::make_shared<SystemClock>());

  // Headers.

  // Checks a header and keeps it. False: it is known already, or not wanted now. A proof of work
  // takes 50 ms: hold no lock that others need.
  std::expected<bool, HeaderRefusal> offer_inner(const ledger::Header& header, const Id& source);
  // What the peer has not heard of yet, at most eight. `include_same_height`: also competitors of
  // our newest block.
  Result<std::vector<ledger::Header>> outgoing_headers(const Id& peer, bool include_same_height);
  Result<std::vector<peers::Announcement>> outgoing_announcements(const Id& peer);
  // A header lane has ended: the peer hears everything again.
  void disconnected(const Id& peer);
  // The cached headers that lead to this one, and itself.
  Result<std::vector<ledger::Header>> path(const ledger::Header& header);
  bool qualified(const Id& block_id) const override;

  // The chain.

  std::optional<BlockPosition> tip() const override;
  std::uint64_t tip_height() const { return tip_height_; }  // takes no lock
  std::uint64_t canonical_revision() const override { return canonical_revision_; }
  void after_commit(const ledger::Header& accepted, const chain_driver::Driver& driver) override;
  // The same for a change of branch.
  void after_commit(const chain_driver::Driver& driver);
  Result<> update_finalized(const std::optional<BlockPosition>& position);
  // Clears up. Call it every second at least, or what has stalled stays.
  Result<> tick();
  // What has become of a block.
  Result<> rejected(const ledger::Header& header);
  Result<> completed(const ledger::Header& header);
  // This node has made a block, and the driver takes it next. Others get its body from memory.
  Result<> produced(const ledger::Header& header, std::shared_ptr<const ledger::Body> body);

  // Bodies that this node has itself.

  Result<std::shared_ptr<const LocalBody>> local_body(const BlockPosition& block);
  Result<std::optional<RelayBody>> relay_body(const Id& peer);
  Result<> relay_offered(const ledger::Header& header, const Id& peer);
  // Our newest block, for a few mesh peers. `candidates` are those that can be pushed to, the best
  // first.
  Result<std::optional<PushClaim>> mesh_push_claim(const Id& peer, std::span<const Id> candidates);

  // Bodies of others.

  Result<> observe_body_lane_tip(const Id& source, const BodyTip& tip);
  void forget_body_tip(const Id& source, std::uint64_t lane);
  Result<> body_source_busy(const Id& source, const Id& block_id, std::chrono::nanoseconds pause);
  Result<> body_source_misses(const Id& source, const Id& block_id);
  // Since when the source has answered nothing but that it does not have this body.
  std::optional<Instant> missing_since(const Id& source, const Id& block_id) const;
  bool waiting_for_source(const Id& source, const Id& block_id) const override;
  // The next body that this source shall deliver. Null: none for now. `pieces`: on a session that
  // carries them. `eligible` are all sources that are connected.
  Result<std::unique_ptr<Download>> download_selected(const Id& source, bool pieces,
                                                      const std::set<Id>& eligible);
  // The same for a body that the source has offered itself.
  Result<std::unique_ptr<Download>> download_offered(const Id& source,
                                                     const identity::PeerBinding& binding,
                                                     const ledger::Header& header,
                                                     const std::set<Id>& eligible);
  // For a round, which has this header from the source: whether to leave the body to the lanes.
  // Offers the header first.
  std::expected<bool, HeaderRefusal> prefer_piece_body(const ledger::Header& header,
                                                       const Id& source);
  // Which of these can be asked for pieces of the block. A candidate with a lane must still have
  // its tip from there.
  using LaneCandidates = std::map<Id, std::optional<std::uint64_t>>;
  Result<std::set<Id>> qualified_piece_sources(const Id& block_id, const LaneCandidates& sources);
  // A round fetches this body together with its header. Null: nobody keeps track of it.
  std::unique_ptr<BodyRead> observe_body(const ledger::Header& header, const Id& source,
                                         const peers::BodyClaim& claim);
  const peers::body_ownership::Registry& bodies() const { return bodies_; }
  // New headers, and bodies that peers can have.
  News& news() { return news_; }

  // Mining.

  SearchGate search_gate() const {
    return context_failed_ ? SearchGate::elsewhere : search_gate_.load();
  }
  // Runs the action if the gate is open, which stays so meanwhile. The owner lock is the caller's.
  Result<bool> with_open_search_gate(const std::function<void()>& action);
  // Proofs that were made for stock may be used while the gate has not closed since. First this,
  // with the revision at which they were begun; it never waits.
  std::optional<std::uint64_t> try_authorize_stock_proof(std::uint64_t revision) const;
  bool with_current_stock_proof(std::uint64_t revision, std::uint64_t epoch,
                                const std::function<void()>& insert);

  // Progress.

  // Ends what is passed on before it is whole: the chain changes its branch.
  void revoke_forwarding_context();
  void set_progress_context(bool valid, bool force);
  void clear_progress_context() override { set_progress_context(false, true); }
  const progress_runs::Recorder& progress_runs() const { return progress_runs_; }
  // The heaviest block whose body is missing, or null.
  JsonValue sync_progress();

  struct Status {
    // A header that may only be taken later. If all are such, the clock of this machine is behind.
    struct Ahead {
      BlockPosition block;
      std::uint64_t seconds = 0;
    };
    bool failed = false;
    std::uint64_t skipped_local_offers = 0;
    std::uint64_t active_downloads = 0;
    std::optional<Ahead> last_ahead;
  };
  Status status();
  bool failed() const { return context_failed_; }

 private:
  friend class Download;
  friend class BodyRead;

  Hub(const chain_driver::Driver& driver, const Id& local_identity,
      std::shared_ptr<const Clock> clock, Budget::Reservation book);

  // The candidates under their lock; what leaves them is destroyed after it.
  class Access {
   public:
    explicit Access(Guarded<Candidates>::Lock lock) : lock_(std::move(lock)), held_(&*lock_) {}
    Access(Access&& other) noexcept
        : lock_(std::move(other.lock_)), held_(std::exchange(other.held_, nullptr)) {}
    Access& operator=(Access&&) = delete;
    ~Access() {
      if (held_ != nullptr) removed_.swap(held_->removed);
    }
    Candidates* operator->() const { return held_; }
    Candidates& operator*() const { return *held_; }
    Guarded<Candidates>::Lock& lock() { return lock_; }

   private:
    Candidates::Removed removed_;
    Guarded<Candidates>::Lock lock_;
    Candidates* held_;
  };
  Result<Access> access() const;
  Result<Access> access_unless_failed() const;

  void reconcile(Candidates& candidates, Instant now);
  void update_search_gate(Candidates& candidates, Instant now);

  std::expected<bool, HeaderRefusal> offer(const ledger::Header& header, const Id& source,
                                           std::shared_ptr<const LocalBody> body);
  // What can be said of a header without a proof of work. Nothing: it is set aside.
  std::expected<std::optional<Context>, HeaderRefusal> parent_of(Candidates& candidates,
                                                                 const ledger::Header& header,
                                                                 const Id& source,
                                                                 const Id& block_id);
  Result<> enter(Candidates& candidates, const ledger::Header& header, const Context& context,
                 const Id& source, std::shared_ptr<const LocalBody> body, Instant now);

  Result<> accepted(const ledger::Header& header);
  Result<> committed(const chain_driver::Driver& driver);
  void fail_closed();

  // `offered`: only this block, which the source has offered itself.
  Result<std::unique_ptr<Download>> select(const Id& source, bool pieces,
                                           const std::set<Id>& eligible,
                                           const std::optional<Id>& offered);
  void note_body_progress(const Id& block_id, std::uint64_t sequence);
  void ended(const Download& download);
  void ended(const Id& source, const Id& block_id, const DownloadProgress& progress);

  const ledger::HeaderRules rules_;
  const identity::PeerBinding binding_;
  const Id local_identity_;
  const peers::body_ownership::Registry bodies_;
  const peers::body_ownership::Scope body_scope_;
  const std::shared_ptr<const Clock> clock_;
  const Budget::Reservation book_;
  progress_runs::Recorder progress_runs_;
  News news_;

  mutable Guarded<Candidates> candidates_;
  std::optional<progress_runs::Record>
      published_progress_;  // this and the next under the same lock
  std::optional<Status::Ahead> last_ahead_;

  // Read without the lock.
  std::atomic<bool> context_failed_ = false;
  std::atomic<SearchGate> search_gate_ = SearchGate::open;
  std::atomic<std::uint64_t> gate_epoch_ = 0;
  std::atomic<std::uint64_t> canonical_revision_ = 0;
  std::atomic<std::uint64_t> tip_height_ = 0;
  std::atomic<std::uint64_t> skipped_local_offers_ = 0;
  std::atomic<std::uint64_t> active_downloads_ = 0;
};

}  // namespace korvane::sync
