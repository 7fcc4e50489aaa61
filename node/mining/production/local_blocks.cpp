#include "node/mining/production/local_blocks.hpp"

#include "node/block_building/templates/reward_recovery.hpp"
#include "node/service_files/run/reward_receipt.hpp"

namespace korvane::mining {

LocalBlocks LocalBlocks::read(const std::string& directory, const Id& network_id) {
  LocalBlocks blocks;
  service_files::for_each_reward(directory, [&](const Id& block_id, ByteView bytes) {
    const auto rewarded = block_building::rewarded_block(bytes);
    if (rewarded && rewarded->network_id == network_id) {
      blocks.add({rewarded->height, block_id}, rewarded->mode);
    }
  });
  return blocks;
}

void LocalBlocks::add(const peers::BlockPosition& block, proofs::RewardMode mode) {
  blocks_.emplace(block.height, Block{block.block_id, mode});
  if (counted_ && block.height <= counted_->height) counted_.reset();
}

const LocalBlocks::Counted& LocalBlocks::count(const chain_driver::Driver& driver) {
  const chain_store::Store& store = driver.store();
  if (!counted_ || counted_->generation != driver.template_generation()) {
    counted_ = Counted{.generation = driver.template_generation()};
  }
  const std::uint64_t tip = store.engine().height();
  for (auto next = blocks_.upper_bound(counted_->height);
       next != blocks_.end() && next->first <= tip; ++next) {
    const auto row = store.compact(next->first);
    if (!row || row->header.id() != next->second.id) continue;
    ++(next->second.mode == proofs::RewardMode::voyager ? counted_->voyager : counted_->holder);
    counted_->last_height = next->first;
    counted_->last_unix_ms = row->header.timestamp * 1000;
  }
  counted_->height = std::max(counted_->height, tip);
  return *counted_;
}

JsonObject LocalBlocks::canonical(const chain_driver::Driver& driver) {
  const Counted& counted = count(driver);
  JsonObject members{{"holder", counted.holder}, {"voyager", counted.voyager}};
  if (counted.last_height > 0) {
    members.push_back({"last_height", counted.last_height});
    members.push_back({"last_unix_ms", counted.last_unix_ms});
  }
  return members;
}

}  // namespace korvane::mining
