#include "node/sync/testing/hub_node.hpp"

#include "chain/ledger/snapshots/genesis_header_rules.hpp"
#include "chain/ledger/testing/development_chain.hpp"
#include "node/chain_driver/reorganization/settings.hpp"
#include "node/chain_store/generations/selection.hpp"

namespace korvane::sync {

namespace {

chain_driver::Driver make_driver(const std::filesystem::path& folder,
                                 const ledger::Genesis& genesis, WorkerPool& pool,
                                 const Budget& budget, std::shared_ptr<const Clock> clock) {
  auto identity = must(identity::NativeIdentity::initialize(folder, genesis.peer_binding()));
  auto driver = must(chain_driver::Driver::create(
      must(chain_store::generations::initialize_selected(folder, genesis, pool,
                                                         std::move(identity))),
      std::make_shared<const proofs::MarkedVerifier>(genesis.proof_genesis(), pool),
      peers::body_ownership::Registry(budget), std::move(clock)));
  must(driver.enable_reorganization_with_budget(
      must(chain_store::branches::BranchStore::open_or_create(folder / "branches.kvdb",
                                                              ledger::header_rules(genesis), {})),
      {budget, budget, 0}));
  return driver;
}

}  // namespace

ledger::FixtureNetwork HubNode::network() {
  auto network = ledger::FixtureNetwork::for_nodes(ledger::development_rules().chain_id);
  ledger::Config rules = network.genesis.rules();
  rules.development_shift = 4;
  rules.genesis_target = (U256::max() >> 4).to_be();
  network.genesis = must(ledger::Genesis::seal_with_rule(
      std::move(rules), network.genesis.governance(), network.genesis.fee_mode(), true));
  return network;
}

std::shared_ptr<SettableClock> HubNode::clock_from_now() {
  auto clock = std::make_shared<SettableClock>();
  clock->advance(std::chrono::duration_cast<std::chrono::milliseconds>(
      std::chrono::steady_clock::now() - clock->monotonic()));
  return clock;
}

HubNode::HubNode(WorkerPool& pool)
    : genesis_(network().genesis),
      driver(make_driver(folder_.path(), genesis_, pool, budget, clock)),
      hub(must(Hub::create(*driver.lock_always(), test_peer(0), clock))),
      admission{.driver = driver,
                .hub = *hub,
                .queue = queue,
                .stop = {},
                .penalise = [this](const Id& peer) { penalised.push_back(peer); },
                .note_block_source = [](const Id&) {},
                .observe_mining_head = [] {}} {
  driver.lock_always()->observe_headers(hub);
}

void HubNode::submit(std::unique_ptr<Download> download, const ledger::Body& body) {
  const ledger::Header header = download->header();
  peers::BodyClaim claim = must(download->take_ownership());
  download->decoded();
  if (!claim.decoded(clock->monotonic())) return;
  const ByteView bytes = body.bytes();
  auto frame = ledger::FrameIdentity::after_authenticated_decode(download->source(), header, bytes,
                                                                 bytes.size());
  peers::FetchedBody fetched{
      peers::DecodedBody(must(ledger::Body::decode({bytes.begin(), bytes.end()}, header.chain_id,
                                                   header.height, genesis_.body_policy()))),
      std::move(frame).value(),
      {}};
  auto path = must(hub->path(header));
  queue.submit({std::move(download), std::move(claim), std::move(fetched), std::move(path), {}});
}

void HubNode::admit() {
  while (auto ready = must(queue.take({})))
    must(body_admission::admit(admission, *std::move(ready)));
}

Id test_peer(std::uint8_t number) {
  Id peer;
  peer.bytes.fill(0x50);
  peer.bytes[0] = number;
  return peer;
}

}  // namespace korvane::sync
