#pragma once

#include "desktop/platform/keychain.hpp"
#include "desktop/wallet/records/sealed_records.hpp"
#include "desktop/wallet_engine/batches/reservation.hpp"

// The index of all payments in several parts. The engine reads and writes it
// (wallet_engine/batches); here it is bytes with a revision.
namespace korvane::wallet {

inline constexpr RecordKind BATCH_INDEX{"payment-batches",
                                        "pelmira desktop wallet DUV batch index v1",
                                        wallet_engine::MOST_BATCH_BYTES};

// An older copy of the wallet's folder takes parts that were sent since for unsent. So the
// keychain, which no copy of the folder brings back, remembers the last index.
//
// Where payments have marks the chain tells what was paid, and an older copy can go on. All others
// have to be set aside: nothing of them may ever be sent.
class BatchGuard {
 public:
  // The keychain and the records outlive this.
  BatchGuard(const SealedRecords& records, platform::Keychain& keychain);

  enum class Age : std::uint8_t {
    current,
    older_copy,
    unknown,  // the keychain is locked, or there is none
  };
  // Of an index as it was read, with the revision that the engine finds in it.
  Age age(std::uint64_t revision, ByteView index) const;
  // Whether this computer has written an index of the wallet before, as far as the keychain and
  // its own note in the folder can tell: one that it doesn't know comes from another computer.
  bool is_known_here() const;
  // Of the newest index. What takes the place of an older copy comes after it: else the next older
  // copy would pass for newer.
  std::uint64_t newest_revision() const;

  // After an index was written, and before anything of it is sent. Without a keychain it fails, and
  // nothing but this protection is lost.
  platform::KeychainResult<> remember(std::uint64_t revision, ByteView index) const;
  // Says that this computer has written the index, until the keychain can: on many it is locked
  // until somebody needs it. Copies of the note say nothing, nor does it on another computer.
  Result<> leave_note() const;

 private:
  Result<Bytes> note_in(int file) const;
  bool has_note() const;

  const SealedRecords& records_;
  platform::Keychain& keychain_;
  std::string account_;
};

}  // namespace korvane::wallet
