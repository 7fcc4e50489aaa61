#pragma once

#include "node/chain_driver/acceptance/driver.hpp"

namespace korvane::mining {

// All blocks that this node has ever made, and which of them are in the chain. The blocks are known
// from the reward receipts in the node's folder.
class LocalBlocks {
 public:
  static LocalBlocks read(const std::string& directory, const Id& network_id);

  void add(const peers::BlockPosition& block, proofs::RewardMode mode);

  // Returns members for the node's status: how many own blocks are in the chain, and the newest of
  // them.
  JsonObject canonical(const chain_driver::Driver& driver);
  // Returns the height of the newest own block in the chain, or 0.
  std::uint64_t newest(const chain_driver::Driver& driver) { return count(driver).last_height; }

 private:
  struct Block {
    Id id;
    proofs::RewardMode mode;
  };
  std::multimap<std::uint64_t, Block> blocks_;  // by height

  // Own blocks in the chain up to `height`. The counts are valid for this template generation of
  // the driver.
  struct Counted {
    std::uint64_t generation = 0;
    std::uint64_t height = 0;
    std::uint64_t voyager = 0, holder = 0;
    std::uint64_t last_height = 0;
    std::uint64_t last_unix_ms = 0;
  };
  const Counted& count(const chain_driver::Driver& driver);
  std::optional<Counted> counted_;
};

}  // namespace korvane::mining
