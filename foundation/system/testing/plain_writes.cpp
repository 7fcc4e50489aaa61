#include "foundation/system/testing/plain_writes.hpp"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>

#include "foundation/values/bytes/bytes.hpp"
#include "foundation/values/errors/result.hpp"
#include "foundation/values/testing/median.hpp"

namespace korvane::system {
namespace {

void append(const std::string& path, ByteView bytes) {
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
  while (!bytes.empty()) {
    const ssize_t written = write(file, bytes.data(), bytes.size());
    KORVANE_REQUIRE(written > 0, "plain write failed");
    bytes = bytes.subspan(static_cast<std::size_t>(written));
  }
  KORVANE_REQUIRE(fsync(file) == 0, "plain flush failed");
  close(file);
}

double seconds(const std::function<void()>& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace

double BesidePlainWrites::measure(std::size_t bytes, const std::function<void()>& work) {
  const Bytes content(bytes, 1);
  plain_.push_back(seconds([&] { append(path_, content); }));
  work_.push_back(seconds(work));
  return work_.back();
}

double BesidePlainWrites::median_ms() const { return median(work_) * 1000; }
double BesidePlainWrites::worst_ms() const { return *std::ranges::max_element(work_) * 1000; }
double BesidePlainWrites::plain_ms() const { return median(plain_) * 1000; }

}  // namespace korvane::system
