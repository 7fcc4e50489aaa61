#pragma once

#include <map>
#include <string>

#include "desktop/platform/keychain.hpp"

namespace korvane::platform {

// A keychain that several processes of a test share, one after the other. Every value is a line at
// the end of the file, and nothing is flushed: a power cut brings older values back, as it does
// with a real keyring.
class FileKeychain : public Keychain {
 public:
  explicit FileKeychain(std::string path) : path_(std::move(path)) {}

  KeychainResult<std::optional<SecretBytes>> load(const ItemName& item) override;
  KeychainResult<> store(const ItemName& item, ByteView value) override;

  // Makes every call fail with `unavailable`, until this is called with false.
  void lock(bool locked = true) { locked_ = locked; }

 private:
  KeychainResult<> read_on();

  std::string path_;
  bool locked_ = false;
  std::uint64_t read_ = 0;  // bytes of the file whose content is in `values_`
  std::map<std::string, std::string> values_;
};

}  // namespace korvane::platform
