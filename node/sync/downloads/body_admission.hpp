#pragma once

#include <list>

#include "node/peers/exchanges/body_exchange.hpp"
#include "node/sync/header_hub/hub.hpp"

// The way of fetched bodies into the chain. Connections bring them at once, the chain takes them
// one by one.
namespace korvane::sync::body_admission {

// A whole body with everything that belongs to its download.
struct Ready {
  std::unique_ptr<Download> download;
  peers::BodyClaim claim;
  peers::FetchedBody body;
  std::vector<ledger::Header> path;                   // from our chain to the block
  std::optional<ledger::CandidateReceipts> receipts;  // of what was checked while it arrived
};

// Bodies that wait for the chain, at most four: they are large.
class Queue {
 public:
  static constexpr std::size_t MOST = 4;

  explicit Queue(std::shared_ptr<const Clock> clock = std::make_shared<SystemClock>())
      : clock_(std::move(clock)) {}

  // Drops what comes too late, or finds no room.
  void submit(Ready ready);
  // The lowest block that waits, or nothing if none comes until `end`.
  Result<std::optional<Ready>> take(Instant end);
  Result<> clear();
  Instant now() const { return clock_->monotonic(); }

  enum class Outcome : std::uint8_t {
    admitted,
    deferred,    // this node can't take it now
    distrusted,  // somebody else may bring it
    rejected,
  };
  void count(Outcome outcome);
  // For the status of the node.
  JsonValue diagnostic() const;

 private:
  const std::shared_ptr<const Clock> clock_;
  Guarded<std::list<Ready>> waiting_;
  std::atomic<std::uint64_t> completed_ = 0;
  std::atomic<std::uint64_t> rejected_ = 0;
  std::atomic<std::uint64_t> deferred_ = 0;
};

// What the thread works on. All of it outlives the thread.
struct Context {
  Guarded<chain_driver::Driver>& driver;
  Hub& hub;
  Queue& queue;
  Cancellation stop;
  std::function<void(const Id& peer)> penalise;  // a peer has sent a false proof

  // May be missing.
  std::function<void(const Id& peer)> note_block_source;  // a peer has sent a block
  std::function<void()> observe_mining_head;  // under the owner lock: there is a new tip
};

// Takes bodies from the queue into the chain until the node stops.
Result<> run(const Context& context);
// One of them.
Result<> admit(const Context& context, Ready ready);

}  // namespace korvane::sync::body_admission
