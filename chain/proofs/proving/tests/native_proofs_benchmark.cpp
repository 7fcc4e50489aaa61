#include <benchmark/benchmark.h>

#include "chain/proofs/proving/native_prover.hpp"
#include "chain/proofs/testing/network_cases.hpp"
#include "foundation/concurrency/threads/worker_pool.hpp"

// The relations in force, on eight threads.
namespace korvane::proofs {
namespace {

WorkerPool& pool() {
  static WorkerPool workers("proving", 8);
  return workers;
}
const NativeProver& prover() {
  static const NativeProver made = NativeProver::for_genesis(SAMPLE_GENESIS, pool()).value();
  return made;
}
const NativeVerifier& verifier() {
  static const NativeVerifier made = NativeVerifier::for_genesis(SAMPLE_GENESIS, pool()).value();
  return made;
}

Bytes prove(const SamplePayment& payment) {
  return prover()
      .prove_transaction(payment.witness(), payment.transaction, payment.context)
      .value();
}

void prove_transaction(benchmark::State& state) {
  const SamplePayment payment;
  for (auto _ : state) benchmark::DoNotOptimize(prove(payment));
}
BENCHMARK(prove_transaction)->Unit(benchmark::kMillisecond)->UseRealTime();

void prove_settlement(benchmark::State& state) {
  const SettlementWitness witness = sample_settlement();
  for (auto _ : state) benchmark::DoNotOptimize(prover().prove_settlement(witness).value());
}
BENCHMARK(prove_settlement)->Unit(benchmark::kMillisecond)->UseRealTime();

void verify_transaction(benchmark::State& state) {
  const SamplePayment payment;
  const Bytes proof = prove(payment);
  for (auto _ : state) {
    if (!verifier().do_verify_transaction(payment.with(proof))) state.SkipWithError("refused");
  }
}
BENCHMARK(verify_transaction)->Unit(benchmark::kMillisecond);

void verify_settlement(benchmark::State& state) {
  const SettlementWitness witness = sample_settlement();
  const Bytes proof = prover().prove_settlement(witness).value();
  const network_proofs::SettlementCommitments commitments(witness);
  for (auto _ : state) {
    if (!verifier().do_verify_settlement(commitments.of(witness, proof))) {
      state.SkipWithError("refused");
    }
  }
}
BENCHMARK(verify_settlement)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace korvane::proofs
