#pragma once

#include <chrono>
#include <memory>
#include <mutex>

#include "desktop/platform/keychain.hpp"

namespace korvane::platform_linux {

// The user's default keyring, by the Secret Service of his desktop. It is never unlocked from here,
// and none is made, since the desktop asks its user for a password then.
class SystemKeychain final : public platform::Keychain {
 public:
  // `patience` is for one answer: the keyring answers from memory, but it may have to be started.
  explicit SystemKeychain(std::chrono::milliseconds patience = std::chrono::seconds(10));
  ~SystemKeychain() override;

  platform::KeychainResult<std::optional<SecretBytes>> load(
      const platform::ItemName& item) override;
  platform::KeychainResult<> store(const platform::ItemName& item, ByteView value) override;

  // The application ends. What the keyring has not answered within a second is given up, and from
  // then on it is unavailable.
  void end();

 private:
  class Session;
  class End;
  template <class Operation>
  auto in_session(Operation operation);

  const std::chrono::milliseconds patience_;
  const std::unique_ptr<End> end_;
  std::mutex mutex_;
  std::unique_ptr<Session> session_;  // opened at the first call
  // Until then a keyring that was silent is not asked again: who makes many calls waits once.
  std::chrono::steady_clock::time_point silent_until_;
};

}  // namespace korvane::platform_linux
