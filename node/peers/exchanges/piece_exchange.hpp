#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "node/peers/bodies/ownership/body_claim.hpp"
#include "node/peers/bodies/piece_lists.hpp"
#include "node/peers/bodies/transfer.hpp"
#include "node/peers/exchanges/peer.hpp"
#include "node/peers/exchanges/upload_exchange.hpp"

// The pieces of a body whose descriptor is known; see offer_exchange.hpp.
namespace korvane::peers {

// How long a peer may be silent between two of them.
inline constexpr std::chrono::seconds PIECE_TIME{10};

// Bytes of the body in these pieces.
Reply<std::uint64_t> piece_payload_bytes(std::uint64_t body_length,
                                         std::span<const std::uint64_t> pieces);
Reply<> send_body_piece(Peer& peer, std::uint64_t id, const Id& block_id, std::uint64_t index,
                        ByteView payload, const Deadline& deadline, UploadCharge* upload);
// What the body of this header consists of.
Reply<propagation::PieceLists::List> piece_list(const Peer& peer, const ledger::Header& header,
                                                ByteView body);
// A piece of the body that the list describes. It is checked first.
Reply<> send_piece_of_body(Peer& peer, std::uint64_t id, const propagation::Authenticated& list,
                           ByteView body, std::uint64_t index, const Deadline& deadline,
                           UploadCharge* upload);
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

// The local failure of a transfer or its ledger.
template <class T>
Reply<T> or_capacity(propagation::TransferResult<T> result) {
  return or_error(std::move(result), Code::capacity);
}

inline Instant now() { return std::chrono::steady_clock::now(); }

}  // namespace korvane::peers
