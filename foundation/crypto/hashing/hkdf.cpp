#include "foundation/crypto/hashing/hkdf.hpp"

#include "foundation/crypto/hashing/hmac.hpp"

namespace korvane::crypto {

SecretArray<32> hkdf_extract(ByteView salt, std::initializer_list<ByteView> input) {
  SecretArray<32> key;
  hmac_sha256_into(key.view(), salt, input);
  return key;
}

SecretArray<32> hkdf_expand(std::span<const std::uint8_t, 32> key, ByteView info) {
  // A longer result would need further blocks, numbered 2 and up. No caller needs one.
  constexpr std::uint8_t FIRST_BLOCK[] = {1};
  SecretArray<32> expanded;
  hmac_sha256_into(expanded.view(), key, {info, FIRST_BLOCK});
  return expanded;
}

SecretArray<32> hkdf(ByteView salt, ByteView input, ByteView info) {
  return hkdf_expand(hkdf_extract(salt, {input}).view(), info);
}

}  // namespace korvane::crypto
