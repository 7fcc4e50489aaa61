#pragma once

#include <functional>

#include "desktop/approval_device/protocol/credentials.hpp"
#include "desktop/approval_device/protocol/session.hpp"

// One opening: the client asks, the device sends a challenge, the client proves that it has the
// folder and the password, the device answers with what opens the safe's key.
namespace korvane::approval_device {

// Kinds of the two records that carry no message.
inline constexpr std::uint8_t PROOF_KIND = 5;
inline constexpr std::uint8_t RESULT_KIND = 6;

inline constexpr std::string_view OPEN_INIT = "open-init";
inline constexpr std::string_view OPEN_CHALLENGE = "open-challenge";
inline constexpr std::string_view OPEN_PROOF = "open-proof";
inline constexpr std::string_view VERIFIED_RECOVERY_RESULT = "verified-recovery-result";

Id opening_digest(std::string_view tag, ByteView data);

// Names a safe's folder to the device, in the channel's handshake.
Id folder_key_id(const crypto::MlDsaPublicKey& folder_key);

// What the client signs with the folder's key. `presented` is the proof's value, which only a
// recovery covers.
Bytes possession_transcript(Operation operation, ByteView context, const Id& presented);
// What the device signs after a recovery.
Id recovery_receipt_transcript(ByteView context, ByteView result);

struct OpeningProof {
  static constexpr std::size_t SIZE = 3373;

  Id challenge_digest;
  Id value;  // of the password, or what a recovery presents
  crypto::MlDsaSignature possession;

  Bytes encode() const;
  static SafeResult<OpeningProof> decode(ByteView bytes);
};

// What an approval comes with.
struct OpeningResult {
  static constexpr std::size_t SIZE = 96;

  Id proof_digest;
  SecretArray<32> evaluation;  // the answer to the proof, or a recovery's wrap input
  SecretArray<32> release_secret;

  SecretBytes encode() const;
  static SafeResult<OpeningResult> decode(ByteView bytes);
};

// A safe's key as its folder holds it.
struct ControlledKey {
  OpeningRecord record;
  WrappedKey wrapped;
};

// The client's side of an opening. Make the credential before the session: the device waits a few
// seconds for each answer, and a password takes long. `authentication` if the device refuses.
SafeResult<SecretArray<32>> open_with_approval(Session& session, const FolderIdentity& folder,
                                               const ClientCredential& credential,
                                               const ControlledKey& key);

// The same up to the device's answer, for both kinds of opening. `value` gives the proof's value
// for the attempt's context.
struct ApprovedOpening {
  Domain domain;
  Bytes context;
  OpeningResult result;
  SecretBytes result_bytes;  // with a recovery's receipt behind them
};
SafeResult<ApprovedOpening> ask_for_approval(Session& session, const FolderIdentity& folder,
                                             const OpeningRecord& record,
                                             const RecordContext& credential,
                                             const std::function<Id(ByteView context)>& value);

}  // namespace korvane::approval_device
