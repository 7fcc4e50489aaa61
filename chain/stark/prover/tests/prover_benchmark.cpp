#include <benchmark/benchmark.h>

#include "chain/stark/prover/prover.hpp"
#include "chain/stark/testing/relations.hpp"
#include "chain/stark/testing/sample_profile.hpp"
#include "chain/stark/testing/timed_scheme.hpp"
#include "foundation/concurrency/threads/worker_pool.hpp"

namespace korvane::stark {
namespace {

// Relations as large as the real ones, on eight threads.
struct Sizes {
  HashChains::Shape shape;
  Parameters parameters;
};

const Sizes TRANSACTION{.shape = {.height = 256,
                                  .copies = 2,
                                  .preprocessed_width = 247,
                                  .extra_columns = 1392 - 478,
                                  .extra_public_values = 101 - 48,
                                  .extra_constraints = 2898 - 2 * 263},
                        .parameters = {.log_blowup = 7,
                                       .num_queries = 41,
                                       .batch_pow_bits = 20,
                                       .query_pow_bits = 20,
                                       .salt_elements = 9}};
const Sizes SETTLEMENT{.shape = {.height = 1024,
                                 .copies = 1,
                                 .preprocessed_width = 609,
                                 .extra_columns = 581 - 239,
                                 .extra_public_values = 7050 - 24,
                                 .extra_constraints = 19703 - 263},
                       .parameters = {.log_blowup = 8,
                                      .num_queries = 36,
                                      .batch_pow_bits = 20,
                                      .query_pow_bits = 20,
                                      .salt_elements = 9}};

struct Example {
  explicit Example(const Sizes& sizes)
      : relation(sizes.shape), profile{sizes.parameters}, instance(relation.instance(7)) {
    HidingScheme scheme = profile.public_scheme(pool);
    setup = *set_up(scheme, relation);
  }
  Proof proof() {
    HidingScheme scheme = profile.private_scheme(pool, seed++);
    TimedScheme timed(scheme);
    Proof result = *prove(timed, profile.transcript(), relation, instance.trace,
                          instance.public_values, setup, pool);
    for (const auto& [step, milliseconds] : timed.steps()) {
      const auto [known, is_new] = fastest.try_emplace(step, milliseconds);
      if (!is_new) known->second = std::min(known->second, milliseconds);
    }
    return result;
  }

  WorkerPool pool{"proving", 8};
  HashChains relation;
  SampleProfile profile;
  Instance instance;
  ProvingKey setup;
  std::uint8_t seed = 2;
  std::map<std::string, double> fastest;  // milliseconds of each step
};

void BM_Prove(benchmark::State& state, const Sizes& sizes) {
  Example example(sizes);
  for (auto _ : state) benchmark::DoNotOptimize(example.proof());
  for (const auto& [step, milliseconds] : example.fastest) state.counters[step] = milliseconds;
}
BENCHMARK_CAPTURE(BM_Prove, transaction, TRANSACTION)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();
BENCHMARK_CAPTURE(BM_Prove, settlement, SETTLEMENT)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

void BM_Verify(benchmark::State& state, const Sizes& sizes) {
  Example example(sizes);
  const Proof proof = example.proof();
  const HidingScheme scheme = example.profile.public_scheme(example.pool);
  for (auto _ : state) {
    const auto result = verify(scheme, example.profile.transcript(), example.relation, proof,
                               example.instance.public_values, example.setup.verifying);
    if (!result) state.SkipWithError(result.error().text.c_str());
  }
}
BENCHMARK_CAPTURE(BM_Verify, transaction, TRANSACTION)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_Verify, settlement, SETTLEMENT)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace korvane::stark
