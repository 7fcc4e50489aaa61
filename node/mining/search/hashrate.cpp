#include "node/mining/search/hashrate.hpp"

#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::mining {
namespace {

constexpr std::uint64_t KEPT_SECONDS = 600;

}  // namespace

std::optional<std::uint64_t> hash_rate(std::uint64_t hashes, std::chrono::nanoseconds busy) {
  if (busy.count() <= 0) return std::nullopt;
  const U128 rate = U128{hashes} * 1'000'000'000u / static_cast<std::uint64_t>(busy.count());
  if (rate > ~std::uint64_t{0}) return std::nullopt;
  return static_cast<std::uint64_t>(rate);
}

std::optional<std::uint64_t> Hashrate::second_of(Instant now) const {
  if (!base_ || now < *base_) return std::nullopt;
  return static_cast<std::uint64_t>(
      std::chrono::duration_cast<std::chrono::seconds>(now - *base_).count());
}

void Hashrate::record(Instant now, std::chrono::nanoseconds busy, std::uint64_t hashes) {
  if (!base_) base_ = now - busy;
  const auto second = second_of(now);
  if (!second || (!samples_.empty() && samples_.back().second > *second)) return;
  while (!samples_.empty() && *second - samples_.front().second >= KEPT_SECONDS) {
    samples_.pop_front();
  }
  if (samples_.empty() || samples_.back().second != *second) samples_.push_back({*second, 0, {}});
  samples_.back().hashes = saturating_add(samples_.back().hashes, hashes);
  samples_.back().busy += busy;
}

std::optional<std::uint64_t> Hashrate::average(Instant now, std::uint64_t window_seconds) const {
  const auto second = second_of(now);
  if (!second || *second < window_seconds) return std::nullopt;
  std::uint64_t hashes = 0;
  std::chrono::nanoseconds busy{};
  for (const Sample& sample : samples_) {
    if (sample.second > *second || *second - sample.second >= window_seconds) continue;
    hashes = saturating_add(hashes, sample.hashes);
    busy += sample.busy;
  }
  return hash_rate(hashes, busy);
}

}  // namespace korvane::mining
