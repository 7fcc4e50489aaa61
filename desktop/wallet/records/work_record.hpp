#pragma once

#include "desktop/platform/keychain.hpp"
#include "desktop/wallet/records/verified_head.hpp"

namespace korvane::wallet {

// What a full scan has verified, so that the next one goes on from there. Only the file to which
// the user's keychain points is believed: no copy, no older one, none that was changed.
//
// To callers every failure means: there is none, verify everything.
class WorkRecord {
 public:
  // What the light client says of the work: height, block id, and more.
  static constexpr std::size_t SUMMARY_BYTES = 168;
  static constexpr std::size_t CHECKPOINT_BYTES = 72;

  struct Work {
    ByteView summary() const { return ByteView(bytes).first(SUMMARY_BYTES); }
    ByteView prefix() const { return ByteView(bytes).subspan(SUMMARY_BYTES); }

    SecretBytes bytes;
  };

  // The keychain outlives this.
  static Result<WorkRecord> create(const SealedRecords& records, platform::Keychain& keychain);

  // What was verified last, as far as the keychain knows.
  std::optional<VerifiedHead> head() const;
  std::optional<FixedBytes<CHECKPOINT_BYTES>> checkpoint() const;

  // `context` names the rules by which was verified. Work that was verified by others is refused.
  Result<Work> load(const SealedRecords& records, const Id& context) const;
  // Takes the place of what was there, unless somebody else has stored other work since `create`.
  Result<> commit(const SealedRecords& records, const Id& context,
                  const FixedBytes<SUMMARY_BYTES>& summary, ByteView prefix,
                  const std::optional<FixedBytes<CHECKPOINT_BYTES>>& checkpoint);
  // The keychain alone learns of a newer checkpoint, while the work stays as it is. If it doesn't,
  // the next commit tells it.
  void remember(const SealedRecords& records,
                const std::optional<FixedBytes<CHECKPOINT_BYTES>>& checkpoint);

 private:
  WorkRecord(platform::Keychain& keychain, std::string account, std::string record,
             std::optional<SecretBytes> marker);

  platform::Keychain* keychain_;
  std::string account_;  // of the keychain's item
  std::string record_;   // the file's extension
  // 32 bytes key of the file, 32 its SHA-256, 40 height and block id, 72 checkpoint or zeros.
  std::optional<SecretBytes> marker_;
};

}  // namespace korvane::wallet
