#pragma once

#include <array>

#include "foundation/crypto/keys/ml_dsa.hpp"
#include "foundation/crypto/sealing/safe_error.hpp"
#include "foundation/values/bytes/secret.hpp"

namespace korvane::approval_device {

using crypto::SafeError;
using crypto::SafeResult;

// Who may enrol, refill and revoke. Follows from 32 bytes that the user keeps as 24 words.
class OwnerIdentity {
 public:
  explicit OwnerIdentity(std::span<const std::uint8_t, 32> entropy);

  const crypto::MlDsaPublicKey& control_key() const { return control_key_; }
  Id identifier() const;
  // Opens what the application keeps of his recovery alerts.
  const SecretArray<32>& inbox_storage_key() const { return inbox_storage_key_; }

  SafeResult<crypto::MlDsaSignature> sign_command(ByteView message) const;

 private:
  SecretArray<32> control_seed_;  // the signing key is made anew for each signature
  SecretArray<32> inbox_storage_key_;
  crypto::MlDsaPublicKey control_key_;
};

// Identifies the owner of a control key.
Id owner_key_id(const crypto::MlDsaPublicKey& control_key);

SafeResult<> verify_command(const crypto::MlDsaPublicKey& control_key, ByteView message,
                            const crypto::MlDsaSignature& signature);

// Three different words of the 24, by their places from 1 on, which a user types again to show that
// he has them.
struct RecoveryPositions {
  std::array<std::uint8_t, 3> places{};

  static SafeResult<RecoveryPositions> from_positions(std::array<std::uint8_t, 3> places);
};

}  // namespace korvane::approval_device
