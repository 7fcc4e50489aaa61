#include "desktop/platform/testing/fake_keychain.hpp"

namespace korvane::platform {

KeychainResult<std::optional<SecretBytes>> FakeKeychain::load(const ItemName& item) {
  const std::lock_guard held(mutex_);
  if (!works()) return std::unexpected(KeychainError::unavailable);
  const auto found = items_.find(item);
  if (found == items_.end()) return std::nullopt;
  return found->second.clone();
}

KeychainResult<> FakeKeychain::store(const ItemName& item, ByteView value) {
  const std::lock_guard held(mutex_);
  if (!works()) return std::unexpected(KeychainError::unavailable);
  items_[item] = SecretBytes(value);
  return {};
}

void FakeKeychain::lock(bool locked) {
  const std::lock_guard held(mutex_);
  locked_ = locked;
  left_.reset();
}

void FakeKeychain::fail_after(std::size_t calls) {
  const std::lock_guard held(mutex_);
  left_ = calls;
}

bool FakeKeychain::works() {
  if (locked_ || left_ == 0U) return false;
  if (left_) --*left_;
  return true;
}

}  // namespace korvane::platform
