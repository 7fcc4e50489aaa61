#include "foundation/values/bytes/secret.hpp"

#include <cstring>

#include "foundation/values/bytes/secret_memory.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane {

void wipe(std::span<std::uint8_t> bytes) {
  if (!bytes.empty()) explicit_bzero(bytes.data(), bytes.size());
}

bool equal_in_constant_time(ByteView a, ByteView b) {
  if (a.size() != b.size()) return false;
  std::uint8_t difference = 0;
  for (std::size_t i = 0; i < a.size(); ++i) {
    difference = static_cast<std::uint8_t>(difference | (a[i] ^ b[i]));
    // Keeps the compiler from stopping at the first difference.
    asm volatile("" : "+r"(difference));
  }
  return difference == 0;
}

SecretBytes::SecretBytes(std::size_t size) { resize(size); }

SecretBytes::SecretBytes(ByteView copied) { append(copied); }

SecretBytes::SecretBytes(SecretBytes&& other) noexcept
    : data_(std::exchange(other.data_, nullptr)),
      size_(std::exchange(other.size_, 0)),
      capacity_(std::exchange(other.capacity_, 0)) {}

SecretBytes& SecretBytes::operator=(SecretBytes&& other) noexcept {
  if (this != &other) {
    free();
    data_ = std::exchange(other.data_, nullptr);
    size_ = std::exchange(other.size_, 0);
    capacity_ = std::exchange(other.capacity_, 0);
  }
  return *this;
}

SecretBytes::~SecretBytes() { free(); }

void SecretBytes::free() {
  if (data_ == nullptr) return;
  return_secret_memory(data_, capacity_);
  data_ = nullptr;
  size_ = capacity_ = 0;
}

void SecretBytes::reserve(std::size_t capacity) {
  if (capacity <= capacity_) return;
  auto* const larger = static_cast<std::uint8_t*>(take_secret_memory(capacity));
  if (size_ != 0) std::memcpy(larger, data_, size_);
  const std::size_t size = size_;
  free();
  data_ = larger;
  size_ = size;
  capacity_ = capacity;
}

void SecretBytes::resize(std::size_t size) {
  if (size < size_) wipe({data_ + size, size_ - size});
  reserve(size);
  size_ = size;
}

void SecretBytes::append(ByteView more) {
  if (more.empty()) return;
  const std::size_t size = size_ + more.size();
  KORVANE_REQUIRE(size >= size_, "secret buffer too large");
  if (size > capacity_) {
    // `more` may lie in this very buffer, so it is copied before the old one is wiped.
    SecretBytes larger;
    larger.reserve(std::max(size, capacity_ * 2));
    if (size_ != 0) std::memcpy(larger.data_, data_, size_);
    std::memcpy(larger.data_ + size_, more.data(), more.size());
    larger.size_ = size;
    *this = std::move(larger);
    return;
  }
  std::memcpy(data_ + size_, more.data(), more.size());
  size_ = size;
}

}  // namespace korvane
