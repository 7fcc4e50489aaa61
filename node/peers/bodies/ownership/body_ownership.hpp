#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string_view>
#include <vector>

#include "foundation/concurrency/limits/budget.hpp"
#include "foundation/concurrency/time/instant.hpp"
#include "foundation/values/json/value.hpp"
#include "node/identity/peer_binding.hpp"

// Who may download which block body, from whom and how often. A body is first authorised, then
// claimed for one source at a time; the holder of the claim asks that source and others for it.
// Everything that is kept about a body is paid from the byte budget.
namespace korvane::peers::body_ownership {

// What became of a request to the registry. Other code passes the numbers on.
enum class [[nodiscard]] Outcome : std::uint8_t {
  busy = 0,                     // somebody else downloads the body
  expired = 1,                  // too late, cancelled, or the body is there already
  capacity = 2,                 // a limit, or no memory
  source_used = 3,              // this source had its chance
  unused_source_preferred = 4,  // a better source was not asked yet
  query_limit = 5,
  unavailable = 6,  // does not fit what the registry knows
  granted = 255,
};
std::string_view text(Outcome outcome);

// Names a body. Its order is that of the members.
struct Key {
  identity::PeerBinding binding;
  std::uint64_t height = 0;
  Id block_id;

  auto operator<=>(const Key&) const = default;
};

template <class T>
using OwnershipResult = std::expected<T, Outcome>;

struct WireUsage {
  std::uint64_t charged = 0;
  std::uint64_t reserved = 0;  // part of what is charged, of reads and writes that still run
  std::uint64_t maximum = 0;
};

class Scope;
class Authorization;
class Lease;
class WireAccount;
struct ScopeState;
struct Pin;

// The one registry of a node. Copies share it. No function takes another lock while it holds the
// registry's.
class Registry {
 public:
  explicit Registry(const Budget& budget);

  // Downloads of a running node belong to a window that limits them together. The first scope opens
  // it; it is renewed by `advance_window` and never closes. `identity` is any number but 0.
  OwnershipResult<Scope> resident_scope(std::uint64_t identity, Instant now, Instant end) const;
  Outcome advance_window(std::uint64_t old_identity, std::uint64_t new_identity, Instant now,
                         Instant end) const;
  // For a node that has no chain yet: without a window, all until one deadline.
  OwnershipResult<Scope> bootstrap_scope(Instant now, Instant deadline) const;

  // Lasts at most LONGEST_BODY_TIME. A body that did not arrive can be authorised again after a
  // pause, which grows from 15 seconds to 120, and at most eight times an hour. So can one that has
  // arrived, without a pause, if the caller has seen that it is `gone` again.
  OwnershipResult<Authorization> authorize(const Scope& scope, const Key& key, Instant now,
                                           Instant deadline, bool gone = false) const;
  // Whoever asks while another holds the body is refused, but may end a download that stands still.
  // `pieces` says that the source and this node exchange bodies in pieces; a body that failed that
  // way is only fetched whole until it is authorised again. A source that failed gets a second
  // chance once all `preferred` ones have had their first.
  //
  // Strangers may claim a body and bring nothing, one after the other. So a reliable source need
  // not wait long for one of them, comes next, and finds a place when they have used up all.
  OwnershipResult<Lease> claim(const Authorization& authorization, const Id& source, bool pieces,
                               Instant now, std::span<const Id> preferred = {}) const;

  // The body has arrived, by whatever way. Ends a download of it that still runs, also one whose
  // pieces are being passed on: such a forwarding's candidate must have been marked BEGUN and
  // COMPLETED before, or CLOSED if the block is refused. Whether the body was known.
  std::expected<bool, Outcome> accepted(const Key& key) const;

  // Whose bodies are on their way, or are being taken into the chain.
  std::set<Id> sources() const;

  // Reliable is who has brought a body, or was chosen by this node, and has kept nobody waiting
  // since.
  std::vector<Id> reliable_sources() const;
  void note_reliable(const Id& source) const;
  void note_unreliable(const Id& source) const;

  // Limits only ever fall.
  Outcome restrict_wire(const Scope& scope, std::uint64_t bytes) const;
  Outcome restrict_limits(const Scope& scope, std::size_t entries, std::uint64_t queries) const;
  // From now on no source serves more than 16 bodies at once.
  Outcome enable_mesh_source_limit() const;

  std::optional<WireUsage> wire_usage() const;
  // The last decision about any body, for the status of the node; nothing before the first.
  std::optional<JsonValue> diagnostic() const;

  const Budget& budget() const;
  bool operator==(const Registry&) const = default;

 private:
  friend class Scope;
  friend class Authorization;
  friend class Lease;
  friend class WireAccount;
  friend struct Pin;
  struct State;
  std::shared_ptr<State> state_;
};

// Groups downloads, so that they can end together. Copies share it.
class Scope {
 public:
  // Ends every download of the scope and lets no other begin.
  void close() const;

 private:
  friend class Registry;
  Scope(Registry registry, std::shared_ptr<ScopeState> state)
      : registry_(std::move(registry)), state_(std::move(state)) {}

  Registry registry_;
  std::shared_ptr<ScopeState> state_;
};

// The right to download one body. Copies share it; the registry may forget the body when the last
// one is gone.
class Authorization {
 public:
  const Key& key() const;
  // Nobody may be asked any more for this body, or for any body in this window.
  bool query_budget_exhausted() const;

 private:
  friend class Registry;
  friend class Lease;
  friend class WireAccount;
  explicit Authorization(std::shared_ptr<Pin> pin) : pin_(std::move(pin)) {}

  std::shared_ptr<Pin> pin_;
};

}  // namespace korvane::peers::body_ownership
