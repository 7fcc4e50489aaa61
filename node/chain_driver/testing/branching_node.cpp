#include "node/chain_driver/testing/branching_node.hpp"

#include <thread>

#include "chain/ledger/snapshots/genesis_header_rules.hpp"
#include "chain/ledger/testing/development_chain.hpp"
#include "foundation/values/testing/results.hpp"
#include "node/chain_store/store/finality.hpp"

namespace korvane::chain_driver {

BranchingNode::BranchingNode(std::filesystem::path folder, WorkerPool& pool, Network network)
    : folder_(std::move(folder)), pool_(pool), network_(network), chain_(folder_, pool, network) {
  const auto started = start();
  KORVANE_REQUIRE(started, started ? "" : started.error().text);
}

std::unique_ptr<ledger::MinedChain> BranchingNode::miner() const {
  return std::make_unique<ledger::MinedChain>(
      pool_, network_ == Network::generations
                 ? ledger::FixtureNetwork::for_nodes(ledger::development_rules().chain_id)
                 : ledger::FixtureNetwork());
}

Result<> BranchingNode::start() {
  const bool is_new = !std::filesystem::exists(folder_ / "native-peer-identity.secret");
  auto store = KORVANE_TRY(is_new ? chain_.create() : chain_.resume());
  Driver driver = KORVANE_TRY(Driver::create(
      std::move(store),
      std::make_shared<const proofs::MarkedVerifier>(genesis().proof_genesis(), pool_),
      peers::body_ownership::Registry(settings.blocks), clock));
  auto branches = KORVANE_TRY(
      BranchStore::open_or_create(folder_ / "branches.kvdb", ledger::header_rules(genesis()), {}));
  KORVANE_TRY(driver.enable_reorganization_with_budget(std::move(branches), settings));
  driver_.emplace(std::move(driver));
  return {};
}

Id BranchingNode::state_commitment() const {
  const chain_store::Store& store = driver_->store();
  const Id parent = must(store.compact(store.engine().height())).header.parent_id;
  return must(store.engine().state().execution_commitment(
      {genesis().genesis_id(), genesis().rules_digest(), parent}));
}

chain_store::SignedCheckpoint BranchingNode::checkpoint(std::uint64_t height,
                                                        std::uint64_t published_at) {
  const chain_store::Store& store = driver_->store();
  return {chain_, store, height, store.engine().height(), published_at};
}

ledger::Certificate BranchingNode::certify(const ledger::MinedChain& chain, std::uint64_t height,
                                           std::uint64_t authorization) const {
  const Id& network = genesis().rules().network_id;
  const ledger::ActiveRoster& roster = chain.engine.state().governance.roster();
  const auto id_at = [&](std::uint64_t at) { return chain.blocks[at - 1].header.id().value(); };
  const ledger::Statement statement{.chain_id = network,
                                    .anchor_height = height,
                                    .anchor_block_id = id_at(height),
                                    .authorization_height = authorization,
                                    .authorization_block_id = id_at(authorization),
                                    .roster_sequence = roster.sequence,
                                    .roster_digest = roster.digest(network)};
  return {statement,
          {chain_.governors().vote(statement, 0), chain_.governors().vote(statement, 1)}};
}

Result<> BranchingNode::finalize(std::uint64_t height) {
  return chain_store::admit_finalized_checkpoint(driver_->store(), checkpoint(height));
}

std::string BranchingNode::offer(const ledger::MadeBlock& block) {
  if (block.header.parent_id == tip().id) {
    const auto accepted = driver_->accept_observed_with_receipts(block.header, block.body);
    return accepted ? "" : accepted.error().text;
  }
  const auto kept = driver_->retain_fast_body(block.header, block.body);
  if (!kept) return kept.error().text;
  return *kept ? "" : "not kept";
}

std::string BranchingNode::settle() {
  int idle = 0;
  while (idle < 2) {
    const Id before = tip().id;
    const auto ticked = driver_->reorganization_tick(barrier);
    driver_->take_discarded().clear();
    after_tick();
    if (!ticked) return ticked.error().text;
    const ReorganizationStatus status = driver_->reorganization_status();
    if (status == ReorganizationStatus::verifying) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    } else if (tip().id == before && status != ReorganizationStatus::applying) {
      ++idle;
      clock->advance(std::chrono::seconds(2));  // the next search for a branch is due
      continue;
    }
    idle = 0;
  }
  return "";
}

}  // namespace korvane::chain_driver
