#pragma once

#include <functional>
#include <string>
#include <vector>

namespace korvane::system {

// Measures durable storage beside plain writes: as many bytes go behind the end of a plain file and
// are flushed in the same moment, so that a busy machine slows down both.
class BesidePlainWrites {
 public:
  explicit BesidePlainWrites(std::string plain_file) : path_(std::move(plain_file)) {}

  // How many seconds `work` takes, which stores about so many bytes.
  double measure(std::size_t bytes, const std::function<void()>& work);

  // Of all that was measured, in milliseconds.
  double median_ms() const;
  double worst_ms() const;
  double plain_ms() const;

 private:
  std::string path_;
  std::vector<double> work_, plain_;
};

}  // namespace korvane::system
