#pragma once

#include "tests/harness/miner.hpp"

namespace korvane::harness {

// A development network on this machine: node processes that know each other, and a miner in this
// process that all of them know. It lies in one folder and can be opened again.
class NodeNetwork {
 public:
  // Makes it if it is not there. Runs that somebody has left behind are stopped.
  static Result<NodeNetwork> open(const std::string& directory, std::size_t nodes, Proofs proofs);

  std::size_t size() const { return nodes_.size(); }
  NodeProcess& node(std::size_t i) { return nodes_[i]; }
  Miner& miner() { return *miner_; }

  // On new ports.
  Result<> start();
  // One node, on its port. With a limit none of its files may grow beyond that.
  Result<> start_node(std::size_t i, std::optional<std::uint64_t> most_file_kib = {});
  // All, in order. Fails if one does not end as it should.
  Result<> stop();

  // Waits until every running node has the miner's newest block, or one that came later.
  Result<> await_sync(const Deadline& deadline);

 private:
  NodeNetwork(std::vector<NodeProcess> nodes, std::unique_ptr<Miner> miner, std::string fingerprint,
              std::string descriptor)
      : nodes_(std::move(nodes)),
        miner_(std::move(miner)),
        miner_fingerprint_(std::move(fingerprint)),
        miner_descriptor_(std::move(descriptor)) {}

  std::vector<NodeProcess> nodes_;
  std::unique_ptr<Miner> miner_;
  std::string miner_fingerprint_;
  std::string miner_descriptor_;
  std::vector<system::SocketAddress> addresses_;  // of the nodes, then of the miner
};

}  // namespace korvane::harness
