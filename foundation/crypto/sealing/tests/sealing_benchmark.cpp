#include "foundation/crypto/sealing/sealing.hpp"

#include <benchmark/benchmark.h>
#include <sodium.h>

namespace korvane::crypto {
namespace {

const Id KEY{{1}};
const SealNonce NONCE{{2}};

void count(benchmark::State& state) {
  state.SetBytesProcessed(state.iterations() * state.range(0));
}

void seal_with_ours(benchmark::State& state) {
  const Bytes plaintext(static_cast<std::size_t>(state.range(0)));
  Bytes sealed(plaintext.size() + SEAL_TAG);
  for (auto _ : state) {
    benchmark::DoNotOptimize(seal_into(sealed, KEY.bytes, NONCE, {}, plaintext));
  }
  count(state);
}

void seal_with_libsodium(benchmark::State& state) {
  const Bytes plaintext(static_cast<std::size_t>(state.range(0)));
  Bytes sealed(plaintext.size() + SEAL_TAG);
  for (auto _ : state) {
    crypto_aead_xchacha20poly1305_ietf_encrypt(sealed.data(), nullptr, plaintext.data(),
                                               plaintext.size(), nullptr, 0, nullptr, NONCE.data(),
                                               KEY.data());
  }
  count(state);
}

void stretch_with_ours(benchmark::State& state) {
  for (auto _ : state) {
    benchmark::DoNotOptimize(stretch("password", ByteView(KEY).first<16>()));
  }
}

void stretch_with_libsodium(benchmark::State& state) {
  Id key;
  for (auto _ : state) {
    const int result = crypto_pwhash(key.data(), key.size(), "password", 8, KEY.data(), 3, 64 << 20,
                                     crypto_pwhash_ALG_ARGON2ID13);
    benchmark::DoNotOptimize(result);
  }
}

BENCHMARK(seal_with_ours)->Arg(208)->Arg(65536)->Arg(16 << 20);
BENCHMARK(seal_with_libsodium)->Arg(208)->Arg(65536)->Arg(16 << 20);
BENCHMARK(stretch_with_ours);
BENCHMARK(stretch_with_libsodium);

}  // namespace
}  // namespace korvane::crypto
