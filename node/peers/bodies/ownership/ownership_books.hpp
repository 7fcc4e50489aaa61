#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "foundation/concurrency/limits/cancellation.hpp"
#include "foundation/concurrency/threads/guarded.hpp"
#include "node/peers/bodies/ownership/body_ownership.hpp"

// What the registry keeps about bodies and their downloads. Only registry and leases use it.
namespace korvane::peers::body_ownership {

// Of one window, which lasts an hour. Full blocks of our own chain take 5 GB; the rest is for
// catching up and for other branches.
inline constexpr std::uint64_t MOST_QUERIES = 16'384;
inline constexpr std::uint64_t MOST_WIRE_BYTES = std::uint64_t{1} << 36;
// Of one body: for its descriptor and a batch from each of three sources, and as much again,
// because others take over what a source has left.
inline constexpr std::uint64_t QUERIES_EACH = 8;
inline constexpr std::size_t MOST_RELIABLE = 64;

struct Decision {
  std::uint64_t sequence = 0;
  std::string_view phase;
  Outcome code = Outcome::granted;
  std::uint64_t account = 0;
  std::optional<std::uint64_t> generation;
  std::uint64_t queries = 0;
  std::uint64_t window_queries = 0;
  std::uint64_t age_ms = 0;
  std::uint64_t remaining_ms = 0;
  bool terminal = false;
};

struct LeaseRecord {
  Instant started;
  std::optional<Instant> progressed;
  Cancellation cancel;
  std::uint64_t scope_id = 0;
  std::uint64_t generation = 0;
  Id source;
  std::size_t ordinal = 0;  // from 1
  std::uint64_t received = 0;
  std::optional<std::uint64_t> total;
  bool pieces = false;
  bool decoded = false;
  std::uint64_t queries_before = 0;  // of the entry
};

struct SourceSlot {
  Id source;
  std::uint64_t generation = 0;
  bool failed = false;
  bool unused = false;  // what it has sent, for which it is not to blame
};

struct ScopeState {
  ScopeState(std::uint64_t number, Instant end, bool for_bootstrap, Budget::Reservation paid)
      : id(number), deadline(end), bootstrap(for_bootstrap), book(std::move(paid)) {}

  std::uint64_t id;
  Instant deadline;
  bool bootstrap;
  Budget::Reservation book;
  std::atomic<bool> closed = false;

  bool is_closed() const { return closed.load(std::memory_order_acquire); }
};

// What is kept of a body until it is authorised again. Then all of it begins anew.
struct Attempt {
  Instant authorized_at;
  Instant deadline;  // only ever moves earlier
  std::weak_ptr<ScopeState> scope;
  std::uint64_t scope_id = 0;
  std::optional<std::uint64_t> window_identity;
  std::array<std::optional<SourceSlot>, 4> sources;
  std::uint64_t query_count = 0;
  std::optional<Decision> last_decision;
  bool terminal = false;
  bool claimed = false;
  bool source_failed = false;
  std::uint32_t times_unused = 0;  // that a lease has ended so
  std::optional<Instant> put_off_until;
};

struct Entry : Attempt {
  std::array<std::optional<Instant>, 8> history;  // of renewals
  Budget::Reservation book;
  std::optional<LeaseRecord> lease;
  bool bootstrap = false;
  std::uint64_t account = 0;
  std::uint64_t pins = 0;
  std::uint32_t retries = 0;
  std::optional<Instant> kept_until;  // for a reliable source that has asked for it

  bool idle() const { return !lease && pins == 0; }
  bool may_retry(Instant now) const;
  bool may_return(Instant now) const;
  bool forgettable(Instant now) const;
  // The lease ends in vain, for which its sources are not to blame.
  void put_off(Instant now);
  // The place in the history that a renewal may take.
  std::optional<Instant>* free_renewal(Instant now);

  const SourceSlot* slot_of(const Id& source, std::uint64_t generation) const;
  bool uses_source(const Id& source) const;
  bool used_before(const Id& source, std::uint64_t generation) const;
  // The place of a source that was not asked yet. The lease's own source always has one: nobody
  // else may take the place that the lease is numbered after.
  std::optional<SourceSlot>* free_slot(const Id& source);

 private:
  std::size_t recent_authorizations(Instant now) const;
  bool retains_retry_history(Instant now) const;
};

struct Wire {
  std::uint64_t charged = 0;
  std::uint64_t reserved = 0;
  std::uint64_t maximum = MOST_WIRE_BYTES;
};

struct Window {
  std::uint64_t identity = 0;
  std::uint64_t queries = 0;
  std::uint64_t query_limit = MOST_QUERIES;
  Wire wire;
  Instant end;
};

// What leaves the registry. It frees budget, which has a lock of its own, so it is destroyed after
// the registry has been unlocked: declare it before the lock.
using Removed = std::vector<std::map<Key, Entry>::node_type>;

struct Records {
  std::map<Key, Entry> entries;
  std::uint64_t last_generation = 0;
  std::uint64_t decision_sequence = 0;
  std::uint64_t last_account = 0;
  std::uint64_t last_scope = 0;
  std::uint64_t active_leases = 0;
  std::uint64_t queries = 0;
  Wire wire;
  std::size_t most_entries = 2048;
  std::optional<Window> window;
  bool mesh_source_limit = false;
  std::deque<Id> reliable_sources;  // the latest last

  std::uint64_t& queries_in_force() { return window ? window->queries : queries; }
  std::uint64_t query_limit() const { return window ? window->query_limit : MOST_QUERIES; }
  Wire& wire_in_force() { return window ? window->wire : wire; }

  Entry* find(const Key& key);
  // As it was authorised; a renewal gives it another account.
  Entry* find(const Key& key, std::uint64_t account);
  bool source_has_room(const Id& source) const;
  bool reliable(const Id& source) const;
  // What strangers have used up does not count for a reliable source.
  std::uint64_t queries_for(const Id& source) const {
    return reliable(source) ? 2 * QUERIES_EACH : QUERIES_EACH;
  }
  // Makes room: nobody needs the records of bodies that have arrived.
  void forget_arrived(Removed& removed);
  // Notes the decision and returns it.
  Outcome decide(const Key& key, std::string_view phase, Outcome code, Instant now);
};

struct Registry::State {
  explicit State(Budget given) : budget(std::move(given)) {}

  OwnershipResult<Guarded<Records>::Lock> lock() {
    return or_error(records.lock(text(Outcome::unavailable)), Outcome::unavailable);
  }

  const Budget budget;
  Guarded<Records> records;
};

// Keeps the entry of an authorised body.
struct Pin {
  Pin(Registry from, std::shared_ptr<ScopeState> group, const Key& body, std::uint64_t number,
      Budget::Reservation paid)
      : registry(std::move(from)),
        scope(std::move(group)),
        key(body),
        account(number),
        book(std::move(paid)) {}
  ~Pin();

  Registry registry;
  std::shared_ptr<ScopeState> scope;
  Key key;
  std::uint64_t account;
  Budget::Reservation book;
};

}  // namespace korvane::peers::body_ownership
