#pragma once

#include "desktop/approval_device/protocol/records.hpp"
#include "desktop/platform/keychain_items.hpp"

namespace korvane::approval_device {

// Why the device's memory cannot be read or changed.
using AuthorityError = platform::KeychainError;
template <class T = void>
using AuthorityResult = std::expected<T, AuthorityError>;

// Which journal of a slot counts, and up to which record.
struct Marker {
  Id instance;  // drawn when the slot was made
  Id head;      // the journal's chain value there

  bool operator==(const Marker&) const = default;
};

// The markers of slots, in the user's keychain: whoever can write to the disk cannot turn one back.
class PlatformMarker {
 public:
  // `locks` keeps two processes from changing a marker at the same time. The keychain outlives
  // this.
  PlatformMarker(platform::Keychain& keychain, system::PrivateDirectory locks)
      : keychain_(keychain), locks_(std::move(locks)) {}

  AuthorityResult<std::optional<Marker>> load(const SlotIdentity& slot) const;
  // `conflict` if the stored marker is not the expected one.
  AuthorityResult<> compare_and_store(const SlotIdentity& slot,
                                      const std::optional<Marker>& expected,
                                      const Marker& next) const;

  // The keychain's account for a slot.
  static std::string account(const SlotIdentity& slot);

 private:
  platform::Keychain& keychain_;
  system::PrivateDirectory locks_;
};

}  // namespace korvane::approval_device
