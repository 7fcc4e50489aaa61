#include "desktop/approval_device/protocol/owner_identity.hpp"

#include "foundation/crypto/hashing/hkdf.hpp"
#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/system/machine/entropy.hpp"

namespace korvane::approval_device {

namespace {

constexpr std::string_view CONTEXT = "korvane/owner-command/v1";

SecretArray<32> derived(std::span<const std::uint8_t, 32> entropy, std::string_view info) {
  return crypto::hkdf(bytes_of("korvane/owner/v1"), entropy, bytes_of(info));
}

}  // namespace

OwnerIdentity::OwnerIdentity(std::span<const std::uint8_t, 32> entropy)
    : control_seed_(derived(entropy, "korvane/owner-control/ML-DSA-65/v1")),
      inbox_storage_key_(derived(entropy, "korvane/owner-inbox-storage/v1")),
      control_key_(crypto::MlDsaKey(control_seed_.view()).public_key()) {}

Id OwnerIdentity::identifier() const { return owner_key_id(control_key_); }

SafeResult<crypto::MlDsaSignature> OwnerIdentity::sign_command(ByteView message) const {
  SecretArray<32> randomness;
  if (!system::fill_random(randomness.view())) return std::unexpected(SafeError::random);
  return crypto::MlDsaKey(control_seed_.view()).sign(CONTEXT, message, randomness.view());
}

Id owner_key_id(const crypto::MlDsaPublicKey& control_key) {
  return crypto::sha256({bytes_of("korvane/owner-key-id/ML-DSA-65/v1"), control_key});
}

SafeResult<> verify_command(const crypto::MlDsaPublicKey& control_key, ByteView message,
                            const crypto::MlDsaSignature& signature) {
  if (!crypto::ml_dsa_verify(control_key, CONTEXT, message, signature)) {
    return std::unexpected(SafeError::authentication);
  }
  return {};
}

SafeResult<RecoveryPositions> RecoveryPositions::from_positions(
    std::array<std::uint8_t, 3> places) {
  const auto [a, b, c] = places;
  const bool in_phrase = std::ranges::all_of(places, [](auto p) { return p >= 1 && p <= 24; });
  if (!in_phrase || a == b || a == c || b == c) return std::unexpected(SafeError::invalid_format);
  return RecoveryPositions{places};
}

}  // namespace korvane::approval_device
