#include "node/sync/downloads/download.hpp"

#include "node/sync/header_hub/hub.hpp"

namespace korvane::sync {

using peers::ForwardingCandidate;

Download::~Download() {
  auto& marks = forwarding_.marks();
  std::uint8_t before = marks.load();
  while (!(before & ForwardingCandidate::BLOCK_ACCEPTED) &&
         !marks.compare_exchange_weak(before, before | ForwardingCandidate::CLOSED)) {
  }
  hub_->ended(*this);
}

bool Download::is_cancelled() const {
  return cancellation_.is_cancelled() || forwarding_.closed() ||
         forwarding_.source.is_cancelled() || forwarding_.hub.is_cancelled();
}

Result<peers::BodyClaim> Download::take_ownership() {
  KORVANE_TRY(ownership());
  peers::BodyClaim claim = *std::move(claim_);
  claim_.reset();
  return claim;
}

Result<const peers::BodyClaim*> Download::ownership() const {
  if (!claim_) return fail("body acquisition ownership already transferred");
  return &*claim_;
}

void Download::note() {
  if (!is_cancelled() && !noted_.exchange(true)) hub_->note_body_progress(block_id_, sequence_);
}

bool Download::received(std::uint64_t received, std::uint64_t total) {
  if (!hub_->received(*progress_, deadline_, received, total)) return false;
  note();
  return true;
}

void Download::pause(std::chrono::nanoseconds time) {
  progress_->paused(hub_->clock_->monotonic() + time);
}

void Download::decoded() {
  if (deadline_.check_at(hub_->clock_->monotonic())) note();
  progress_->decoded();
  hub_->end_run(*progress_);
}

BodyRead::~BodyRead() { hub_->ended(source_, block_id_, *progress_); }

void BodyRead::decoded() {
  progress_->decoded();
  hub_->end_run(*progress_);
  hub_->bodies().note_reliable(source_);
}

bool BodyRead::received(std::uint64_t received, std::uint64_t total) {
  if (!hub_->received(*progress_, deadline_, received, total)) return false;
  if (!over_.is_cancelled() && !noted_.exchange(true)) {
    hub_->note_body_progress(block_id_, sequence_);
  }
  return true;
}

}  // namespace korvane::sync
