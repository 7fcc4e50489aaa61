#include "foundation/crypto/keys/ml_kem.hpp"

#include "foundation/crypto/keys/key_from_seed.hpp"

namespace korvane::crypto {
namespace {

KeyPointer decode(const MlKemPublicKey& key) {
  const RefusalExpected expected;
  return {EVP_PKEY_new_raw_public_key_ex(nullptr, "ML-KEM-768", nullptr, key.data(), key.size()),
          EVP_PKEY_free};
}

}  // namespace

MlKemKey::MlKemKey(std::span<const std::uint8_t, 64> seed)
    : key_(key_from_seed("ML-KEM-768", seed)) {
  raw_public_key(key_.get(), public_key_.bytes);
}

SecretArray<32> MlKemKey::decapsulate(const MlKemCiphertext& ciphertext) const {
  const KeyContext context(EVP_PKEY_CTX_new_from_pkey(nullptr, key_.get(), nullptr));
  SecretArray<32> secret;
  std::size_t size = secret.size();
  openssl_must(context && EVP_PKEY_decapsulate_init(context.get(), nullptr) == 1 &&
               EVP_PKEY_decapsulate(context.get(), secret.data(), &size, ciphertext.data(),
                                    ciphertext.size()) == 1 &&
               size == secret.size());
  return secret;
}

// Checks the coefficients without OpenSSL, which would also expand the key for encapsulation and
// take a hundred times longer.
bool ml_kem_key_is_sound(const MlKemPublicKey& key) {
  constexpr unsigned MODULUS = 3329;
  constexpr std::size_t COEFFICIENT_BYTES = 1152;  // two coefficients in three bytes
  for (std::size_t i = 0; i < COEFFICIENT_BYTES; i += 3) {
    const unsigned pair = key.bytes[i] | key.bytes[i + 1] * 0x100u | key.bytes[i + 2] * 0x10000u;
    if ((pair & 0xfff) >= MODULUS || pair >> 12 >= MODULUS) return false;
  }
  return true;
}

std::optional<Encapsulated> ml_kem_encapsulate(const MlKemPublicKey& key,
                                               std::span<const std::uint8_t, 32> randomness) {
  const KeyPointer decoded = decode(key);
  if (!decoded) return std::nullopt;
  const KeyContext context(EVP_PKEY_CTX_new_from_pkey(nullptr, decoded.get(), nullptr));
  const OSSL_PARAM parameters[] = {octets(OSSL_KEM_PARAM_IKME, randomness),
                                   OSSL_PARAM_construct_end()};
  Encapsulated result;
  std::size_t ciphertext_size = result.ciphertext.size();
  std::size_t secret_size = result.secret.size();
  openssl_must(context && EVP_PKEY_encapsulate_init(context.get(), parameters) == 1 &&
               EVP_PKEY_encapsulate(context.get(), result.ciphertext.data(), &ciphertext_size,
                                    result.secret.data(), &secret_size) == 1 &&
               ciphertext_size == result.ciphertext.size() && secret_size == result.secret.size());
  return result;
}

}  // namespace korvane::crypto
