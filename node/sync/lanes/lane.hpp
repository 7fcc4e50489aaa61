#pragma once

#include "node/sync/downloads/transfers.hpp"
#include "node/sync/lanes/relay.hpp"

namespace korvane::sync {

// What the lanes of a node work on. All of it outlives them.
struct LaneContext {
  Guarded<chain_driver::Driver>& driver;
  Hub& hub;
  body_admission::Queue& decoded;
  ConnectionRegistry& registry;
  Transfers& transfers;
  const Relay& relay;
  service_files::Recorder& events;
  std::shared_ptr<peers::propagation::PieceLists> piece_lists;
  std::uint8_t role = 0;  // of this node
};

// A further connection of two nodes that have a session, for one kind of traffic: headers, or
// bodies. So a new block does not wait behind other talk.
class Lane {
 public:
  Lane(peers::Peer& lane_peer, const LaneContext& context,
       const ConnectionRegistry::LaneParent& session, const Cancellation& over)
      : peer(lane_peer), node(context), parent(session), end(over) {}

  peers::Peer& peer;
  const LaneContext& node;
  const ConnectionRegistry::LaneParent parent;
  const Cancellation end;  // with the session or the node

  const Id& peer_id() const { return peer.fingerprint(); }
  bool mesh() const { return peer.settings.mesh_version.has_value(); }
  // Whether this node streams bodies to the peer, and he takes them.
  bool streams() const { return peer.facts.propagation.value_or(false) && peer.settings.streams; }
  // Whether another step may begin.
  Result<bool> goes_on() const;
  // Between two steps, until there is something new.
  void pause();

  // As which the peer delivers bodies on this lane. Fails once another lane has taken its place.
  Result<BodyLaneSource> source() const;
  // The same, and it must still be the one from before.
  Result<> require(const BodyLaneSource& before, std::string_view changed) const;
  // The deadline, which also ends once that is not so. For use while the lane lives.
  Deadline while_current(const Deadline& deadline, const BodyLaneSource& before) const;

 private:
  std::uint64_t heard_ = 0;  // of the hub's news
};

// Ends in order: because the node stops, the session has gone, or the connection is worn out.
Result<> run_header_lane(Lane& lane, bool initiator);
Result<> run_body_lane(Lane& lane, bool initiator);

// What a body lane does. Each says whether it has used the turn.

// What a source has delivered to one body so far.
struct Delivered {
  std::uint64_t bytes = 0;
  std::uint64_t bad_pieces = 0;
};
Result<Delivered> delivered(const Job& job, const Id& source);

// Asks for pieces of a body that others describe or deliver too.
Result<bool> pull_batch(Lane& lane, std::uint64_t request);
// Offers a body that the peer should have, and sends it if he wants it.
Result<bool> offer_body(Lane& lane, std::uint64_t request);

// Answers what a peer asks about pieces, or takes the body that he offers.
struct PieceRequest {
  std::uint64_t id = 0;
  std::uint64_t received_bytes = 0;  // for it, on the wire
};
Result<> serve_pieces(Lane& lane, const PieceRequest& request,
                      const peers::MetadataRequest& wanted);
Result<> serve_pieces(Lane& lane, const PieceRequest& request,
                      const peers::propagation::Query& wanted);
Result<> take_offer(Lane& lane, const PieceRequest& request, const peers::OfferMessage& offer);

}  // namespace korvane::sync
