#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "node/peers/bodies/body_claim.hpp"
#include "node/peers/bodies/transfer.hpp"
#include "node/peers/messages/peer.hpp"
#include "node/peers/messages/upload_exchange.hpp"

// Bodies in pieces. The version of these messages says whether a node streams: sends all pieces
// without being asked for each.
namespace korvane::peers {

// The bytes on the wire that one exchange may cost in which a whole body goes from one peer to
// another: descriptor, pieces and all frames.
Reply<std::uint64_t> maximum_wire(std::uint64_t body_length);
// Bytes of the body in these pieces.
Reply<std::uint64_t> piece_payload_bytes(std::uint64_t body_length,
                                         std::span<const std::uint64_t> pieces);
// From `start`, at most LONGEST_BODY_TIME.
Reply<Deadline> bounded_deadline(Instant start, std::chrono::nanoseconds limit,
                                 const Cancellation& cancelled);

Reply<bool> probe_propagation(Peer& peer, std::uint64_t id);  // asked once
Reply<> send_propagation_capabilities(Peer& peer, std::uint64_t id);

// An accepted offer: the peer waits for the body and lets it use so many bytes on the wire.
struct Offer {
  BlockPosition block;
  Id peer;
  identity::PeerBinding binding;
  std::uint64_t length = 0;
  std::uint64_t id = 0;  // to send it under
  std::uint64_t credit = 0;
};
// Nothing: declined.
Reply<std::optional<Offer>> offer_propagation(Peer& peer, std::uint64_t id,
                                              const ledger::Header& header, std::uint64_t length,
                                              Instant start, std::chrono::nanoseconds limit,
                                              const Cancellation& cancelled);
// What was offered. It takes all upload bytes that the pieces use from `upload`.
Reply<> send_reserved_credit(Peer& peer, const Offer& credit, const ledger::Header& header,
                             ByteView body, const Deadline& deadline, UploadCharge* upload);
Reply<> reject_propagation_offer(Peer& peer, std::uint64_t id, const OfferMessage& offer,
                                 Instant start, const Cancellation& cancelled);

// What a peer told of a body before its pieces.
struct Metadata {
  propagation::Authenticated descriptor;
  std::vector<Bytes> messages;                     // that the pieces are views into
  std::vector<propagation::VerifiedPiece> pieces;  // the first is piece 0
  std::optional<Id> streaming;                     // the peer goes on sending all other pieces
  Budget::Reservation reservation;

  Reply<propagation::Transfer> into_transfer(const propagation::DescriptorLedger& ledger,
                                             const Budget& budget) &&;
};
Reply<Metadata> accept_propagation_offer(Peer& peer, std::uint64_t id, const OfferMessage& offer,
                                         propagation::DescriptorLedger& ledger,
                                         const BodyClaim& claim);
Reply<Metadata> fetch_propagation_metadata(Peer& peer, std::uint64_t id,
                                           const ledger::Header& header,
                                           propagation::DescriptorLedger& ledger,
                                           const BodyClaim& claim);
Reply<> send_propagation_metadata_before(Peer& peer, std::uint64_t id, const ledger::Header& header,
                                         ByteView body, const Deadline& deadline);
Reply<> send_stream_metadata(Peer& peer, std::uint64_t id, const Id& block_id, std::uint64_t length,
                             ByteView descriptor, ByteView first_piece, const Deadline& deadline);

Reply<> send_body_piece(Peer& peer, std::uint64_t id, const Id& block_id, std::uint64_t index,
                        ByteView payload, const Deadline& deadline, UploadCharge* upload);
// The pieces that a peer has asked for.
Reply<> send_pieces(Peer& peer, std::uint64_t id, const propagation::Query& query,
                    const ledger::Header& header, ByteView body, const Deadline& deadline);

// How a mesh policy judges a source of pieces, and what the exchange found.
struct SourceProbe {
  ReadPace pace;
  std::optional<std::chrono::milliseconds> busy;  // the peer asks to be left alone so long
  bool slow = false;
};
// One batch into a shared transfer. Each accepted piece is reported with the pieces so far. A busy
// or not-available answer leaves the session usable.
using PieceReport = std::function<Reply<>(std::uint64_t piece, std::uint64_t received_bytes)>;
Reply<> fetch_propagation_batch(Peer& peer, std::uint64_t id,
                                std::span<const propagation::Request> batch,
                                const propagation::SharedTransfer& transfer, const BodyClaim& claim,
                                const PieceReport& report = {}, SourceProbe* probe = nullptr);
// Everything that follows the metadata of a streaming peer.
Reply<> receive_stream(Peer& peer, std::uint64_t id, const propagation::SharedTransfer& transfer,
                       const BodyClaim& claim, const PieceReport& report = {});

}  // namespace korvane::peers
