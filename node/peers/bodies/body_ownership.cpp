#include "node/peers/bodies/body_ownership.hpp"

#include <algorithm>
#include <array>
#include <atomic>
#include <map>
#include <utility>
#include <vector>

#include "foundation/concurrency/threads/guarded.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::peers::body_ownership {

namespace {

using std::chrono::seconds;

constexpr std::size_t MOST_ENTRIES = 2048;
constexpr std::uint64_t MOST_LEASES = 32;
// Of one window, which lasts an hour. Full blocks of our own chain take 5 GB; the rest is for
// catching up and for other branches.
constexpr std::uint64_t MOST_QUERIES = 16'384;
constexpr std::uint64_t MOST_WIRE_BYTES = std::uint64_t{1} << 36;
constexpr std::uint64_t QUERIES_EACH = 4;
constexpr std::size_t BODIES_PER_SOURCE = 16;  // with the limit for mesh sources
constexpr seconds LONGEST_AUTHORIZATION{180};
constexpr seconds STANDSTILL{30};  // after which others may take a download over
constexpr seconds HISTORY{3600};

// What the records of the registry take, paid from the byte budget.
constexpr std::uint64_t ENTRY_BYTES = 13312;
constexpr std::uint64_t PIN_BYTES = 240;
constexpr std::uint64_t SCOPE_BYTES = 120;

constexpr std::string_view UNAVAILABLE = "unavailable";

// The number behind `last`, which it becomes. Nothing when the numbers have run out.
std::optional<std::uint64_t> take_next(std::uint64_t& last) {
  const auto next = checked_add(last, 1);
  if (next) last = *next;
  return next;
}

std::uint64_t milliseconds(std::chrono::nanoseconds time) {
  return static_cast<std::uint64_t>(
      std::chrono::duration_cast<std::chrono::milliseconds>(time).count());
}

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
};

struct SourceSlot {
  Id source;
  std::uint64_t generation = 0;
  bool failed = false;
};

}  // namespace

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

namespace {

struct Entry {
  std::optional<Decision> last_decision;
  Instant authorized_at;
  Instant deadline;  // only ever moves earlier while an authorisation lasts
  std::array<std::optional<Instant>, 8> history;  // of renewals
  std::array<std::optional<SourceSlot>, 4> sources;
  Budget::Reservation book;
  std::optional<LeaseRecord> lease;
  std::weak_ptr<ScopeState> scope;
  std::uint64_t scope_id = 0;
  bool bootstrap = false;
  std::uint64_t account = 0;
  std::optional<std::uint64_t> window_identity;
  std::uint64_t pins = 0;
  std::uint32_t retries = 0;
  bool terminal = false;
  bool claimed = false;
  bool source_failed = false;
  std::uint64_t query_count = 0;

  bool idle() const { return !lease && pins == 0; }

  std::size_t recent_authorizations(Instant now) const {
    return static_cast<std::size_t>(std::ranges::count_if(
        history, [now](const auto& at) { return at && elapsed(*at, now) < HISTORY; }));
  }

  bool may_retry(Instant now) const {
    const seconds pause = seconds(15) * (1 << std::min(retries, 3u));
    return !bootstrap && !terminal && idle() && now >= deadline && now - deadline >= pause &&
           recent_authorizations(now) < history.size();
  }

  bool retains_retry_history(Instant now) const {
    return (!bootstrap && !terminal && elapsed(deadline, now) < HISTORY) ||
           recent_authorizations(now) > 0;
  }

  bool forgettable(Instant now) const {
    return idle() && now >= deadline && !retains_retry_history(now);
  }

  const SourceSlot* slot_of(const Id& source, std::uint64_t generation) const {
    for (const auto& slot : sources) {
      if (slot && slot->source == source && slot->generation == generation) return &*slot;
    }
    return nullptr;
  }

  bool uses_source(const Id& source) const {
    return lease && (lease->source == source || slot_of(source, lease->generation) != nullptr);
  }

  bool used_before(const Id& source, std::uint64_t generation) const {
    return std::ranges::any_of(sources, [&](const auto& slot) {
      return slot && slot->source == source && slot->generation != generation;
    });
  }

  // The place of a source that was not asked yet. The lease's own source always has one: nobody
  // else may take the place that the lease is numbered after.
  std::optional<SourceSlot>* free_slot(const Id& source) {
    for (std::size_t i = 0; i < sources.size(); ++i) {
      if (!sources[i] && (i + 1 != lease->ordinal || source == lease->source)) return &sources[i];
    }
    return nullptr;
  }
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

struct Records {
  std::map<Key, Entry> entries;
  std::uint64_t last_generation = 0;
  std::uint64_t decision_sequence = 0;
  std::uint64_t last_account = 0;
  std::uint64_t last_scope = 0;
  std::uint64_t active_leases = 0;
  std::uint64_t queries = 0;
  Wire wire;
  std::size_t most_entries = MOST_ENTRIES;
  std::optional<Window> window;
  bool mesh_source_limit = false;

  std::uint64_t& queries_in_force() { return window ? window->queries : queries; }
  std::uint64_t query_limit() const { return window ? window->query_limit : MOST_QUERIES; }
  Wire& wire_in_force() { return window ? window->wire : wire; }

  Entry* find(const Key& key) {
    const auto found = entries.find(key);
    return found == entries.end() ? nullptr : &found->second;
  }
  // As it was authorised; a renewal gives it another account.
  Entry* find(const Key& key, std::uint64_t account) {
    Entry* const entry = find(key);
    return entry != nullptr && entry->account == account ? entry : nullptr;
  }

  bool source_has_room(const Id& source) const {
    if (!mesh_source_limit) return true;
    return std::ranges::count_if(entries, [&](const auto& entry) {
             return entry.second.uses_source(source);
           }) < static_cast<std::ptrdiff_t>(BODIES_PER_SOURCE);
  }

  // Nobody needs these any more.
  void forget_arrived(Instant now, std::vector<std::map<Key, Entry>::node_type>& removed) {
    for (auto entry = entries.begin(); entry != entries.end();) {
      const auto next = std::next(entry);
      const Entry& body = entry->second;
      if (body.terminal && body.idle() && now >= body.deadline) {
        removed.push_back(entries.extract(entry));
      }
      entry = next;
    }
  }

  Outcome decide(const Key& key, std::string_view phase, Outcome code, Instant now) {
    decision_sequence = saturating_add(decision_sequence, 1);
    if (Entry* const entry = find(key)) {
      entry->last_decision =
          Decision{decision_sequence,
                   phase,
                   code,
                   entry->account,
                   entry->lease ? std::optional(entry->lease->generation) : std::nullopt,
                   entry->query_count,
                   queries_in_force(),
                   milliseconds(elapsed(entry->authorized_at, now)),
                   milliseconds(elapsed(now, entry->deadline)),
                   entry->terminal};
    }
    return code;
  }
};

// What leaves the registry. It frees budget, which has a lock of its own, so it is destroyed after
// the registry has been unlocked: declare it before the lock.
using Removed = std::vector<std::map<Key, Entry>::node_type>;

}  // namespace

struct Registry::State {
  explicit State(Budget given) : budget(std::move(given)) {}

  Granted<Guarded<Records>::Lock> lock() {
    return or_error(records.lock(UNAVAILABLE), Outcome::unavailable);
  }

  const Budget budget;
  Guarded<Records> records;
};

struct Pin {
  Pin(Registry from, std::shared_ptr<ScopeState> group, const Key& body, std::uint64_t number,
      Budget::Reservation paid)
      : registry(std::move(from)),
        scope(std::move(group)),
        key(body),
        account(number),
        book(std::move(paid)) {}
  ~Pin() {
    Removed removed;
    const auto records = registry.state_->records.lock_always();
    const auto found = records->entries.find(key);
    if (found == records->entries.end() || found->second.account != account) return;
    Entry& entry = found->second;
    entry.pins = saturating_sub(entry.pins, 1);
    if (entry.idle() && entry.query_count == 0 && !entry.claimed && !entry.terminal) {
      removed.push_back(records->entries.extract(found));
    }
  }

  Registry registry;
  std::shared_ptr<ScopeState> scope;
  Key key;
  std::uint64_t account;
  Budget::Reservation book;
};

std::string_view text(Outcome outcome) {
  switch (outcome) {
    case Outcome::busy:
      return "busy";
    case Outcome::expired:
      return "expired";
    case Outcome::capacity:
      return "capacity";
    case Outcome::source_used:
      return "source_used";
    case Outcome::unused_source_preferred:
      return "unused_source_preferred";
    case Outcome::query_limit:
      return "query_limit";
    case Outcome::unavailable:
      return UNAVAILABLE;
    case Outcome::granted:
      return "granted";
  }
  return {};
}

Registry::Registry(const Budget& budget) : state_(std::make_shared<State>(budget)) {}

const Budget& Registry::budget() const { return state_->budget; }

Granted<Scope> Registry::resident_scope(std::uint64_t identity, Instant now, Instant end) const {
  auto book = KORVANE_TRY(or_error(state_->budget.reserve(SCOPE_BYTES), Outcome::capacity));
  const auto records = KORVANE_TRY(state_->lock());
  if (identity == 0 || now >= end) return std::unexpected(Outcome::expired);
  if (!records->window) {
    records->window = Window{identity, records->queries, MOST_QUERIES, records->wire, end};
  }
  if (records->window->identity != identity) return std::unexpected(Outcome::unavailable);
  const auto id = take_next(records->last_scope);
  if (!id) return std::unexpected(Outcome::unavailable);
  return Scope(*this, std::make_shared<ScopeState>(*id, end, false, std::move(book)));
}

Granted<Scope> Registry::bootstrap_scope(Instant now, Instant deadline) const {
  auto book = KORVANE_TRY(or_error(state_->budget.reserve(SCOPE_BYTES), Outcome::capacity));
  const auto records = KORVANE_TRY(state_->lock());
  if (now >= deadline) return std::unexpected(Outcome::expired);
  const auto id = take_next(records->last_scope);
  if (!id) return std::unexpected(Outcome::unavailable);
  return Scope(*this, std::make_shared<ScopeState>(*id, deadline, true, std::move(book)));
}

Outcome Registry::advance_window(std::uint64_t old_identity, std::uint64_t new_identity,
                                 Instant now, Instant end) const {
  Removed removed;
  const auto locked = state_->lock();
  if (!locked) return locked.error();
  Records& records = **locked;
  auto& window = records.window;
  if (!window || window->identity != old_identity || new_identity == 0 ||
      new_identity == old_identity || now >= end) {
    return Outcome::unavailable;
  }
  window->identity = new_identity;
  window->end = end;
  window->queries = 0;
  window->wire.charged = window->wire.reserved;
  records.queries = 0;
  records.wire.charged = records.wire.reserved = window->wire.reserved;
  for (auto entry = records.entries.begin(); entry != records.entries.end();) {
    const auto next = std::next(entry);
    if (entry->second.forgettable(now)) removed.push_back(records.entries.extract(entry));
    entry = next;
  }
  return Outcome::granted;
}

Granted<Authorization> Registry::authorize(const Scope& scope, const Key& key, Instant now,
                                           Instant deadline) const {
  auto book = KORVANE_TRY(or_error(state_->budget.reserve(ENTRY_BYTES), Outcome::capacity));
  auto pin_book = KORVANE_TRY(or_error(state_->budget.reserve(PIN_BYTES), Outcome::capacity));
  Removed removed;
  std::shared_ptr<Pin> pin;  // takes the lock when it goes
  const auto locked = KORVANE_TRY(state_->lock());
  Records& records = *locked;
  const ScopeState& group = *scope.state_;

  const auto decided = [&]() -> Outcome {
    if (scope.registry_ != *this || group.is_closed()) return Outcome::unavailable;
    std::optional<std::uint64_t> window_identity;
    if (records.window) window_identity = records.window->identity;
    if (group.bootstrap) {
      deadline = std::min(deadline, group.deadline);
    } else {
      if (!records.window) return Outcome::unavailable;
      if (now >= records.window->end) return Outcome::expired;
    }
    if (now >= deadline) return Outcome::expired;
    const bool too_long = deadline - now > LONGEST_AUTHORIZATION;

    auto found = records.entries.find(key);
    if (found != records.entries.end() && !group.bootstrap && found->second.may_retry(now)) {
      Entry& entry = found->second;
      if (too_long) return Outcome::expired;
      const auto place = std::ranges::find_if(
          entry.history, [now](const auto& at) { return !at || elapsed(*at, now) >= HISTORY; });
      const auto account = take_next(records.last_account);
      if (!account || place == entry.history.end()) return Outcome::unavailable;
      *place = now;
      entry.retries = saturating_add(entry.retries, 1);
      entry.account = *account;
      entry.window_identity = window_identity;
      entry.scope = scope.state_;
      entry.scope_id = group.id;
      entry.authorized_at = now;
      entry.deadline = deadline;
      entry.sources = {};
      entry.query_count = 0;
      entry.last_decision.reset();
      entry.claimed = false;
      entry.source_failed = false;
    } else if (found != records.entries.end() && found->second.forgettable(now)) {
      const Entry& entry = found->second;
      const auto owner = entry.scope.lock();
      if (entry.window_identity != window_identity ||
          (group.bootstrap && entry.bootstrap && entry.scope_id != group.id &&
           (!owner || owner->is_closed()))) {
        removed.push_back(records.entries.extract(found));
        found = records.entries.end();
      }
    }
    if (found == records.entries.end()) {
      if (!group.bootstrap && too_long) return Outcome::expired;
      if (records.entries.size() >= records.most_entries) records.forget_arrived(now, removed);
      if (records.entries.size() >= records.most_entries) return Outcome::capacity;
      const auto account = take_next(records.last_account);
      if (!account) return Outcome::unavailable;
      found = records.entries.try_emplace(key).first;
      Entry& entry = found->second;
      entry.book = std::move(book);
      entry.authorized_at = now;
      entry.deadline = deadline;
      entry.scope = scope.state_;
      entry.scope_id = group.id;
      entry.bootstrap = group.bootstrap;
      entry.account = *account;
      entry.window_identity = window_identity;
    }
    Entry& entry = found->second;
    entry.deadline = std::min(entry.deadline, deadline);
    if (entry.terminal || now >= entry.deadline) return Outcome::expired;
    pin = std::make_shared<Pin>(*this, scope.state_, key, entry.account, std::move(pin_book));
    ++entry.pins;
    return Outcome::granted;
  }();
  if (records.decide(key, "authorize", decided, now) != Outcome::granted) {
    return std::unexpected(decided);
  }
  return Authorization(std::move(pin));
}

Granted<Lease> Registry::claim(const Authorization& authorization, const Id& source, bool pieces,
                               Instant now, std::span<const Id> preferred) const {
  const Pin& pin = *authorization.pin_;
  const auto locked = KORVANE_TRY(state_->lock());
  Records& records = *locked;
  Cancellation cancel;
  std::uint64_t number = 0;
  Instant deadline;

  const auto decided = [&]() -> Outcome {
    if (pin.registry != *this || pin.scope->is_closed()) return Outcome::unavailable;
    Entry* const entry = records.find(pin.key, pin.account);
    if (entry == nullptr) return Outcome::unavailable;
    if (entry->terminal || now >= entry->deadline) {
      if (entry->lease) entry->lease->cancel.cancel();
      return Outcome::expired;
    }
    if (pieces && entry->source_failed) return Outcome::source_used;

    const auto asked = [entry](const Id& who) {
      return std::ranges::any_of(entry->sources,
                                 [&](const auto& slot) { return slot && slot->source == who; });
    };
    if (asked(source)) {
      if (now - entry->authorized_at >= LONGEST_AUTHORIZATION) return Outcome::source_used;
      if (!entry->lease) {
        const auto last =
            std::find_if(entry->sources.rbegin(), entry->sources.rend(),
                         [&](const auto& slot) { return slot && slot->source == source; });
        if (!(*last)->failed) return Outcome::source_used;
        const bool better = std::ranges::any_of(
            preferred, [&](const Id& other) { return other != source && !asked(other); });
        if (better) return Outcome::unused_source_preferred;
      }
    }
    if (entry->query_count >= QUERIES_EACH) return Outcome::query_limit;

    if (entry->lease) {
      LeaseRecord& held = *entry->lease;
      const auto age = elapsed(held.started, now);
      if (!held.decoded && (held.source != source || held.pieces != pieces) && age >= STANDSTILL) {
        const bool still = elapsed(held.progressed.value_or(held.started), now) >= STANDSTILL;
        // At its pace so far it will not be done in time.
        const auto nanoseconds = [](std::chrono::nanoseconds time) {
          return static_cast<std::uint64_t>(time.count());
        };
        const std::uint64_t total = held.total.value_or(0);
        const bool late = held.received > 0 && held.received < total &&
                          U128{held.received} * nanoseconds(elapsed(now, entry->deadline)) <
                              U128{total - held.received} * nanoseconds(age);
        if (still || late) held.cancel.cancel();
      }
      return Outcome::busy;
    }

    const auto free = std::ranges::find_if(entry->sources, [](const auto& slot) { return !slot; });
    if (free == entry->sources.end() || records.active_leases >= MOST_LEASES ||
        !records.source_has_room(source)) {
      return Outcome::capacity;
    }
    const auto generation = take_next(records.last_generation);
    if (!generation) return Outcome::unavailable;
    LeaseRecord record;
    record.started = now;
    record.scope_id = pin.scope->id;
    record.generation = *generation;
    record.source = source;
    record.ordinal = static_cast<std::size_t>(free - entry->sources.begin()) + 1;
    record.pieces = pieces;
    record.cancel = cancel;
    number = *generation;
    deadline = entry->deadline;
    entry->lease = std::move(record);
    entry->claimed = true;
    ++records.active_leases;
    return Outcome::granted;
  }();
  if (records.decide(pin.key, "claim", decided, now) != Outcome::granted) {
    return std::unexpected(decided);
  }
  return Lease(authorization, cancel, deadline, number);
}

std::expected<bool, Outcome> Registry::accepted(const Key& key) const {
  const auto records = KORVANE_TRY(state_->lock());
  Entry* const entry = records->find(key);
  if (entry == nullptr) return false;
  entry->terminal = true;
  if (entry->lease) entry->lease->cancel.cancel();
  return true;
}

Outcome Registry::restrict_wire(const Scope& scope, std::uint64_t bytes) const {
  const auto locked = state_->lock();
  if (!locked) return locked.error();
  Records& records = **locked;
  if (bytes == 0 || scope.registry_ != *this || scope.state_->is_closed()) {
    return Outcome::unavailable;
  }
  records.wire.maximum = std::min(records.wire.maximum, bytes);
  if (records.window) {
    records.window->wire.maximum = std::min(records.window->wire.maximum, bytes);
  }
  return Outcome::granted;
}

Outcome Registry::restrict_limits(const Scope& scope, std::size_t entries,
                                  std::uint64_t queries) const {
  const auto locked = state_->lock();
  if (!locked) return locked.error();
  Records& records = **locked;
  if (entries == 0 || queries == 0 || scope.registry_ != *this || scope.state_->bootstrap) {
    return Outcome::unavailable;
  }
  records.most_entries = std::min(records.most_entries, entries);
  if (!records.window) return Outcome::unavailable;
  records.window->query_limit = std::min(records.window->query_limit, queries);
  return Outcome::granted;
}

Outcome Registry::enable_mesh_source_limit() const {
  const auto records = state_->lock();
  if (!records) return records.error();
  (*records)->mesh_source_limit = true;
  return Outcome::granted;
}

std::optional<WireUsage> Registry::wire_usage() const {
  const auto records = state_->lock();
  if (!records) return std::nullopt;
  const Wire& wire = (*records)->wire_in_force();
  return WireUsage{wire.charged, wire.reserved, wire.maximum};
}

std::optional<JsonValue> Registry::diagnostic() const {
  std::optional<Decision> last;
  std::uint64_t height = 0;
  Wire wire;
  {
    const auto records = state_->lock();
    if (!records) return std::nullopt;
    wire = (*records)->wire_in_force();
    for (const auto& [key, entry] : (*records)->entries) {
      const auto& decision = entry.last_decision;
      if (!decision || (last && last->sequence > decision->sequence)) continue;
      last = decision;
      height = key.height;
    }
  }
  if (!last) return std::nullopt;
  return JsonObject{
      {"account", last->account},
      {"age_ms", last->age_ms},
      {"code", text(last->code)},
      {"generation", last->generation},
      {"height", height},
      {"phase", last->phase},
      {"queries", last->queries},
      {"remaining_ms", last->remaining_ms},
      {"scope", "last_exact_body_decision"},
      {"sequence", last->sequence},
      {"terminal", last->terminal},
      {"window_queries", last->window_queries},
      {"wire_charged_bytes", wire.charged},
      {"wire_maximum_bytes", wire.maximum},
      {"wire_reserved_bytes", wire.reserved},
  };
}

void Scope::close() const {
  state_->closed.store(true, std::memory_order_release);
  const auto records = registry_.state_->records.lock_always();
  for (auto& [key, entry] : records->entries) {
    if (entry.lease && entry.lease->scope_id == state_->id) entry.lease->cancel.cancel();
  }
}

const Key& Authorization::key() const { return pin_->key; }

bool Authorization::query_budget_exhausted() const {
  const auto records = pin_->registry.state_->lock();
  if (!records) return false;
  const Entry* const entry = (*records)->find(pin_->key, pin_->account);
  return (*records)->queries_in_force() >= (*records)->query_limit() ||
         (entry != nullptr && entry->query_count >= QUERIES_EACH);
}

// What can be told without the registry's lock.
std::optional<Outcome> Lease::ended(Instant now) const {
  if (now >= deadline_ || cancel_.cancelled() || authorization_.pin_->scope->is_closed()) {
    return Outcome::expired;
  }
  return std::nullopt;
}

Lease::~Lease() {
  if (!authorization_.pin_) return;
  const Pin& pin = *authorization_.pin_;
  const auto records = pin.registry.state_->records.lock_always();
  Entry* const entry = records->find(pin.key, pin.account);
  if (entry == nullptr || !entry->lease || entry->lease->generation != generation_) return;
  const LeaseRecord& record = *entry->lease;
  const bool failed = !terminal_ && !record.decoded && !entry->terminal;
  for (auto& slot : entry->sources) {
    if (!slot || slot->generation != generation_) continue;
    slot->failed = failed;
    if (failed && record.pieces) entry->source_failed = true;
  }
  if (terminal_) entry->terminal = true;
  entry->lease.reset();
  records->active_leases = saturating_sub(records->active_leases, 1);
}

Outcome Lease::begin_query(const Id& source, Instant now) const {
  const Pin& pin = *authorization_.pin_;
  const auto locked = pin.registry.state_->lock();
  if (!locked) return locked.error();
  Records& records = **locked;

  const auto decided = [&]() -> Outcome {
    std::uint64_t& queries = records.queries_in_force();
    if (queries >= records.query_limit()) return Outcome::query_limit;
    Entry* const entry = records.find(pin.key, pin.account);
    if ((entry == nullptr || !entry->uses_source(source)) && !records.source_has_room(source)) {
      return Outcome::capacity;
    }
    if (entry == nullptr || !entry->lease || entry->lease->generation != generation_ ||
        entry->lease->decoded) {
      return Outcome::unavailable;
    }
    if (entry->terminal || now >= entry->deadline || ended(now)) return Outcome::expired;
    if (entry->query_count >= QUERIES_EACH) return Outcome::query_limit;
    if (entry->lease->source != source && entry->used_before(source, generation_)) {
      return Outcome::source_used;
    }
    if (entry->slot_of(source, generation_) == nullptr) {
      auto* const slot = entry->free_slot(source);
      if (slot == nullptr) return Outcome::capacity;
      *slot = SourceSlot{source, generation_, false};
    }
    ++entry->query_count;
    ++queries;
    return Outcome::granted;
  }();
  return records.decide(pin.key, "query", decided, now);
}

bool Lease::can_query(const Id& source, std::uint64_t count, Instant now) const {
  if (count == 0 || check_active(now) != Outcome::granted) return false;
  const Pin& pin = *authorization_.pin_;
  const auto locked = pin.registry.state_->lock();
  if (!locked) return false;
  Records& records = **locked;
  Entry* const entry = records.find(pin.key, pin.account);
  if (entry == nullptr || !entry->lease || entry->lease->generation != generation_ ||
      entry->lease->decoded) {
    return false;
  }
  return (entry->slot_of(source, generation_) != nullptr || entry->free_slot(source) != nullptr) &&
         (entry->uses_source(source) || records.source_has_room(source)) &&
         saturating_add(entry->query_count, count) <= QUERIES_EACH &&
         saturating_add(records.queries_in_force(), count) <= records.query_limit() &&
         (entry->lease->source == source || !entry->used_before(source, generation_));
}

Outcome Lease::check_active(Instant now) const {
  if (const auto end = ended(now)) return *end;
  const Pin& pin = *authorization_.pin_;
  const auto records = pin.registry.state_->lock();
  if (!records) return records.error();
  const Entry* const entry = (*records)->find(pin.key, pin.account);
  const bool active = entry != nullptr && !entry->terminal && now < entry->deadline &&
                      entry->lease && entry->lease->generation == generation_;
  return active ? Outcome::granted : Outcome::unavailable;
}

std::optional<std::uint64_t> Lease::source_ordinal(Instant now) const {
  if (check_active(now) != Outcome::granted) return std::nullopt;
  const Pin& pin = *authorization_.pin_;
  const auto records = pin.registry.state_->lock();
  if (!records) return std::nullopt;
  const Entry* const entry = (*records)->find(pin.key, pin.account);
  if (entry == nullptr || !entry->lease || entry->lease->generation != generation_ ||
      entry->lease->decoded) {
    return std::nullopt;
  }
  return entry->lease->ordinal;
}

Outcome Lease::received(std::uint64_t received, std::uint64_t total, Instant now) const {
  if (const auto end = ended(now)) return *end;
  const Pin& pin = *authorization_.pin_;
  const auto records = pin.registry.state_->lock();
  if (!records) return records.error();
  Entry* const entry = (*records)->find(pin.key, pin.account);
  if (entry == nullptr) return Outcome::unavailable;
  if (entry->terminal || now >= entry->deadline) return Outcome::expired;
  if (!entry->lease || entry->lease->generation != generation_ || entry->lease->decoded) {
    return Outcome::unavailable;
  }
  LeaseRecord& record = *entry->lease;
  if (total == 0 || total < received || total != record.total.value_or(total) ||
      now < record.started || now < record.progressed.value_or(now)) {
    return Outcome::unavailable;
  }
  if (received > record.received) {
    record.received = received;
    record.total = total;
    record.progressed = now;
  }
  return Outcome::granted;
}

Outcome Lease::decoded(Instant now) const {
  const Pin& pin = *authorization_.pin_;
  const auto records = pin.registry.state_->lock();
  if (!records) return records.error();
  Entry* const entry = (*records)->find(pin.key, pin.account);
  if (entry == nullptr || !entry->lease || entry->lease->generation != generation_) {
    return Outcome::unavailable;
  }
  if (entry->terminal || now >= entry->deadline || ended(now)) return Outcome::expired;
  entry->lease->decoded = true;
  return Outcome::granted;
}

WireAccount::WireAccount(const Lease& lease)
    : authorization_(lease.authorization_),
      cancel_(lease.cancel_),
      generation_(lease.generation_) {}

namespace {

Outcome check_wire(Records& records, const Key& key, std::uint64_t account,
                   std::uint64_t generation, bool cancelled, std::uint64_t bytes, Instant now) {
  const Entry* const entry = records.find(key, account);
  if (entry == nullptr) return Outcome::unavailable;
  if (cancelled || entry->terminal || now >= entry->deadline || !entry->lease ||
      entry->lease->generation != generation || entry->lease->decoded) {
    return Outcome::expired;
  }
  const Wire& wire = records.wire_in_force();
  const auto sum = checked_add(wire.charged, bytes);
  return sum && *sum <= wire.maximum ? Outcome::granted : Outcome::capacity;
}

}  // namespace

Outcome WireAccount::outcome(std::uint64_t bytes, Instant now) const {
  const Pin& pin = *authorization_.pin_;
  const auto records = pin.registry.state_->lock();
  if (!records) return records.error();
  return check_wire(**records, pin.key, pin.account, generation_,
                    cancel_.cancelled() || pin.scope->is_closed(), bytes, now);
}

bool WireAccount::reserve(std::uint64_t bytes, Instant now) {
  const Pin& pin = *authorization_.pin_;
  const auto locked = pin.registry.state_->lock();
  if (!locked) return false;
  Records& records = **locked;
  if (check_wire(records, pin.key, pin.account, generation_,
                 cancel_.cancelled() || pin.scope->is_closed(), bytes, now) != Outcome::granted) {
    return false;
  }
  Wire& wire = records.wire_in_force();
  wire.charged += bytes;
  wire.reserved += bytes;
  return true;
}

bool WireAccount::finish(std::uint64_t reserved, std::uint64_t used) {
  // More than was reserved is a fault of the caller; what was reserved stays charged then.
  const std::uint64_t unused = saturating_sub(reserved, used);
  const auto records = authorization_.pin_->registry.state_->records.lock_always();
  Wire& wire = records->wire_in_force();
  const bool fits = used <= reserved && wire.reserved >= reserved && wire.charged >= unused;
  wire.reserved = saturating_sub(wire.reserved, reserved);
  wire.charged = saturating_sub(wire.charged, unused);
  return fits;
}

}  // namespace korvane::peers::body_ownership
