#include "desktop/wallet/records/batch_record.hpp"

#include "desktop/platform/keychain_items.hpp"
#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::wallet {
namespace {

Bytes marker_of(std::uint64_t revision, ByteView index) {
  ByteWriter marker;
  marker.u64(revision).bytes(crypto::sha256(index));
  return std::move(marker).take();
}

}  // namespace

// The account is that of the wallet, wherever its folder lies: a copy elsewhere is as dangerous.
BatchGuard::BatchGuard(const SealedRecords& records, platform::Keychain& keychain)
    : records_(records),
      keychain_(keychain),
      account_(to_hex(crypto::sha256(records.key(BATCH_INDEX.label).key.view()))) {}

BatchGuard::Age BatchGuard::age(std::uint64_t revision, ByteView index) const {
  const auto marker = platform::wallet_batch_marker(keychain_, account_);
  if (!marker) return Age::unknown;
  if (!*marker) return Age::current;
  const auto remembered = load_le<std::uint64_t>((*marker)->data());
  // A later one was written while the keychain was locked, or by somebody who was killed before he
  // could tell it.
  if (revision > remembered) return Age::current;
  return equal(**marker, marker_of(revision, index)) ? Age::current : Age::older_copy;
}

bool BatchGuard::is_known_here() const {
  const auto marker = platform::wallet_batch_marker(keychain_, account_);
  return !marker || marker->has_value();
}

std::uint64_t BatchGuard::newest_revision() const {
  const auto marker = platform::wallet_batch_marker(keychain_, account_);
  return marker && *marker ? load_le<std::uint64_t>((*marker)->data()) : 0;
}

platform::KeychainResult<> BatchGuard::remember(std::uint64_t revision, ByteView index) const {
  return platform::store_wallet_batch_marker(keychain_, records_.folder().directory(), account_,
                                             marker_of(revision, index));
}

}  // namespace korvane::wallet
