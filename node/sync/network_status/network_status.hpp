#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "foundation/concurrency/threads/guarded.hpp"
#include "foundation/concurrency/time/instant.hpp"
#include "node/mesh/discovery/guard.hpp"
#include "node/peers/messages/control_messages.hpp"
#include "node/sync/network_status/peer_readiness.hpp"

namespace korvane::sync {

using Head = peers::BlockPosition;

// Who delivers bodies on which connection, at one moment. Compared with an earlier one it tells
// whether another connection of the same peer has taken its place.
struct BodyLaneSource {
  Id peer;
  std::uint64_t lane = 0;              // the value of its session
  std::optional<std::uint64_t> epoch;  // of a mesh peer that nobody has vouched for: his session

  bool operator==(const BodyLaneSource&) const = default;
};

// What the threads of the network know of each other: one record for each session with a peer. Its
// lock, the connection registry lock, is held only to look something up or to write it down.
class NetworkStatus {
 public:
  // `inbound` is how many mesh peers may come; none: the node takes part in no mesh.
  explicit NetworkStatus(std::set<Id> pinned, std::optional<std::size_t> inbound = {})
      : pinned_(std::move(pinned)), inbound_(inbound) {}

  // The place of a running session. It is free again when this is destroyed.
  class Connected {
   public:
    Connected(Connected&& other) noexcept
        : status_(std::exchange(other.status_, nullptr)), peer_(other.peer_) {}
    Connected& operator=(Connected&&) = delete;
    ~Connected();

   private:
    friend class NetworkStatus;
    Connected(NetworkStatus& status, const Id& peer) : status_(&status), peer_(peer) {}

    NetworkStatus* status_;
    Id peer_;
  };
  // Refused if there is a session with the peer already, or no room for another one.
  struct Newcomer {
    Id peer;
    bool initiator = false;                     // this node has dialled
    std::optional<std::uint16_t> mesh_version;  // of a mesh session
    bool seed = false;
  };
  Result<Connected> admit(const Newcomer& newcomer);
  Result<Connected> admit(const Id& peer, bool initiator) { return admit({peer, initiator}); }
  Result<bool> has_session(const Id& peer);

  // A round with the peer is over, in which so many blocks came or went. `head` is what both had at
  // its end, if that was the same.
  Result<> complete_round(const Id& peer, std::uint32_t blocks, const std::optional<Head>& head);
  // The peer can have lanes beside this session. `features` are those agreed on. `capable`: he
  // said so when this node asked, and this node opens them.
  Result<> enable_lanes(const Id& peer, std::uint64_t session, std::uint32_t features,
                        bool capable);
  // How a connection, or the attempt to make one, has ended.
  void note_exit(std::string code);
  // A lane has ended, and not in order.
  void note_failed_lane(std::string reason);

  // What is remembered of the behaviour of mesh peers. It has a lock of its own.
  mesh::Guard& guard() { return guard_; }
  // A peer has sent something that he could know to be false.
  void invalid_mesh_data(const Id& peer);

  // Lanes: further connections of a peer that has a session.

  struct LaneParent {
    std::uint64_t session = 0;
    std::uint32_t features = 0;

    bool operator==(const LaneParent&) const = default;
  };
  Result<std::optional<LaneParent>> lane_parent(const Id& peer);
  // To whom this node can open a lane of this kind.
  Result<std::vector<Id>> without_lane(peers::LaneKind kind);
  // The number of the new lane; nothing if there is no room for it.
  Result<std::optional<std::uint64_t>> admit_lane_with_role(const Id& peer, peers::LaneKind kind,
                                                            bool dialled);
  // False if the peer's session is another one by now.
  Result<bool> register_body_session(const Id& peer, std::uint64_t parent, std::uint64_t lane);
  void release_lane(const Id& peer, peers::LaneKind kind, std::uint64_t lane);
  // All that deliver bodies.
  Result<std::set<Id>> body_sources();
  // Nothing if the lane is not the peer's any more.
  Result<std::optional<BodyLaneSource>> current_body_source(const Id& peer, std::uint64_t lane,
                                                            bool mesh);
  // Of mesh peers that nobody has vouched for.
  Result<std::map<Id, BodyLaneSource>> ordinary_body_sessions();
  // The place of a connection that carries blocks only, until it is destroyed. Few of them fit
  // beside the sessions.
  class BlockOnlySlot {
   public:
    BlockOnlySlot(BlockOnlySlot&& other) noexcept
        : status_(std::exchange(other.status_, nullptr)), peer_(other.peer_) {}
    BlockOnlySlot& operator=(BlockOnlySlot&&) = delete;
    ~BlockOnlySlot();

   private:
    friend class NetworkStatus;
    BlockOnlySlot(NetworkStatus& status, const Id& peer) : status_(&status), peer_(peer) {}

    NetworkStatus* status_;
    Id peer_;
  };
  Result<BlockOnlySlot> admit_block_only(const Id& peer, bool outbound);
  // Mesh peers that get new blocks without asking, the fastest first.
  Result<std::vector<Id>> direct_push_peers(Instant now);

  struct Snapshot {
    std::size_t header_lanes = 0;
    std::size_t body_lanes = 0;
    std::size_t connections = 0;
    std::size_t inbound_connections = 0;
    std::uint64_t completed_rounds = 0;
    std::optional<std::chrono::nanoseconds> last_completed_round_age;
    std::optional<std::string> last_exit;
    std::uint64_t failed_lanes = 0;
    std::optional<std::string> last_lane_failure;
  };
  Result<Snapshot> snapshot();
  // `local` is the newest block of this node.
  Result<PeerReadiness> readiness_at(const Head& local, Instant now);
  Result<bool> ready_at(const Head& local);

 private:
  struct Connection {
    bool initiator = false;
    bool seed = false;
    std::uint8_t renewal_level = 0;              // not 0: a mesh session that can be renewed
    std::optional<std::uint32_t> mesh_features;  // known once there can be lanes
    std::uint64_t session_value = 0;
    bool lane_capable = false;
    std::optional<Instant> last_complete;
    bool caught_up = false;  // the last round moved less than it could
    std::optional<Head> completed_head;
  };
  struct Evidence {
    Instant at;
    Head head;
  };
  struct Records {
    std::map<Id, Connection> connections;
    std::set<std::pair<Id, peers::LaneKind>> lanes;
    struct BodySession {
      std::uint64_t parent = 0;
      std::uint64_t lane = 0;
    };
    std::map<Id, BodySession> body_sessions;
    std::map<Id, bool> block_only;  // whether this node has dialled
    std::uint64_t last_ordinal = 0;
    std::uint64_t failed_lanes = 0;
    std::optional<std::string> last_lane_failure;
    std::uint64_t completed_rounds = 0;
    std::optional<Evidence> round_evidence;  // of the last round that ended with equal heads
    std::optional<std::string> last_exit;
  };

  bool vouched_for(const Id& peer, const Connection& connection) const {
    return connection.seed || pinned_.contains(peer);
  }
  // The connection of a peer whose body lane belongs to it.
  const Connection* body_parent(const Records& records, const Id& peer) const;

  const std::set<Id> pinned_;
  const std::optional<std::size_t> inbound_;
  Guarded<Records> records_;
  mesh::Guard guard_;
};

}  // namespace korvane::sync
