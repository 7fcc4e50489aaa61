#pragma once

#include <string_view>

#include "desktop/approval_device/protocol/release_material.hpp"
#include "foundation/crypto/sealing/sealing.hpp"

// With which a client shows that it has a safe's folder and knows its password, without telling the
// device either. The device keeps what checks a proof and cannot make one.
namespace korvane::approval_device {

using crypto::SafeError;
using crypto::SafeResult;

// Which credential of which slot is meant. Bound into every key and proof.
struct RecordContext {
  SlotIdentity slot;
  std::uint64_t generation = 0;
  Id record_id;
  Id salt;                    // of the password
  std::uint16_t profile = 1;  // 1 for an opening, 2 for a recovery, both
  Operation operation = Operation::normal;

  static RecordContext of(const OpeningRecord& record);
  // The other credential of the same slot.
  static RecordContext of_recovery(const OpeningRecord& record, const Id& record_id,
                                   const Id& salt);

  Bytes encode() const;
};

// All that one attempt is about. Client and device compute it apart; a proof or a signature for it
// is worth nothing anywhere else.
Bytes attempt_context(const RecordContext& record, const Attempt& attempt, const Id& binding);

// The key pair that follows from the folder's secret.
class FolderIdentity {
 public:
  FolderIdentity(std::span<const std::uint8_t, 32> secret, std::span<const std::uint8_t, 16> salt);

  const crypto::MlDsaPublicKey& public_key() const { return key_.public_key(); }
  SafeResult<crypto::MlDsaSignature> sign_possession(ByteView transcript) const;

 private:
  crypto::MlDsaKey key_;
};

SafeResult<> verify_possession(const crypto::MlDsaPublicKey& key, ByteView transcript,
                               const crypto::MlDsaSignature& signature);

// A safe's key, sealed so that only its password and the device's release secret open it.
struct WrappedKey {
  crypto::SealNonce nonce;
  FixedBytes<48> sealed;

  bool operator==(const WrappedKey&) const = default;
};

// What follows from a safe's password.
class ClientCredential {
 public:
  // Takes a noticeable time, like every use of a password.
  static SafeResult<ClientCredential> create(std::string_view password,
                                             std::span<const std::uint8_t, 32> folder_secret,
                                             const RecordContext& record);

  ReleaserVerifier enrollment_verifier() const;

  SafeResult<WrappedKey> wrap(const RecordContext& record,
                              std::span<const std::uint8_t, 32> release_secret,
                              std::span<const std::uint8_t, 32> key) const;
  SafeResult<SecretArray<32>> unwrap(const RecordContext& record,
                                     std::span<const std::uint8_t, 32> release_secret,
                                     const WrappedKey& wrapped) const;

  // For the device, over an attempt's context; and what only the right device answers.
  Id proof(ByteView context) const;
  Id expected_answer(ByteView context) const;

 private:
  ClientCredential() = default;

  SecretArray<32> stretched_;
  SecretArray<32> client_key_;
  SecretArray<32> server_key_;
};

// The device's answer to a proof; `authentication` if the password was wrong. Only for an attempt
// that is charged already: else a wrong guess would cost nothing.
SafeResult<Id> evaluate_charged_proof(const ReleaserVerifier& verifier, ByteView context,
                                      const Id& proof);

}  // namespace korvane::approval_device
