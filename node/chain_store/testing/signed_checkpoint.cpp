#include "node/chain_store/testing/signed_checkpoint.hpp"

namespace korvane::chain_store {

SignedCheckpoint::SignedCheckpoint(const StoredChain& chain, const Store& store,
                                   std::uint64_t height, std::uint64_t authorization,
                                   std::uint64_t published_at)
    : published_at_(published_at) {
  const Id& network = chain.genesis().rules().network_id;
  const ledger::ActiveRoster& roster = store.engine().state().governance.roster();
  certificate_.statement = {.chain_id = network,
                            .anchor_height = height,
                            .anchor_block_id = store.block_id(height).value(),
                            .authorization_height = authorization,
                            .authorization_block_id = store.block_id(authorization).value(),
                            .roster_sequence = roster.sequence,
                            .roster_digest = roster.digest(network)};
  certificate_.votes = {chain.governors().vote(certificate_.statement, 0),
                        chain.governors().vote(certificate_.statement, 1)};
}

}  // namespace korvane::chain_store
