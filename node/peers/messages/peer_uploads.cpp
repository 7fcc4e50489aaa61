#include <algorithm>
#include <array>
#include <utility>

#include "foundation/values/numbers/arithmetic.hpp"
#include "node/peers/messages/peer.hpp"

// What a peer may take from this node, and how it hears that it may not.
namespace korvane::peers {

using namespace std::chrono_literals;

namespace {

constexpr auto HOLD_TIME = 2s;  // to tell a peer that its request waits

std::chrono::milliseconds in_milliseconds(std::chrono::nanoseconds time) {
  return std::chrono::ceil<std::chrono::milliseconds>(time);
}

}  // namespace

void Peer::bind_mesh_uploads(const Uploads& uploads, const Cancellation& cancelled) {
  uploads_.reset();
  if (notes.mesh_version) uploads_ = uploads;
  uploads_cancelled_ = cancelled;
}

Reply<std::optional<Uploads::Permit>> Peer::mesh_upload_slot(std::uint64_t id,
                                                             const Deadline& deadline) {
  if (!uploads_) return std::nullopt;
  if (!has(BUSY_REPLIES)) return uploads_->try_acquire();
  return uploads_->acquire(deadline, uploads_cancelled_, [&] {
    return send_before(id, std::array{static_cast<std::uint8_t>(Tag::hold)},
                       deadline.capped_at(std::chrono::steady_clock::now() + HOLD_TIME));
  });
}

std::expected<Peer::UploadCharge, std::chrono::nanoseconds> Peer::reserve_upload(
    UploadClass kind, std::uint64_t bytes) const {
  if (!uploads_) return std::nullopt;
  return uploads_->reserve(fingerprint(), kind, bytes, std::chrono::steady_clock::now());
}

Reply<> Peer::body_upload_refused(std::uint64_t id, std::uint64_t height, std::uint8_t kind,
                                  std::uint8_t reason, std::chrono::nanoseconds retry) {
  if (!has(BUSY_REPLIES)) return send_body_absent(id, height);
  return send(id, Busy{kind, reason, in_milliseconds(retry)}.encode());
}

Reply<std::optional<Peer::Upload>> Peer::admit_upload(std::uint64_t id, std::uint64_t height,
                                                      std::uint8_t kind, std::uint64_t bytes,
                                                      const Deadline& deadline) {
  if (!uploads_) return Upload{};
  auto permit = KORVANE_TRY(mesh_upload_slot(id, deadline));
  if (!permit) {
    KORVANE_TRY(body_upload_refused(id, height, kind, 2, 1s));
    return std::nullopt;
  }
  auto charge = reserve_upload(UploadClass::recent_block, bytes);
  if (!charge) {
    KORVANE_TRY(body_upload_refused(id, height, kind, 1, charge.error()));
    return std::nullopt;
  }
  return Upload{std::move(permit), *std::move(charge)};
}

void Peer::note_busy_body(const Id& subject, std::chrono::milliseconds delay, Instant now) {
  // Peers that were all refused at once come back one after the other.
  const auto spread = delay / 8 + 1ms;
  const std::uint8_t own = fingerprint().bytes[0] ^ subject.bytes[0];
  busy_ = BusyNote{subject, saturating_add(now, delay + std::chrono::milliseconds(own) % spread)};
}

std::optional<std::chrono::nanoseconds> Peer::body_busy_remaining(const Id& subject,
                                                                  Instant now) const {
  if (!busy_ || busy_->subject != subject || busy_->until <= now) return std::nullopt;
  return busy_->until - now;
}

std::chrono::milliseconds receipt_wait(std::uint64_t bytes, std::chrono::nanoseconds taken,
                                       std::chrono::seconds ceiling) {
  constexpr std::chrono::milliseconds least = 10s;
  if (bytes < 32768) return least;
  const auto elapsed_ms = std::max<std::uint64_t>(
      1, static_cast<std::uint64_t>(
             std::chrono::duration_cast<std::chrono::milliseconds>(taken).count()));
  const std::uint64_t thousandfold = saturating_mul(bytes, 1000);
  const std::uint64_t rate = std::clamp<std::uint64_t>(thousandfold / elapsed_ms, 32'000, 250'000);
  const std::chrono::milliseconds expected(
      narrow<std::int64_t>(thousandfold / rate + (thousandfold % rate != 0 ? 1 : 0)));
  if (expected < 5s) return least;
  return std::min<std::chrono::milliseconds>(expected + 5s, std::clamp(ceiling, 60s, 300s));
}

}  // namespace korvane::peers
