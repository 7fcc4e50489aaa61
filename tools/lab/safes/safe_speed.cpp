#include <sodium.h>

#include <fstream>

#include "desktop/safes/standard/safe.hpp"
#include "foundation/system/testing/temporary_directory.hpp"
#include "tools/lab/safes/safe.hpp"

namespace korvane::lab {
namespace {

constexpr std::size_t SIZE = std::size_t{1} << 30;
constexpr std::size_t CHUNK = 65536;
constexpr int RUNS = 3;

template <class Step>
double seconds(Step&& step) {
  const auto start = std::chrono::steady_clock::now();
  step();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

double seal_in_memory(ByteView plaintext) {
  Bytes sealed(CHUNK + crypto_aead_xchacha20poly1305_ietf_ABYTES);
  const std::uint8_t key[crypto_aead_xchacha20poly1305_ietf_KEYBYTES] = {1};
  const std::uint8_t nonce[crypto_aead_xchacha20poly1305_ietf_NPUBBYTES] = {2};
  return seconds([&] {
    for (std::size_t at = 0; at < plaintext.size(); at += CHUNK) {
      crypto_aead_xchacha20poly1305_ietf_encrypt(sealed.data(), nullptr, plaintext.data() + at,
                                                 CHUNK, nullptr, 0, nullptr, nonce, key);
    }
  });
}

}  // namespace

Result<> time_import(const Call&) {
  const system::TemporaryDirectory temporary;
  Bytes plaintext(SIZE);
  for (std::size_t i = 0; i < SIZE; i += 4096) plaintext[i] = static_cast<std::uint8_t>(i >> 12);
  std::ofstream(temporary.path("file"), std::ios::binary)
      .write(reinterpret_cast<const char*>(plaintext.data()), SIZE);
  sync();
  if (sodium_init() < 0) give_up("libsodium does not start");

  double import = 1e9, memory = 1e9;
  for (int run = 0; run < RUNS; ++run) {
    memory = std::min(memory, seal_in_memory(plaintext));
    const std::string folder = temporary.path("safe");
    auto safe = safes::Safe::create(folder, "only for this test");
    if (!safe) return fail(std::string(text(safe.error())));
    bool stored = false;
    import = std::min(import, seconds([&] {
                        stored = safe->import(temporary.path("file"), std::nullopt).has_value();
                      }));
    if (!stored) return fail("the file was not stored");
    std::filesystem::remove_all(folder);
  }
  say("import of 1 GiB, on the disk:     {:.2f} s", import);
  say("libsodium seals it in memory:     {:.2f} s", memory);
  say("best of {} runs each, ratio {:.2f}", RUNS, import / memory);
  return {};
}

}  // namespace korvane::lab
