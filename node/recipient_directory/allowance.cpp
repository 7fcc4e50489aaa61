#include "node/recipient_directory/allowance.hpp"

#include <algorithm>

namespace korvane::recipient_directory {

using namespace std::chrono_literals;

namespace {

constexpr U128 UNITS_PER_BYTE = 60'000'000'000;  // the nanoseconds in a minute
constexpr auto WINDOW = 60s;
constexpr std::size_t MOST_PEERS = 4096;
constexpr std::size_t MOST_NOTICES = 12;

}  // namespace

Bucket::Bucket(std::uint64_t bytes, std::uint64_t bytes_per_minute, Instant now)
    : most_(bytes * UNITS_PER_BYTE), left_(most_), rate_(bytes_per_minute), refilled_(now) {}

bool Bucket::has(std::uint64_t bytes, Instant now) {
  const std::chrono::nanoseconds passed =
      std::min<std::chrono::nanoseconds>(elapsed(refilled_, now), WINDOW);
  refilled_ = std::max(refilled_, now);
  left_ = std::min(most_, left_ + U128(static_cast<std::uint64_t>(passed.count())) * rate_);
  return left_ >= bytes * UNITS_PER_BYTE;
}

void Bucket::take(std::uint64_t bytes) { left_ -= bytes * UNITS_PER_BYTE; }

TransferAllowance::TransferAllowance(Instant now) : all_(2 << 20, 8 << 20, now) {}

TransferAllowance::Peer* TransferAllowance::find(const Id& peer, Instant now) {
  if (!peers_.contains(peer) && peers_.size() >= MOST_PEERS) {
    std::erase_if(peers_,
                  [&](const auto& entry) { return elapsed(entry.second.seen, now) >= WINDOW; });
    if (peers_.size() >= MOST_PEERS) return nullptr;
  }
  Peer& found =
      peers_.try_emplace(peer, Peer{Bucket(512 << 10, 2 << 20, now), now, {}, {}}).first->second;
  found.seen = std::max(found.seen, now);
  return &found;
}

bool TransferAllowance::notice(const Id& peer, Instant now) {
  Peer* const found = find(peer, now);
  if (found == nullptr) return false;
  auto& notices = found->notices;
  while (!notices.empty() && elapsed(notices.front(), now) >= WINDOW) notices.pop_front();
  if (notices.size() >= MOST_NOTICES) return false;
  notices.push_back(now);
  return true;
}

bool TransferAllowance::upload(const Id& peer, std::uint64_t bytes, Instant now) {
  Peer* const found = find(peer, now);
  if (found == nullptr || !all_.has(bytes, now) || !found->bytes.has(bytes, now)) return false;
  all_.take(bytes);
  found->bytes.take(bytes);
  return true;
}

TransferAllowance::Progress TransferAllowance::progress(const Id& peer) const {
  const auto found = peers_.find(peer);
  return found == peers_.end() ? Progress() : found->second.progress;
}

void TransferAllowance::set_progress(const Id& peer, const Progress& progress) {
  const auto found = peers_.find(peer);
  if (found != peers_.end()) found->second.progress = progress;
}

}  // namespace korvane::recipient_directory
