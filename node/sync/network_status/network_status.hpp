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

// What the threads of the network know of each other: one record for each session with a peer. Its
// lock, the connection registry lock, is held only to look something up or to write it down.
class NetworkStatus {
 public:
  explicit NetworkStatus(std::set<Id> pinned) : pinned_(std::move(pinned)) {}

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
  Result<Connected> admit(const Id& peer, bool initiator);
  Result<bool> has_session(const Id& peer);

  // A round with the peer is over, in which so many blocks came or went. `head` is what both had at
  // its end, if that was the same.
  Result<> complete_round(const Id& peer, std::uint32_t blocks, const std::optional<Head>& head);
  // How a connection, or the attempt to make one, has ended.
  void note_exit(std::string code);

  // What is remembered of the behaviour of mesh peers. It has a lock of its own.
  mesh::Guard& guard() { return guard_; }
  // A peer has sent something that he could know to be false.
  void invalid_mesh_data(const Id& peer);

  struct Snapshot {
    std::size_t connections = 0;
    std::size_t inbound_connections = 0;
    std::uint64_t completed_rounds = 0;
    std::optional<std::chrono::nanoseconds> last_completed_round_age;
    std::optional<std::string> last_exit;
  };
  Result<Snapshot> snapshot();
  // `local` is the newest block of this node.
  Result<PeerReadiness> readiness_at(const Head& local, Instant now);
  Result<bool> ready_at(const Head& local);

 private:
  struct Connection {
    bool initiator = false;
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
    std::uint64_t completed_rounds = 0;
    std::optional<Evidence> round_evidence;  // of the last round that ended with equal heads
    std::optional<std::string> last_exit;
  };

  const std::set<Id> pinned_;
  Guarded<Records> records_;
  mesh::Guard guard_;
};

}  // namespace korvane::sync
