#include <benchmark/benchmark.h>

#include "chain/ledger/snapshots/genesis_header_rules.hpp"
#include "chain/proofs/testing/marked_proofs.hpp"
#include "foundation/concurrency/testing/settable_clock.hpp"
#include "foundation/system/machine/machine.hpp"
#include "foundation/system/testing/temporary_directory.hpp"
#include "node/chain_driver/reorganization/settings.hpp"
#include "node/chain_store/testing/bare_chain.hpp"
#include "node/runtime/service/main_loop.hpp"
#include "node/runtime/service/status_file.hpp"

namespace korvane::runtime {
namespace {

using chain_driver::Driver;
using namespace std::chrono_literals;

// How much of its time an idle node spends under the owner lock or waiting for it, on a short chain
// and on a long one.
void idle(benchmark::State& state) {
  WorkerPool pool("node", system::available_processors());
  const system::TemporaryDirectory folder;
  ledger::GrowingChain chain(chain_store::easy_randomx_genesis());
  chain.add_bare_blocks(static_cast<std::uint64_t>(state.range(0)) - 1);
  chain.add_block(0, 0, pool);

  const Budget budget(std::uint64_t{1} << 30);
  const peers::body_ownership::Registry bodies(budget);
  const auto clock = std::make_shared<SettableClock>();
  const auto verifier =
      std::make_shared<const proofs::MarkedVerifier>(chain.genesis().proof_genesis(), pool);
  Driver driver = Driver::create(chain_store::store_bare_chain(folder.path(), chain, pool).value(),
                                 verifier, bodies, clock)
                      .value();
  auto branches = chain_store::branches::BranchStore::create(
                      folder.path("branches.kvdb"), ledger::header_rules(chain.genesis()), {})
                      .value();
  driver.enable_reorganization_with_budget(std::move(branches), {budget, budget}).value();
  auto headers = sync::Hub::create(driver, chain.genesis().genesis_id()).value();
  Resident node{folder.path(),
                {},
                {},
                std::chrono::steady_clock::now(),
                {},
                budget,
                budget,
                budget,
                bodies,
                std::make_shared<service_files::Recorder>(
                    folder.path(),
                    service_files::EventBinding{std::string(64, 'a'), std::string(64, 'b'),
                                                chain.genesis().rules().network_id,
                                                chain.genesis().genesis_id(), Id{}},
                    *clock),
                Guarded<Driver>(std::move(driver)),
                std::move(headers),
                sync::ConnectionRegistry({}),
                ProofUpkeep::create({}).value()};

  std::chrono::duration<double> worked{};
  std::uint64_t passes = 0;
  for (auto _ : state) {
    const auto start = std::chrono::steady_clock::now();
    maintain_chain(node).value();
    if (passes % 20 == 0) export_status(node, Phase::networking, passes).value();
    worked += std::chrono::steady_clock::now() - start;
    clock->advance(100ms);
    ++passes;
  }
  state.counters["percent_of_time"] = 100 * worked / (100ms * passes);
}
BENCHMARK(idle)->ArgName("blocks")->Arg(100)->Arg(100'000)->Iterations(2000);

}  // namespace
}  // namespace korvane::runtime
