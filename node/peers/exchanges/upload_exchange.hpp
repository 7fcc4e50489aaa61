#pragma once

#include <chrono>
#include <expected>
#include <optional>

#include "node/peers/exchanges/peer.hpp"

// What a peer may take from this node, and how it hears that it may not. Uploads are limited on
// sessions of the mesh only. Without a limit everything is granted.
namespace korvane::peers {

// `network` is where the peer is.
void bind_mesh_uploads(Peer& peer, const Uploads& uploads, const Cancellation& cancelled,
                       const Taker::Network& network = {});

using UploadCharge = std::optional<Uploads::BodyReservation>;  // nothing without a limit
// Or how long the peer has to wait.
std::expected<UploadCharge, std::chrono::nanoseconds> reserve_upload(const Peer& peer,
                                                                     UploadClass kind,
                                                                     std::uint64_t bytes);
// The same for a part of a block's body.
std::expected<UploadCharge, std::chrono::nanoseconds> reserve_upload(const Peer& peer,
                                                                     const WantedBlock& block,
                                                                     std::uint64_t bytes);

// Place and bytes for the upload of a block; nothing if the peer was told to come back later.
struct Upload {
  std::optional<Uploads::Permit> permit;  // nothing without a limit
  UploadCharge charge;

  // The line is slow: others should have the block first.
  bool later() const { return permit && permit->later(); }
  // Watches how fast the peer takes it, and ends an upload that stands still in its place. For use
  // while both live.
  Deadline while_moving(const Deadline& deadline, const Peer& peer) const;
};
Reply<std::optional<Upload>> admit_upload(Peer& peer, std::uint64_t id, const WantedBlock& block,
                                          std::uint8_t kind, std::uint64_t bytes,
                                          const Deadline& deadline);
// "Busy" if the peer understands it, otherwise "not available".
Reply<> body_upload_refused(Peer& peer, std::uint64_t id, std::uint64_t height, std::uint8_t kind,
                            std::uint8_t reason, std::chrono::nanoseconds retry);

// The other way round: until when the peer was busy when it was last asked for this block.
void note_busy_body(Peer& peer, const Id& subject, std::chrono::milliseconds delay, Instant now);
std::optional<std::chrono::nanoseconds> body_busy_remaining(const Peer& peer, const Id& subject,
                                                            Instant now);

// So long after what was sent has arrived at the peer. Over a slow line that takes a while.
Deadline after_delivery(const Peer& peer, std::chrono::nanoseconds wait);
// How long to wait until the peer has dealt with what it was sent.
std::chrono::milliseconds receipt_wait(std::uint64_t bytes, std::chrono::nanoseconds taken,
                                       std::chrono::seconds ceiling);

}  // namespace korvane::peers
