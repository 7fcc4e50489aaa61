#pragma once

#include "foundation/concurrency/testing/settable_clock.hpp"
#include "node/publication/host/host.hpp"
#include "node/publication/testing/publishing_node.hpp"

namespace korvane::publication {

// A node with all that makes its blocks final, and no network.
class SigningNode {
 public:
  // The chain's key in this slot is his, if there is one.
  SigningNode(WorkerPool& pool, std::shared_ptr<SettableClock> clock,
              std::optional<std::uint8_t> slot,
              PublishingNode::Network network = PublishingNode::Network::generations);

  // As after a start of the program.
  void restart();
  // A second passes, in which he hears this. Gives what he says; nothing while his files are still
  // compared with the chain. Throws if the host fails.
  std::optional<std::vector<ledger::Incoming>> tick(std::span<const ledger::Incoming> heard = {});
  // The same, but waits for the comparison.
  std::vector<ledger::Incoming> settled_tick(std::span<const ledger::Incoming> heard = {});

  PublishingNode node;
  std::shared_ptr<SettableClock> clock;
  std::optional<std::uint8_t> slot;  // of the key that the next start finds
  const Budget budget{std::uint64_t{1} << 30};
  std::optional<Host> host;
  std::optional<Observer> observer;
  std::optional<CheckpointMailbox> mailbox;
};

// Lets all of them hear each other until everybody has published this anchor. False: it takes too
// long. `in_a_row`: each hears only those beside him.
bool make_final(std::span<SigningNode* const> nodes, std::uint64_t anchor_height,
                bool in_a_row = false);

}  // namespace korvane::publication
