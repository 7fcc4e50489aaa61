#include "node/peers/channel/timed_channel.hpp"

#include <algorithm>
#include <utility>

#include "foundation/values/errors/result.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::peers {

namespace {

// The most bytes between two checks of the deadline.
constexpr std::size_t SLICE_BYTES = 65536;

std::unexpected<IoError> other(std::string text) {
  return io_fail(IoError::Kind::other, std::move(text));
}

}  // namespace

TimedChannel::TimedChannel(NativeTlsChannel& channel, Deadline deadline, const WireWatch& watch)
    : channel_(channel), deadline_(std::move(deadline)), watch_(watch) {}

template <class Step>
IoResult<std::size_t> TimedChannel::slice(std::uint64_t bytes, Step step) {
  const Instant before = std::chrono::steady_clock::now();
  KORVANE_TRY(deadline_.check_at(before));
  if (watch_.fence != nullptr) KORVANE_TRY(watch_.fence->check_wire(bytes));
  if (watch_.account != nullptr && !watch_.account->reserve(bytes, before)) {
    return other("body wire budget unavailable");
  }
  const auto moved = [&]() -> IoResult<std::size_t> {
    KORVANE_TRY(channel_.check(before));
    return step();
  }();
  const std::size_t count = moved.value_or(0);
  const bool settled = watch_.account == nullptr || watch_.account->finish(bytes, count);
  if (!moved) return moved;
  if (!settled) return other("body wire accounting unavailable");
  if (watch_.counter != nullptr) {
    const auto total = checked_add(*watch_.counter, std::uint64_t{count});
    if (!total) return other("application byte counter exhausted");
    *watch_.counter = *total;
  }
  if (watch_.fence != nullptr && count > 0) KORVANE_TRY(watch_.fence->account_wire(count));
  return count;
}

IoResult<std::size_t> TimedChannel::read_some(std::span<std::uint8_t> out) {
  KORVANE_REQUIRE(!out.empty(), "reading into nothing never ends");
  const auto part = out.first(std::min(out.size(), SLICE_BYTES));
  for (;;) {
    const auto count = KORVANE_TRY(slice(part.size(), [&] { return channel_.read_slice(part); }));
    if (count > 0) {
      const Instant now = std::chrono::steady_clock::now();
      KORVANE_TRY(deadline_.check_at(now));
      KORVANE_TRY(deadline_.received(count, now));
      return count;
    }
  }
}

IoResult<> TimedChannel::read(std::span<std::uint8_t> out) {
  while (!out.empty()) {
    const auto count = KORVANE_TRY(read_some(out));
    out = out.subspan(count);
  }
  return {};
}

IoResult<> TimedChannel::write(ByteView bytes) {
  while (!bytes.empty()) {
    const auto part = bytes.first(std::min(bytes.size(), SLICE_BYTES));
    const auto count = KORVANE_TRY(slice(part.size(), [&] { return channel_.write_slice(part); }));
    bytes = bytes.subspan(count);
  }
  return {};
}

IoResult<> TimedChannel::flush() {
  for (;;) {
    KORVANE_TRY(deadline_.check());
    KORVANE_TRY(channel_.check());
    const bool done = KORVANE_TRY(channel_.flush_slice());
    if (done) return {};
  }
}

}  // namespace korvane::peers
