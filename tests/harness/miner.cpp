#include "tests/harness/miner.hpp"

#include <thread>

#include "chain/ledger/snapshots/genesis_header_rules.hpp"
#include "chain/proofs/proving/native_prover.hpp"
#include "chain/proofs/testing/marked_proofs.hpp"
#include "foundation/concurrency/threads/threads.hpp"
#include "foundation/system/machine/machine.hpp"
#include "foundation/values/testing/results.hpp"
#include "node/chain_driver/reorganization/settings.hpp"
#include "node/chain_store/generations/selection.hpp"
#include "node/service_files/run/genesis_file.hpp"
#include "node/sync/lanes/block_traffic.hpp"
#include "node/sync/sessions/network_owner.hpp"

namespace korvane::harness {

using chain_driver::Driver;
using identity::ExpectedPeer;
using identity::NativeIdentity;

namespace {

constexpr std::uint64_t BUDGET = std::uint64_t{1} << 30;
constexpr std::string_view POISONED = "the laboratory's miner has failed";

Result<ExpectedPeer> expected(const NodeProcess& node, const identity::PeerBinding& binding) {
  constexpr auto WRONG = "a node has another identity than it says";
  const auto bytes = bytes_from_hex(node.descriptor());
  if (!bytes) return fail(WRONG);
  const auto descriptor =
      KORVANE_TRY(or_text(identity::Descriptor::decode(*bytes, binding), WRONG));
  const auto pin =
      KORVANE_TRY(or_text(identity::PeerPin::from_trusted_descriptor(descriptor, binding), WRONG));
  const auto peer = ExpectedPeer::from_pinned_descriptor(binding, descriptor, pin);
  if (!peer) return fail(WRONG);
  return *peer;
}

}  // namespace

struct Miner::Network {
  Network(Miner& miner, service_files::Configuration with)
      : configuration(std::move(with)),
        status(sync::NetworkSettings::of(configuration)),
        events(miner.directory_,
               {std::string(64, '0'), std::string(64, '0'), miner.genesis_.rules().network_id,
                miner.genesis_.genesis_id(), miner.identity_->fingerprint()},
               clock),
        blocks(must(sync::BlockTraffic::create({.driver = *miner.driver_,
                                                .hub = *miner.headers_,
                                                .status = status,
                                                .events = events,
                                                .genesis = miner.genesis_,
                                                .configuration = configuration,
                                                .stop = stop}))),
        setup{miner.genesis_, miner.identity_, configuration, miner.budget_,
              sync::SessionContext::of(blocks->lanes(), configuration, stop)} {}
  ~Network() { stop.cancel(); }

  const service_files::Configuration configuration;
  const SystemClock clock;
  const Cancellation stop;
  sync::NetworkStatus status;
  service_files::Recorder events;
  const std::unique_ptr<sync::BlockTraffic> blocks;
  const sync::NetworkSetup setup;
  std::optional<Thread> talk, admit, choose;
};

Miner::Miner(const NodeProcess& folder, std::shared_ptr<const NativeIdentity> identity,
             ledger::Genesis genesis)
    : directory_(folder.directory()),
      identity_(std::move(identity)),
      genesis_(std::move(genesis)),
      pool_("miner", system::available_processors()),
      budget_(BUDGET),
      bodies_(budget_) {}
Miner::~Miner() = default;

Result<std::unique_ptr<Miner>> Miner::open(const NodeProcess& folder, Proofs proofs) {
  auto genesis = KORVANE_TRY(service_files::load_genesis(folder.directory(), folder.genesis_id()));
  auto identity = std::make_shared<const NativeIdentity>(
      KORVANE_TRY(or_text(NativeIdentity::load(folder.directory(), genesis.peer_binding()),
                          "the miner has no identity")));
  std::unique_ptr<Miner> miner(new Miner(folder, std::move(identity), std::move(genesis)));
  const proofs::ProofGenesis proved = miner->genesis_.proof_genesis();
  if (proofs == Proofs::real) {
    miner->prover_ = std::make_unique<proofs::NativeProver>(
        KORVANE_TRY(proofs::NativeProver::for_genesis(proved, miner->pool_)));
    miner->verifier_ = std::make_shared<const proofs::NativeVerifier>(
        KORVANE_TRY(proofs::NativeVerifier::for_genesis(proved, miner->pool_)));
  } else {
    miner->prover_ = std::make_unique<proofs::MarkedProver>(proved);
    miner->verifier_ = std::make_shared<const proofs::MarkedVerifier>(proved, miner->pool_);
  }
  miner->maker_.emplace(*miner->prover_, *miner->verifier_, miner->pool_);
  auto store = KORVANE_TRY(
      chain_store::generations::resume_selected(folder.directory(), miner->genesis_, miner->pool_));
  auto driver = KORVANE_TRY(Driver::create(std::move(store), miner->verifier_, miner->bodies_));
  auto branches = KORVANE_TRY(chain_store::branches::BranchStore::open_or_create(
      folder.directory() + "/branches.kvdb", ledger::header_rules(miner->genesis_), {}));
  KORVANE_TRY(driver.enable_reorganization_with_budget(std::move(branches),
                                                       {miner->budget_, Budget(BUDGET), 0}));
  KORVANE_TRY(miner->remember_notes(driver.store()));
  miner->headers_ = KORVANE_TRY(sync::Hub::create(driver, miner->identity_->fingerprint()));
  driver.observe_headers(miner->headers_);
  miner->driver_ = std::make_unique<Guarded<Driver>>(std::move(driver));
  return miner;
}

Result<> Miner::join(const system::SocketAddress& address,
                     std::span<const NodeProcess* const> neighbours,
                     std::span<const Partner> partners) {
  service_files::Configuration configuration;
  configuration.role = service_files::Role::miner;
  configuration.listener = address;
  for (const NodeProcess* node : neighbours) {
    ExpectedPeer peer = KORVANE_TRY(expected(*node, genesis_.peer_binding()));
    configuration.destinations.push_back({.endpoint = {}, .expected = std::move(peer)});
  }
  for (const Partner& partner : partners) {
    ExpectedPeer peer = KORVANE_TRY(expected(*partner.node, genesis_.peer_binding()));
    configuration.fixed_relays.insert(peer.fingerprint());
    configuration.destinations.push_back(
        {.endpoint = partner.address, .dial = true, .expected = std::move(peer)});
  }
  network_ = std::make_unique<Network>(*this, std::move(configuration));
  network_->talk = KORVANE_TRY(start_thread("miner-network", 0, [network = network_.get()] {
    std::ignore = sync::run_network_owner(network->setup);
  }));
  network_->admit = KORVANE_TRY(start_thread("miner-bodies", 0, [network = network_.get()] {
    std::ignore = network->blocks->admit_bodies();
  }));
  network_->choose = KORVANE_TRY(
      start_thread("miner-chain", 0, [this, stop = network_->stop] { choose_branch(stop); }));
  return {};
}

void Miner::stop_listening() { network_.reset(); }

void Miner::choose_branch(const Cancellation& stop) {
  while (!stop.cancelled()) {
    Driver::Discarded discarded;  // goes after the lock
    if (const auto driver = driver_->lock(POISONED)) {
      std::ignore = (*driver)->reorganization_tick([](std::uint64_t) { return Result<>(); });
      discarded = (*driver)->take_discarded();
      const auto head = (*driver)->head();
      if (head && headers_->tip() != head->tip) headers_->after_commit(**driver);
    }
    std::ignore = headers_->tick();
    discarded.clear();
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
}

// The maker forgets them with the process.
Result<> Miner::remember_notes(const chain_store::Store& store) {
  constexpr std::uint64_t BLOCKS = 30;
  const std::uint64_t height = store.engine().height();
  for (std::uint64_t i = height - std::min(height, BLOCKS); i < height; ++i) {
    const auto block = KORVANE_TRY(store.block(i + 1));
    maker_->learn(block.body);
  }
  return {};
}

Result<> Miner::follow_chain() {
  const auto driver = KORVANE_TRY(driver_->lock(POISONED));
  const chain_store::Store& store = driver->store();
  if (engine_ && engine_->tip_id() == store.engine().tip_id()) return {};
  engine_.reset();
  if (store.engine().height() == 0) {
    engine_ = KORVANE_TRY(ledger::Engine::create(genesis_, pool_));
    return {};
  }
  const chain_store::CompactRow tip = KORVANE_TRY(store.compact(store.engine().height()));
  const Bytes snapshot = KORVANE_TRY(store.engine().state().encode(
      {genesis_.genesis_id(), genesis_.rules_digest(), tip.header.parent_id}, pool_));
  auto state = KORVANE_TRY(
      ledger::SnapshotState::from_committed_components(genesis_, tip.header, snapshot, pool_));
  engine_ = KORVANE_TRY(
      ledger::Engine::from_authenticated_local_state(genesis_, std::move(state), pool_));
  return {};
}

Result<ledger::CommittedBlock> Miner::mine(ledger::BlockMaker::Content content) {
  KORVANE_TRY(follow_chain());
  content.transfers = std::min(content.transfers, maker_->spendable(*engine_).size());
  ledger::MadeBlock block = KORVANE_TRY(maker_->make(*engine_, content));
  const auto body = std::make_shared<const ledger::Body>(std::move(block.body));
  made_ = {block.header.id().value(), body->bytes().size(), SystemClock().unix_ms()};
  KORVANE_TRY(headers_->produced(block.header, body));
  auto committed = [&]() -> Result<ledger::CommittedBlock> {
    const auto driver = KORVANE_TRY(driver_->lock(POISONED));
    return driver->accept_observed_with_receipts(block.header, *body);
  }();
  if (committed) KORVANE_TRY(engine_->apply(block.header, *body, *verifier_));
  return committed;
}

void Miner::lengthen_proofs(std::size_t bytes) {
  if (auto* const stand_ins = dynamic_cast<proofs::MarkedProver*>(prover_.get())) {
    stand_ins->lengthen(bytes);
  }
}

chain_driver::BlockPosition Miner::tip() {
  const auto driver = driver_->lock_always();
  return {driver->store().engine().height(), driver->store().engine().tip_id()};
}

}  // namespace korvane::harness
