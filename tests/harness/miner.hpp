#pragma once

#include <memory>

#include "chain/ledger/checkpoints/packet.hpp"
#include "chain/ledger/testing/block_maker.hpp"
#include "node/chain_driver/acceptance/driver.hpp"
#include "node/service_files/configuration/configuration.hpp"
#include "node/sync/header_hub/hub.hpp"
#include "node/sync/mesh_sessions/directory_exchange.hpp"
#include "tests/harness/node_process.hpp"

namespace korvane::harness {

// A neighbour of the nodes that lives in this process and makes the blocks. Its folder is that of a
// node, which does not run meanwhile.
class Miner {
 public:
  static Result<std::unique_ptr<Miner>> open(const NodeProcess& folder, Proofs proofs);
  ~Miner();

  // Lets these nodes in, from now on.
  Result<> listen(const system::SocketAddress& address,
                  std::span<const NodeProcess* const> neighbours) {
    return join(address, neighbours, {});
  }
  // The same, and dials partners, who get each new block without asking.
  struct Partner {
    const NodeProcess* node = nullptr;
    system::SocketAddress address;
  };
  Result<> join(const system::SocketAddress& address,
                std::span<const NodeProcess* const> neighbours, std::span<const Partner> partners);
  void stop_listening();
  // He is a peer of the mesh from the next time on, and talks of short addresses as this does.
  void talk_of_directory(sync::DirectoryExchange& exchange) { directory_exchange_ = &exchange; }

  // The next block. It has fewer transfers than asked for if there are not enough notes to spend:
  // rewards unlock late.
  Result<ledger::CommittedBlock> mine(ledger::BlockMaker::Content content = {.transfers = 2});
  // The same as a node does it: with the payments that wait here and padding that is proved with
  // the settlement.
  Result<ledger::CommittedBlock> mine_waiting();

  // A payment of his own, which no mempool knows yet. Those of different notes can go together.
  // `number` makes it differ; see BlockMaker::pay.
  Result<ledger::BlockMaker::Payment> pay(std::size_t note, std::uint64_t number = 0,
                                          const std::optional<proofs::FeeBlind>& blind = {});
  // One that moves nothing and pays no fee.
  Result<ledger::BlockMaker::Payment> pay_nothing(const proofs::FeeBlind& blind);
  // His neighbours are offered these, and he takes none of theirs. Must be called before he lets
  // them in, with nothing if need be, and any time after.
  void hand_out(std::span<const ledger::BlockMaker::Payment> payments);
  std::vector<Id> waiting();  // ids of what his own mempool holds

  const ledger::Genesis& genesis() const { return genesis_; }
  chain_driver::BlockPosition tip();
  Result<std::vector<Id>> transactions_of(std::uint64_t height);
  // Stand-ins are short; real proofs have about so many bytes.
  void lengthen_proofs(std::size_t bytes = 600'000);
  // Of the last block.
  struct Made {
    Id block_id;
    std::uint64_t body_length = 0;
    std::uint64_t unix_ms = 0;  // when the network could have it
    ledger::Header header;
    std::shared_ptr<const ledger::Body> body;
  };
  const Made& last_made() const { return made_; }
  // A checkpoint that anybody with this chain could propose. Nothing if none is due.
  Result<std::optional<ledger::CheckpointProposal>> propose_checkpoint();
  // For somebody who keeps rounds with a node as he would.
  chain_driver::WithOwner chain() { return chain_driver::with_owner(*driver_); }
  // A sound header of the next block, to which there is no body.
  Result<ledger::Header> empty_header();
  // Whether he may look for the next block now, as miners do: some neighbour has the same newest
  // one, and nobody has a heavier one.
  bool ready();

 private:
  Result<> follow_chain();
  Result<> remember_notes(const chain_store::Store& store);
  void choose_branch(const Cancellation& stop);

  struct Network;
  struct Handout;
  Miner(const NodeProcess& folder, std::shared_ptr<const identity::NativeIdentity> identity,
        ledger::Genesis genesis);

  std::string directory_;
  std::shared_ptr<const identity::NativeIdentity> identity_;
  ledger::Genesis genesis_;
  WorkerPool pool_;
  std::unique_ptr<proofs::BlockProver> prover_;
  std::shared_ptr<const proofs::BlockVerifier> verifier_;
  Budget budget_;
  peers::body_ownership::Registry bodies_;
  std::optional<ledger::BlockMaker> maker_;
  // Of its own, at the newest block: proving takes seconds, in which the neighbours want to be
  // served.
  std::optional<ledger::Engine> engine_;
  std::unique_ptr<Guarded<chain_driver::Driver>> driver_;
  std::shared_ptr<sync::Hub> headers_;
  std::unique_ptr<Guarded<Handout>> handout_;  // takes the place of the mempool
  sync::DirectoryExchange* directory_exchange_ = nullptr;
  std::unique_ptr<Network> network_;
  Made made_;
};

}  // namespace korvane::harness
