#include "foundation/crypto/keys/ml_dsa.hpp"

#include "foundation/crypto/keys/key_from_seed.hpp"

namespace korvane::crypto {
namespace {

EVP_SIGNATURE* algorithm() {
  static EVP_SIGNATURE* const fetched = EVP_SIGNATURE_fetch(nullptr, "ML-DSA-65", nullptr);
  openssl_must(fetched != nullptr);
  return fetched;
}

}  // namespace

MlDsaKey::MlDsaKey(std::span<const std::uint8_t, 32> seed)
    : key_(key_from_seed("ML-DSA-65", seed)) {
  raw_public_key(key_.get(), public_key_.bytes);
}

MlDsaSignature MlDsaKey::sign(std::string_view context, ByteView message,
                              std::span<const std::uint8_t, 32> randomness) const {
  const KeyContext signing(EVP_PKEY_CTX_new_from_pkey(nullptr, key_.get(), nullptr));
  const OSSL_PARAM parameters[] = {octets(OSSL_SIGNATURE_PARAM_CONTEXT_STRING, bytes_of(context)),
                                   octets(OSSL_SIGNATURE_PARAM_TEST_ENTROPY, randomness),
                                   OSSL_PARAM_construct_end()};
  MlDsaSignature signature;
  std::size_t size = signature.size();
  openssl_must(
      signing && EVP_PKEY_sign_message_init(signing.get(), algorithm(), parameters) == 1 &&
      EVP_PKEY_sign(signing.get(), signature.data(), &size, message.data(), message.size()) == 1 &&
      size == signature.size());
  return signature;
}

bool ml_dsa_verify(const MlDsaPublicKey& key, std::string_view context, ByteView message,
                   const MlDsaSignature& signature) {
  const RefusalExpected expected;
  const KeyPointer decoded(
      EVP_PKEY_new_raw_public_key_ex(nullptr, "ML-DSA-65", nullptr, key.data(), key.size()),
      EVP_PKEY_free);
  if (!decoded) return false;
  const KeyContext verifying(EVP_PKEY_CTX_new_from_pkey(nullptr, decoded.get(), nullptr));
  const OSSL_PARAM parameters[] = {octets(OSSL_SIGNATURE_PARAM_CONTEXT_STRING, bytes_of(context)),
                                   OSSL_PARAM_construct_end()};
  openssl_must(verifying &&
               EVP_PKEY_verify_message_init(verifying.get(), algorithm(), parameters) == 1);
  return EVP_PKEY_verify(verifying.get(), signature.data(), signature.size(), message.data(),
                         message.size()) == 1;
}

}  // namespace korvane::crypto
