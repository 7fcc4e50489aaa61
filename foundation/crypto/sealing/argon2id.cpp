#include "foundation/crypto/sealing/argon2id.hpp"

#include "foundation/crypto/keys/key_memory.hpp"
#include "foundation/crypto/openssl.hpp"

namespace korvane::crypto {

std::optional<SecretArray<32>> argon2id(ByteView password, ByteView salt, Argon2Cost cost) {
  static EVP_KDF* const algorithm = EVP_KDF_fetch(nullptr, "ARGON2ID", nullptr);
  const KeyMemory memory;  // for OpenSSL's copy of the password and Argon2's last block
  const std::unique_ptr<EVP_KDF_CTX, OpensslFree<EVP_KDF_CTX_free>> context(
      EVP_KDF_CTX_new(algorithm));
  std::uint32_t lanes = 1;
  const OSSL_PARAM parameters[] = {
      octets(OSSL_KDF_PARAM_PASSWORD, password),
      octets(OSSL_KDF_PARAM_SALT, salt),
      OSSL_PARAM_construct_uint32(OSSL_KDF_PARAM_ARGON2_MEMCOST, &cost.kibibytes),
      OSSL_PARAM_construct_uint32(OSSL_KDF_PARAM_ITER, &cost.passes),
      OSSL_PARAM_construct_uint32(OSSL_KDF_PARAM_ARGON2_LANES, &lanes),
      OSSL_PARAM_construct_end()};
  const RefusalExpected refusal;
  SecretArray<32> key;
  openssl_must(context != nullptr);
  if (EVP_KDF_derive(context.get(), key.data(), key.size(), parameters) != 1) return std::nullopt;
  return key;
}

}  // namespace korvane::crypto
