#pragma once

#include "chain/ledger/execution/native_pipeline.hpp"
#include "chain/ledger/execution/observation.hpp"
#include "node/chain_driver/acceptance/block_templates.hpp"
#include "node/chain_driver/acceptance/offer_book.hpp"
#include "node/chain_driver/acceptance/owner.hpp"
#include "node/chain_driver/acceptance/staging.hpp"
#include "node/chain_store/store/store.hpp"

namespace korvane::chain_driver {

struct BranchSearch;
struct Reorganization;
struct ReorganizationSettings;
class ShadowReplay;

// How the node stands to the other branches of its chain.
enum class ReorganizationStatus : std::uint8_t {
  unconfigured,  // it never changes its branch
  ready,         // on the best one that it knows
  resuming,      // a better one is here, and the chain not there yet
  verifying,     // a better one is executed on the side
  applying,      // the chain is between two branches
  lacks_memory,  // for a better one
  lacks_disk,    // for a better one
  stopped,       // there are no more changes and no blocks: a person must look
};
std::string_view text(ReorganizationStatus status);

// The one owner of the node's chain. It lives behind the owner lock, as Guarded<Driver>, and every
// call is made by the holder of that lock.
class Driver final : public Owner {
 public:
  // The verifier must be that of the store's genesis. `bodies` decides who downloads which body.
  static Result<Driver> create(
      chain_store::Store store, std::shared_ptr<const proofs::BlockVerifier> verifier,
      peers::body_ownership::Registry bodies,
      std::shared_ptr<const Clock> clock = std::make_shared<SystemClock>());
  Driver(Driver&&) noexcept;
  ~Driver() override;

  // At the start of the node, in this order.

  // Is told of each stored block.
  void observe_commits(std::shared_ptr<ledger::CommitObserver> observer) {
    store_.observe(std::move(observer));
  }
  // Is told of blocks from peers whose proofs were refused. False if somebody is told already.
  bool attach_accept_observer(const ledger::RunIdentity& run,
                              std::shared_ptr<ledger::Observer> observer);
  // From now on other branches are kept, and the chain follows the one of most work.
  Result<> enable_reorganization_with_budget(BranchStore branches,
                                             const ReorganizationSettings& settings);
  void observe_headers(std::shared_ptr<HeaderHub> hub) { hub_ = std::move(hub); }
  void observe_mining(std::shared_ptr<Staging> staging) { staging_ = std::move(staging); }
  void offer_checkpoints(std::unique_ptr<OfferBook> offers) { offers_ = std::move(offers); }

  struct Head {
    U512 work;  // of all blocks
    Id network_id;
    Id genesis_id;
    BlockPosition tip;
  };
  Result<Head> head() const;
  // Whether blocks can be made, transactions taken and checkpoints served now: not while the chain
  // changes its branch, or is about to.
  bool activities_allowed() const;
  // Whether the next block can be stored now.
  bool takes_blocks() const override { return !switching() && store_.ensure_exportable(); }
  const chain_store::Store& store() const { return store_; }
  // For work on checkpoints, archives and receipts. Blocks come in through the driver alone.
  chain_store::Store& store() { return store_; }
  const ledger::Observation& observation() const { return observation_; }
  // Who downloads which body, and the group of all downloads for this chain.
  const peers::body_ownership::Registry& bodies() const { return discovery_.bodies(); }
  const peers::body_ownership::Scope& body_scope() const { return discovery_.body_scope(); }
  // Counts changes of branch. Templates of an older number are worthless.
  std::uint64_t template_generation() const { return template_generation_; }
  // Why the last state was not archived, or the last block not kept with the branches.
  const std::optional<std::string>& archive_error() const { return archive_error_; }

  // Takes the next block. `frame` says which peer sent it, if one did; `receipts` are of the
  // transactions that were checked while the body arrived, and may be null. `penalise` is called if
  // a proof is refused.
  Result<ledger::CommittedBlock> accept_observed_with_receipts(
      const ledger::Header& header, const ledger::Body& body,
      const std::optional<ledger::FrameIdentity>& frame = {},
      const ledger::CandidateReceipts* receipts = nullptr,
      const std::function<void()>& penalise = {});

  // Blocks and headers of other branches, or of ours but too early. False: not now.
  Result<bool> retain_fast_body(const ledger::Header& header, const ledger::Body& body);
  Result<> retain_fast_headers(std::span<const ledger::Header> headers);
  // Whether to keep a block of another branch that a peer has relayed.
  Result<bool> admit_fast_competitor(const ledger::Header& header, const Id& sponsor);

  // What proofs of the next block can be checked with beside the lock. It holds until the chain
  // changes.
  std::optional<ledger::Capture> capture_verification(const Budget& budget) const;
  void invalidate_verification();
  Result<std::optional<chain_store::branches::CheckpointHeaders>> capture_checkpoint_headers()
      const;

  // States at these heights stay in the archive, however old they get.
  void keep_archives(std::vector<std::uint64_t> heights) { kept_archives_ = std::move(heights); }

  // Our chain and, if they are kept, the other branches as they are now, for a thread that reads
  // beside the lock.
  struct History {
    Head head;
    chain_store::HistoryRead canonical;
    std::optional<chain_store::branches::HistoryRead> branches;
  };
  chain_store::HistoryResult<History> capture_history() const;

  // Removes bodies that nobody needs any more, a few with each call: once a minute, or soon again
  // if there are more. `checkpoint` only while it is published and current.
  struct ProofUpkeep {
    chain_store::retention::TickReport chain;
    std::uint64_t removed_branch_blocks = 0;
    std::uint64_t removed_branch_encoded_bytes = 0;
  };
  Result<ProofUpkeep> maintain_proofs(chain_store::retention::Maintenance& maintenance,
                                      const chain_store::PublishedCheckpoint* checkpoint,
                                      std::uint64_t unix_seconds, std::uint64_t monotonic_seconds,
                                      const Budget& budget);
  // Prepares to offer this checkpoint to nodes without a chain, for a tenth of a second with each
  // call.
  Result<> refresh_bootstrap(const chain_store::PublishedCheckpoint* checkpoint,
                             const Budget& budget);
  bool bootstrap_available() const;
  // Whether the chain is that of the open mesh. Before that is known, nothing is offered there.
  void set_in_step(bool in_step) {
    if (offers_) offers_->set_in_step(in_step);
  }

  // Transactions. A packet is that of the mempool.
  Result<Id> submit_local_transaction(ByteView packet, const Deadline& deadline);
  Result<Id> submit_transaction_before(const Id& source, const Id& expected_id, ByteView packet,
                                       const Deadline& deadline) override;
  std::vector<Id> waiting_transactions() const override { return mempool_.ids(); }
  bool holds_transaction(const Id& statement_id) const override {
    return mempool_.contains(statement_id);
  }
  bool takes_transactions(const Id& peer) const override {
    return activities_allowed() && mempool_.has_room(peer);
  }
  Result<std::optional<Bytes>> transaction_packet(const Id& statement_id) const override;

  const block_building::Mempool& mempool() const { return mempool_; }

  // What miners need. They prove and search beside the lock.

  // Padding of the template that is being made. Who gives that up, or begins another, discards it.
  block_building::PaddingPool& padding() { return padding_; }
  const block_building::PaddingPool& padding() const { return padding_; }
  BlockPreparationResult<BlockTemplate> prepare_block(TemplateRequest request);
  // The same while there is not enough padding yet: what is missing is proved with the settlement.
  BlockPreparationResult<BlockTemplate> prepare_overlapping_template(TemplateRequest request);
  // Whether the mempool would choose the same transactions again.
  bool template_selection_matches(std::size_t slots, std::span<const Id> statement_ids);
  Result<block_building::Work> prepare_work(block_building::ProvedBlock block);
  // For a template that was prepared before its parent was stored. Nothing: it is worthless.
  std::optional<block_building::Work> prepare_staged_work(block_building::ProvedBlock block);
  // To be proved; no more than there is room for.
  Result<std::vector<block_building::PreparedPadding>> prepare_padding_batch(std::size_t wanted);
  Result<> insert_padding(block_building::ReadyPosition padding);
  Result<> insert_verified_padding(block_building::VerifiedPadding padding);

  // Brings the chain on the branch of most work, a step at a time: call it ten times a second.
  // `barrier` is called just before the chain leaves its branch, with the height up to which it
  // stays, and can still prevent it.
  using Barrier = std::function<Result<>(std::uint64_t ancestor_height)>;
  Result<> reorganization_tick(const Barrier& barrier);
  // Signers have certified another branch than ours: the chain goes there once it is here, whatever
  // its work. Nothing: there is none.
  void follow(const std::optional<ledger::Certificate>& certificate);
  // Replays that were given up, and old offers. Take them under the lock and destroy them after it:
  // their files are large.
  using Discarded = std::vector<std::shared_ptr<const void>>;
  Discarded take_discarded();

  // For the status of the node.
  ReorganizationStatus reorganization_status() const;
  std::optional<std::string_view> reorganization_alarm() const;
  std::optional<JsonValue> reorganization_depth_warning() const;
  std::optional<JsonValue> reorganization_shared_byte_budget() const;
  struct LastChange {
    std::uint64_t depth = 0;  // blocks of the old branch
    std::uint64_t ancestor_height = 0;
    Id old_tip, new_tip;
  };
  std::optional<LastChange> last_reorganization() const;

  Result<BlockPosition> tip() override;
  Result<std::optional<ledger::Header>> header(std::uint64_t height) override;
  Result<std::optional<StoredBody>> body(std::uint64_t height) override;
  Result<std::optional<peers::body_ownership::Authorization>> authorize_body(
      const ledger::Header& header, const identity::PeerBinding& binding,
      Instant deadline) override;
  Result<> accept_received(const ledger::Header& header, peers::FetchedBody body,
                           const std::function<void()>& penalise) override;
  bool has_branch_archive() const override { return reorganization_ != nullptr; }
  Result<std::optional<ledger::Header>> branch_header(const Id& block_id) override;
  Result<bool> branch_executed(const Id& block_id) override;
  Result<std::optional<StoredBody>> branch_block(const Id& block_id) override;
  Result<DiscoveryStep> branch_discovery_next(const Position& target, const Id& peer,
                                              DiscoveryMode mode) override;
  Result<> discovery_received(const DiscoveryRequest& request,
                              const std::optional<ledger::Header>& header) override;
  Result<> discovery_body(const DiscoveryRequest& request, const ledger::Header& header,
                          const ledger::Body& body) override;
  Result<> discovery_deferred(const DiscoveryRequest& request) override;
  bool serves_bootstrap_ranges() const override { return offers_ && offers_->in_open_mesh(); }
  Result<std::optional<Bytes>> bootstrap_manifest(const peers::bootstrap::ManifestRequest& request,
                                                  const Id& peer) override;
  Result<std::optional<ServedChunk>> leased_bootstrap_chunk(const BootstrapPart& part,
                                                            const Id& peer) override;

 private:
  static constexpr std::string_view PAUSED = "canonical switching pauses owner activities";

  Driver(chain_store::Store store, std::shared_ptr<const proofs::BlockVerifier> verifier,
         BranchDiscovery discovery, std::shared_ptr<const Clock> clock);

  const Id& network_id() const { return store_.engine().genesis().rules().network_id; }
  // Whether the header can be that of the next block.
  Result<> qualify_forward_header(const ledger::Header& header, const Id& block_id) const;
  // A change of branch is under way, or nobody knows how to go on.
  bool switching() const;
  void clear_progress_context() const;

  struct Selection;
  BlockPreparationResult<Selection> select_transactions(std::size_t slots);
  BlockPreparationResult<BlockTemplate> make_template(Selection selection, TemplateRequest request);

  using Accepted = std::expected<ledger::CommittedBlock, proofs::Failure>;
  Accepted accept(const ledger::Header& header, const ledger::Body& body,
                  const std::optional<ledger::FrameIdentity>& frame,
                  const ledger::CandidateReceipts* receipts);
  Accepted take_block(const ledger::Header& header, const ledger::Body& body,
                      const ledger::CandidateReceipts* receipts, bool stage_successor,
                      ledger::AcceptanceRecord& record);
  void finish_accepted(const ledger::Header& header, const ledger::Body& body,
                       const ledger::CommittedBlock& committed);
  void prune_waiting();
  void archive_boundary();
  Result<bool> retain_header(const ledger::Header& header);

  // Changes of branch, in `reorganization`.
  Result<bool> replace_damaged_branches();  // true: they begin anew
  Result<> follow_best_branch(const Barrier& barrier);
  Result<std::optional<Id>> search_branches(const BranchSearch& search);
  Result<> take_from_branches();
  Result<bool> drop_spoiled_body(const Id& block_id);
  Result<> begin_switch(const chain_store::branches::CandidatePath& path, const Barrier& barrier);
  Result<> advance_switch();
  Result<> stop_changes(std::string_view code, std::string reason);
  Result<> start_replay(const chain_store::branches::CandidatePath& path);
  Result<> watch_replay(const Barrier& barrier);
  Result<bool> cut_branch(const ShadowReplay& replay, const std::optional<Id>& invalid);
  Result<bool> extend(ShadowReplay& replay);
  Result<bool> certified(const ShadowReplay& replay) const;
  Result<bool> install(ShadowReplay& replay, const Barrier& barrier);
  void leave_branch();
  void arrive_on_branch(const LastChange& change);

  chain_store::Store store_;
  std::shared_ptr<const proofs::BlockVerifier> verifier_;
  std::shared_ptr<const Clock> clock_;
  Cancellation verification_epoch_;  // set once what was captured does not hold any more
  BranchDiscovery discovery_;
  std::unique_ptr<Reorganization> reorganization_;
  std::shared_ptr<HeaderHub> hub_;
  std::shared_ptr<Staging> staging_;
  block_building::Mempool mempool_;
  block_building::PaddingPool padding_;
  std::unique_ptr<OfferBook> offers_;
  std::uint64_t template_generation_ = 0;
  std::optional<std::string> archive_error_;
  std::vector<std::uint64_t> kept_archives_;
  ledger::Observation observation_;
  bool observed_ = false;
};

}  // namespace korvane::chain_driver
