#pragma once

#include <cstdint>
#include <span>
#include <utility>

#include "foundation/system/files/file_error.hpp"
#include "foundation/values/bytes/bytes.hpp"

namespace korvane::system {

// Owns an open file, directory or socket of the operating system.
class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int number) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Descriptor() { close(); }

  explicit operator bool() const { return number_ >= 0; }
  int number() const { return number_; }
  void close();
  // The caller closes it.
  [[nodiscard]] int release() { return std::exchange(number_, -1); }

 private:
  int number_ = -1;
};

// All of them go on after an interruption by a signal.
FileResult<> write_all(int descriptor, ByteView bytes);
// As many bytes as there are, up to the end of `out`.
FileResult<std::size_t> read_at(int descriptor, std::uint64_t offset, std::span<std::uint8_t> out);
// Until the data and the file's length have reached the disk, or a directory's entries.
FileResult<> flush(int descriptor);

}  // namespace korvane::system
