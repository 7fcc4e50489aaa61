#include <benchmark/benchmark.h>

#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/crypto/hashing/hkdf.hpp"
#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/crypto/hashing/sha256_ending.hpp"

namespace korvane::crypto {
namespace {

const HashContext CONTEXT("a context for measuring");

void count(benchmark::State& state) {
  state.SetBytesProcessed(state.iterations() * state.range(0));
}

void context_hash(benchmark::State& state) {
  const Bytes bytes(static_cast<std::size_t>(state.range(0)));
  for (auto _ : state) benchmark::DoNotOptimize(CONTEXT.hash(bytes));
  count(state);
}

void context_hash_of_parts(benchmark::State& state) {
  const Bytes bytes(static_cast<std::size_t>(state.range(0)));
  const ByteView half = ByteView(bytes).first(bytes.size() / 2);
  for (auto _ : state) benchmark::DoNotOptimize(CONTEXT.hash({half, half}));
  count(state);
}

void running_hasher(benchmark::State& state) {
  const Bytes bytes(static_cast<std::size_t>(state.range(0)));
  for (auto _ : state) benchmark::DoNotOptimize(CONTEXT.start().update(bytes).finish());
  count(state);
}

void all_pieces(benchmark::State& state) {
  const Bytes bytes(static_cast<std::size_t>(state.range(0)));
  std::vector<Id> values(bytes.size() / HashContext::PIECE);
  for (auto _ : state) CONTEXT.pieces(bytes, 0, values);
  count(state);
}

void piece_by_piece(benchmark::State& state) {
  const Bytes bytes(static_cast<std::size_t>(state.range(0)));
  for (auto _ : state) {
    for (std::size_t at = 0; at < bytes.size(); at += HashContext::PIECE) {
      benchmark::DoNotOptimize(
          CONTEXT.subtree(ByteView(bytes).subspan(at, HashContext::PIECE), at));
    }
  }
  count(state);
}

void sha_256(benchmark::State& state) {
  const Bytes bytes(static_cast<std::size_t>(state.range(0)));
  for (auto _ : state) benchmark::DoNotOptimize(sha256(bytes));
  count(state);
}

void sha_256_of_endings(benchmark::State& state) {
  Sha256Ending input(Bytes(static_cast<std::size_t>(state.range(0))));
  for (auto _ : state) {
    ++input.ending()[0];
    benchmark::DoNotOptimize(input.hash());
  }
}

void hkdf_both_steps(benchmark::State& state) {
  const Id key;
  for (auto _ : state) benchmark::DoNotOptimize(hkdf(key, key, key));
}

BENCHMARK(context_hash)->Arg(64)->Arg(1024)->Arg(16 << 20);
BENCHMARK(context_hash_of_parts)->Arg(64)->Arg(1024);
BENCHMARK(running_hasher)->Arg(64)->Arg(1024)->Arg(16 << 20);
BENCHMARK(all_pieces)->Arg(16 << 20);
BENCHMARK(piece_by_piece)->Arg(16 << 20);
BENCHMARK(sha_256)->Arg(64)->Arg(65536);
BENCHMARK(sha_256_of_endings)->Arg(2162);
BENCHMARK(hkdf_both_steps);

}  // namespace
}  // namespace korvane::crypto
