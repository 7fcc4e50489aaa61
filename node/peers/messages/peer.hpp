#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <variant>
#include <vector>

#include "node/peers/bodies/body_claim.hpp"
#include "node/peers/bodies/decoded_body.hpp"
#include "node/peers/bodies/transfer.hpp"
#include "node/peers/bodies/uploads.hpp"
#include "node/peers/channel/session.hpp"
#include "node/peers/messages/requests.hpp"

namespace korvane::peers {

// The chain that both nodes must have in common.
struct PeerChain {
  identity::PeerBinding binding;
  Id chain_id;
  Id proof_profile;
  std::uint64_t maximum_body_bytes = 385'796'644;
  BodyCodec bodies;
};

struct Message {
  std::uint64_t id = 0;
  Bytes payload;
  Budget::Reservation reservation;
};

struct ReceivedRequest {
  std::uint64_t id = 0;  // the answer repeats it
  Request content;
  Budget::Reservation reservation;
};

// Not an answer to the question, but no fault either.
struct NotAvailable {};
template <class T>
using Answer = std::variant<T, NotAvailable, Busy>;

struct BootstrapManifest {
  Bytes bytes;
  Budget::Reservation reservation;
};
struct BootstrapChunk {
  Bytes reply;
  Id chunk_digest;
  std::uint64_t total = 0;
  Budget::Reservation reservation;

  ByteView data() const { return ByteView(reply).subspan(bootstrap::REPLY_HEAD); }
};

struct FetchedBody {
  DecodedBody body;
  ledger::FrameIdentity frame;
  Budget::Reservation reservation;
};

// An accepted offer: the peer waits for the body and lets it use so many bytes on the wire.
struct Offer {
  BlockPosition block;
  Id peer;
  identity::PeerBinding binding;
  std::uint64_t length = 0;
  std::uint64_t id = 0;  // to send it under
  std::uint64_t credit = 0;
};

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

// How a mesh policy judges a source of pieces, and what the exchange found.
struct SourceProbe {
  ReadPace pace;
  std::optional<std::chrono::milliseconds> busy;  // the peer asks to be left alone so long
  bool slow = false;
};

// The bytes on the wire that one exchange may cost in which a whole body goes from one peer to
// another: descriptor, pieces and all frames.
Reply<std::uint64_t> maximum_wire(std::uint64_t body_length);
// Bytes of the body in these pieces.
Reply<std::uint64_t> piece_payload_bytes(std::uint64_t body_length,
                                         std::span<const std::uint64_t> pieces);
// From `start`, at most 180 seconds.
Reply<Deadline> bounded_deadline(Instant start, std::chrono::nanoseconds limit,
                                 const Cancellation& cancelled);
// How long to wait until the peer has dealt with what it was sent.
std::chrono::milliseconds receipt_wait(std::uint64_t bytes, std::chrono::nanoseconds taken,
                                       std::chrono::seconds ceiling);

// A node at the other end of a session, and everything that two nodes say to each other about the
// chain. Used by one thread at a time.
//
// Functions that ask send one message and wait for the answer; `id` is any number that no other
// question on this session has. Most wait 60 seconds. After Code::rejected the peer has broken the
// protocol; after this and Code::interrupted the session is of no more use, unless the function
// says otherwise.
class Peer {
 public:
  static ChannelResult<Peer> establish(system::Stream socket,
                                       const NativeTlsAuthenticator& authenticator,
                                       const AdmissionContext& admission, std::uint8_t kind,
                                       const Budget& budget, const PeerChain& chain);
  // Over a session that exists.
  static ChannelResult<Peer> over(Session session, const PeerChain& chain);

  const Id& fingerprint() const { return session_.peer_fingerprint(); }
  std::uint8_t role() const { return session_.peer_kind(); }
  std::uint64_t session_value() const { return session_value_; }  // no other session has it
  Session& session() { return session_; }
  const Session& session() const { return session_; }
  const PeerChain& chain() const { return chain_; }

  // What others keep with the peer.
  struct Notes {
    std::optional<std::uint16_t> mesh_version;  // of the mesh protocol, on a mesh session
    bool lane_mode = false;                     // owner messages may take longer than 60 seconds
    bool streams = false;  // both nodes send bodies piece by piece without being asked for each
    std::optional<std::chrono::seconds> receipt_ceiling;    // of a mesh session
    std::optional<std::chrono::milliseconds> receipt_wait;  // after the last body that was sent
    std::optional<ReceivedRequest> pending;  // the next one that `receive_request` gives
    std::uint64_t announcements = 0;         // a counter
    std::uint64_t ordinal = 0;               // place among the sessions of its kind
    bool pinned_or_mesh = false;
  };
  Notes notes;

  // Any messages.
  Reply<> send(std::uint64_t id, ByteView payload);  // within 60 seconds
  Reply<Message> receive();                          // the same
  Reply<Message> receive_before(const Deadline& deadline, std::uint32_t most = ANY_LENGTH);
  Reply<ReceivedRequest> receive_request();  // waits 300 seconds for it to begin
  Reply<> send_owner_control_before(std::uint64_t id, ByteView payload, const Deadline& deadline);
  Reply<Message> receive_owner_control_before(const Deadline& deadline, std::uint32_t most);
  Reply<Message> receive_application_before(const Deadline& deadline, std::uint32_t most) {
    return receive_before(deadline, most);
  }
  Reply<> send_round_done(std::uint64_t id);
  Reply<> receive_round_done_before(std::uint64_t id, const Deadline& deadline);

  // Headers.
  Reply<BlockPosition> fetch_tip(std::uint64_t id);
  Reply<> send_tip(std::uint64_t id, const BlockPosition& tip);
  Reply<std::optional<ledger::Header>> fetch_header(std::uint64_t id, std::uint64_t height);
  Reply<std::optional<ledger::Header>> fetch_header_by_id(std::uint64_t id,
                                                          const BlockPosition& block);
  Reply<> send_header(std::uint64_t id, const ledger::Header& header);
  Reply<> send_header_absent(std::uint64_t id, std::uint64_t height);
  Reply<> send_header_by_id_absent(std::uint64_t id, const BlockPosition& block);
  // Whether the peer can be asked by block id. It is asked once.
  Reply<bool> probe_exact_blocks(std::uint64_t id);
  Reply<> send_exact_blocks(std::uint64_t id, bool supported);
  Reply<> send_announcements(std::uint64_t id, std::span<const Announcement> announcements,
                             const Deadline& deadline);

  // Lanes: further sessions of the same two nodes, each for one purpose.
  Reply<bool> probe_lanes(std::uint64_t id);  // asked once
  Reply<> send_lane_capabilities(std::uint64_t id, bool enabled);
  Reply<bool> open_lane(std::uint64_t id, LaneKind kind);  // false: declined
  Reply<> answer_lane(std::uint64_t id, LaneKind kind, bool accepted);
  Reply<> send_headers(std::uint64_t id, std::span<const ledger::Header> headers);
  struct HeaderBatch {
    std::uint64_t id = 0;
    std::vector<ledger::Header> headers;
    std::vector<Announcement> announcements;  // in place of headers
  };
  Reply<HeaderBatch> receive_headers();

  // Features of the mesh. The side that asks uses two ids, `id` and the next one.
  std::optional<std::uint32_t> features() const { return features_; }  // once agreed
  bool has(Feature feature) const;
  bool block_only() const { return block_only_; }
  // For a session that takes over what another one has agreed on.
  void adopt_features(std::optional<std::uint32_t> mask);
  // Selects what `wanted` and the peer's offer have in common; nothing if it knows no features.
  Reply<std::optional<std::uint32_t>> probe_mesh_features(std::uint64_t id, std::uint32_t wanted);
  Reply<> send_mesh_feature_capabilities(std::uint64_t id, std::uint32_t offered,
                                         std::uint32_t selected);
  Reply<> select_mesh_features(std::uint64_t id, std::uint32_t mask);
  Reply<> confirm_mesh_features(std::uint64_t id, std::uint32_t mask);
  // Both sides call it on a new connection that is to carry blocks only.
  Reply<> negotiate_block_only(std::uint16_t mesh_version, bool dialled, const Deadline& deadline);

  // Uploads are limited on sessions of the mesh only. Without a limiter everything is granted.
  void bind_mesh_uploads(const Uploads& uploads, const Cancellation& cancelled);
  bool uploads_bound() const { return uploads_.has_value(); }
  // A place among the uploads; nothing if none is free in time, or if no limiter is bound.
  Reply<std::optional<Uploads::Permit>> mesh_upload_slot(std::uint64_t id,
                                                         const Deadline& deadline);
  using UploadCharge = std::optional<Uploads::BodyReservation>;  // nothing without a limiter
  std::expected<UploadCharge, std::chrono::nanoseconds> reserve_upload(UploadClass kind,
                                                                       std::uint64_t bytes) const;
  std::expected<UploadCharge, std::chrono::nanoseconds> reserve_recent_upload(
      std::uint64_t bytes) const {
    return reserve_upload(UploadClass::recent_block, bytes);
  }
  // "Busy" if the peer understands it, otherwise "not available".
  Reply<> body_upload_refused(std::uint64_t id, std::uint64_t height, std::uint8_t kind,
                              std::uint8_t reason, std::chrono::nanoseconds retry);

  // The right to download the block's body from this peer, whole or in `pieces`.
  body_ownership::Granted<BodyClaim> claim_body_authorized(
      const ledger::Header& header, const body_ownership::Authorization& authorization,
      const body_ownership::Registry& registry, bool pieces) const;

  // Whole bodies.
  Reply<Budget::Reservation> reserve_body(std::uint64_t bytes) const;
  using Progress = std::function<void(std::uint64_t received, std::uint64_t total)>;
  // The claim may be null; without it `deadline` alone holds. On Code::invalid_body the peer sent
  // something else than its header promises and can be banned. Busy and not-available answers leave
  // the session usable.
  Reply<FetchedBody> fetch_body(std::uint64_t id, const ledger::Header& header,
                                const Deadline& deadline, const BodyClaim* claim,
                                const Progress& progress = {});
  Reply<FetchedBody> fetch_body_owned(std::uint64_t id, const ledger::Header& header,
                                      const BodyClaim& claim, const Progress& progress = {}) {
    return fetch_body(id, header, claim.deadline(), &claim, progress);
  }
  const ledger::FetchTiming& last_fetch() const { return timing_; }
  // Success also if the peer was told to come back later.
  Reply<> send_body(std::uint64_t id, const ledger::Header& header, ByteView body);
  Reply<> send_body_absent(std::uint64_t id, std::uint64_t height);
  // Until when the peer was busy when it was last asked for this block.
  void note_busy_body(const Id& subject, std::chrono::milliseconds delay, Instant now);
  std::optional<std::chrono::nanoseconds> body_busy_remaining(const Id& subject, Instant now) const;

  // Bodies in pieces. The version of these messages says whether a node streams.
  Reply<bool> probe_propagation(std::uint64_t id);  // asked once
  Reply<> send_propagation_capabilities(std::uint64_t id);
  bool propagation_supported() const { return propagation_ == true; }
  // Nothing: declined.
  Reply<std::optional<Offer>> offer_propagation(std::uint64_t id, const ledger::Header& header,
                                                std::uint64_t length, Instant start,
                                                std::chrono::nanoseconds limit,
                                                const Cancellation& cancelled);
  Reply<> reject_propagation_offer(std::uint64_t id, const OfferMessage& offer, Instant start,
                                   const Cancellation& cancelled);
  Reply<Metadata> accept_propagation_offer(std::uint64_t id, const OfferMessage& offer,
                                           propagation::DescriptorLedger& ledger,
                                           const BodyClaim& claim);
  // What was offered. It takes all upload bytes that the pieces use from `upload`.
  Reply<> send_reserved_credit(const Offer& credit, const ledger::Header& header, ByteView body,
                               const Deadline& deadline, UploadCharge* upload);
  Reply<Metadata> fetch_propagation_metadata(std::uint64_t id, const ledger::Header& header,
                                             propagation::DescriptorLedger& ledger,
                                             const BodyClaim& claim);
  Reply<> send_propagation_metadata_before(std::uint64_t id, const ledger::Header& header,
                                           ByteView body, const Deadline& deadline);
  Reply<> send_stream_metadata(std::uint64_t id, const Id& block_id, std::uint64_t length,
                               ByteView descriptor, ByteView first_piece, const Deadline& deadline);
  Reply<> send_body_piece(std::uint64_t id, const Id& block_id, std::uint64_t index,
                          ByteView payload, const Deadline& deadline, UploadCharge* upload);
  // The pieces that a peer has asked for.
  Reply<> send_pieces(std::uint64_t id, const propagation::Query& query,
                      const ledger::Header& header, ByteView body, const Deadline& deadline);
  // One batch into a shared transfer. Each accepted piece is reported with the pieces so far. A
  // busy or not-available answer leaves the session usable.
  using PieceReport = std::function<Reply<>(std::uint64_t piece, std::uint64_t received_bytes)>;
  Reply<> fetch_propagation_batch(std::uint64_t id, std::span<const propagation::Request> batch,
                                  const propagation::SharedTransfer& transfer,
                                  const BodyClaim& claim, const PieceReport& report = {},
                                  SourceProbe* probe = nullptr);
  // Everything that follows the metadata of a streaming peer.
  Reply<> receive_stream(std::uint64_t id, const propagation::SharedTransfer& transfer,
                         const BodyClaim& claim, const PieceReport& report = {});

  // The start of a node without a chain.
  Reply<Budget::Reservation> reserve_bootstrap(std::uint64_t bytes) const;
  Reply<Answer<BootstrapManifest>> fetch_bootstrap_manifest_before(
      std::uint64_t id, const bootstrap::ManifestRequest& request, const Deadline& deadline);
  Reply<Answer<BootstrapChunk>> fetch_bootstrap_chunk_before(std::uint64_t id,
                                                             const bootstrap::ChunkRequest& request,
                                                             const Deadline& deadline);
  Reply<Answer<BootstrapChunk>> fetch_bootstrap_range(std::uint64_t id,
                                                      const bootstrap::RangeRequest& request,
                                                      const Deadline& deadline);
  Reply<> send_bootstrap_manifest(std::uint64_t id, ByteView manifest);
  Reply<> send_bootstrap_chunk(std::uint64_t id, const bootstrap::ChunkRequest& request,
                               const bootstrap::Chunk& chunk);
  Reply<> send_bootstrap_range(std::uint64_t id, const bootstrap::RangeRequest& request,
                               const bootstrap::Chunk& chunk);
  Reply<> send_bootstrap_nothing(std::uint64_t id);

  // Runs one exchange whose bytes pass this fence. Rejected at once if there is one already.
  Reply<> with_wire_fence(std::shared_ptr<WireFence> fence,
                          const std::function<Reply<>()>& exchange);

 private:
  static constexpr std::uint32_t ANY_LENGTH = 1 << 20;

  Peer(Session session, const PeerChain& chain, std::uint64_t session_value);

  std::uint8_t version() const { return notes.streams ? 2 : 1; }  // of bodies in pieces
  bool speaks_features() const { return notes.mesh_version.value_or(0) >= 2; }
  Reply<> send_before(std::uint64_t id, std::span<const ByteView> parts, const Deadline& deadline);
  Reply<> send_before(std::uint64_t id, ByteView payload, const Deadline& deadline);
  Reply<Message> receive_message(const Deadline& deadline, std::uint32_t most,
                                 ChannelError too_long);
  // The next message, which must answer `id`.
  Reply<Message> receive_reply(std::uint64_t id, const Deadline& deadline,
                               std::uint32_t most = ANY_LENGTH);
  Reply<Message> ask(std::uint64_t id, ByteView question, std::uint32_t most);
  // The same, and while the peer says that the question waits for its turn, goes on waiting.
  Reply<Message> receive_unheld(std::uint64_t id, const Deadline& deadline, std::uint32_t most);
  Reply<Busy> decode_busy(ByteView payload, std::uint8_t kind) const;

  Reply<FetchedBody> receive_body(std::uint64_t id, const ledger::Header& header,
                                  const Deadline& deadline, const BodyClaim* claim,
                                  const Progress& progress);
  // Takes place and bytes for an upload, or tells the peer to come back later.
  struct Upload {
    std::optional<Uploads::Permit> permit;
    UploadCharge charge;
  };
  Reply<std::optional<Upload>> admit_upload(std::uint64_t id, std::uint64_t height,
                                            std::uint8_t kind, std::uint64_t bytes,
                                            const Deadline& deadline);
  Reply<> send_descriptor(std::uint64_t id, std::uint64_t length, ByteView descriptor,
                          std::uint32_t pieces, const Deadline& deadline);
  Reply<Metadata> receive_metadata(std::uint64_t id, const ledger::Header& header,
                                   std::optional<std::uint64_t> length, bool may_stream,
                                   const BodyClaim& claim, const Deadline& deadline);
  // With an offer it is accepted, without one the peer is asked.
  Reply<Metadata> exchange_metadata(std::uint64_t id, const ledger::Header& header,
                                    const OfferMessage* offer,
                                    propagation::DescriptorLedger& ledger, const BodyClaim& claim);
  Reply<> receive_pieces(std::uint64_t id, std::span<const propagation::Request> batch,
                         const propagation::SharedTransfer& transfer, const BodyClaim& claim,
                         const propagation::Transfer::BatchIo& io, const PieceReport& report,
                         SourceProbe* probe, std::uint64_t& uncounted, propagation::BatchEnd& end);
  Reply<Answer<BootstrapChunk>> receive_chunk(
      std::uint64_t id, ByteView question, std::uint32_t data_length, const Deadline& deadline,
      const std::function<std::optional<bootstrap::Chunk>(ByteView)>& decode);
  Reply<> send_bootstrap_payload(std::uint64_t id, std::uint8_t kind, ByteView head, ByteView data);

  Session session_;
  PeerChain chain_;
  std::uint64_t session_value_;
  std::optional<bool> exact_blocks_;
  std::optional<bool> lanes_;
  std::optional<bool> propagation_;
  std::optional<std::uint32_t> features_;
  std::optional<std::uint32_t> advertised_;  // features that this side offered
  bool block_only_ = false;

  std::optional<Uploads> uploads_;
  Cancellation uploads_cancelled_;
  struct BusyNote {
    Id subject;
    Instant until;
  };
  std::optional<BusyNote> busy_;
  ledger::FetchTiming timing_;
  std::uint64_t fetches_ = 0;
};

}  // namespace korvane::peers
