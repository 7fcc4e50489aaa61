#include "foundation/crypto/hashing/running_hash.hpp"

#include <utility>

#include "foundation/crypto/openssl.hpp"

namespace korvane::crypto {
namespace {

// Looking an algorithm up by name takes longer than hashing a short input, so it is done once.
const EVP_MD* algorithm(HashKind kind) {
  static const std::array<const EVP_MD*, 2> algorithms = [] {
    std::array<const EVP_MD*, 2> found{};
    const char* const names[] = {"SHA2-256", "BLAKE2B-512"};  // in the order of HashKind
    for (std::size_t i = 0; i < found.size(); ++i) {
      found[i] = EVP_MD_fetch(nullptr, names[i], nullptr);
      openssl_must(found[i] != nullptr);
    }
    return found;
  }();
  return algorithms[static_cast<std::size_t>(kind)];
}

}  // namespace

void HashState::Free::operator()(evp_md_ctx_st* context) const { EVP_MD_CTX_free(context); }

HashState::HashState(HashKind kind) : context_(EVP_MD_CTX_new()) {
  openssl_must(context_ && EVP_DigestInit_ex2(context_.get(), algorithm(kind), nullptr) == 1);
}

HashState::HashState(const HashState& other) : context_(EVP_MD_CTX_new()) {
  openssl_must(context_ && EVP_MD_CTX_copy_ex(context_.get(), other.context_.get()) == 1);
}

HashState& HashState::operator=(HashState other) noexcept {
  std::swap(context_, other.context_);
  return *this;
}

void HashState::update(ByteView more) {
  openssl_must(EVP_DigestUpdate(context_.get(), more.data(), more.size()) == 1);
}

void HashState::finish(std::span<std::uint8_t> out) {
  KORVANE_REQUIRE(static_cast<std::size_t>(EVP_MD_CTX_get_size(context_.get())) == out.size(),
                  "wrong length of a hash");
  openssl_must(EVP_DigestFinal_ex(context_.get(), out.data(), nullptr) == 1);
}

void hash_parts(HashKind kind, std::initializer_list<ByteView> parts, std::span<std::uint8_t> out) {
  HashState state(kind);
  for (const ByteView part : parts) state.update(part);
  state.finish(out);
}

}  // namespace korvane::crypto
