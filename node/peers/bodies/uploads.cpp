#include "node/peers/bodies/uploads.hpp"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <utility>

#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::peers {

namespace {

constexpr std::uint64_t MEBIBYTE = std::uint64_t{1} << 20;
constexpr std::chrono::milliseconds SLICE{250};  // after which a waiting caller looks at its flags

struct Used {
  std::uint64_t total = 0;
  std::array<std::uint64_t, 3> kinds{};

  void add(std::size_t kind, std::uint64_t bytes) {
    total = saturating_add(total, bytes);
    kinds[kind] = saturating_add(kinds[kind], bytes);
  }
  void give_back(std::size_t kind, std::uint64_t bytes) {
    total = saturating_sub(total, bytes);
    kinds[kind] = saturating_sub(kinds[kind], bytes);
  }
};

}  // namespace

struct Uploads::State {
  State(const UploadLimits& given, Instant now)
      : limits(given),
        by_kind{given.recent, given.bootstrap, 8 * MEBIBYTE},
        by_kind_and_peer{given.recent_per_peer, given.per_peer, 2 * MEBIBYTE},
        by_peer(std::max(given.per_peer, given.recent_per_peer)),
        window_start(now) {}

  bool free_place() const { return active < parallelism; }

  const UploadLimits limits;
  const std::array<std::uint64_t, 3> by_kind;
  const std::array<std::uint64_t, 3> by_kind_and_peer;
  const std::uint64_t by_peer;

  std::mutex mutex;  // of everything below
  std::condition_variable changed;
  unsigned parallelism = 8;
  std::chrono::nanoseconds wait_window = WINDOW;
  unsigned active = 0;
  std::deque<std::uint64_t> queue;  // tickets, the next one in front
  std::uint64_t last_ticket = 0;

  Instant window_start;
  Used used;
  std::map<Id, Used> peers;
  std::array<std::uint64_t, 3> served{};
};

Uploads::Uploads(const UploadLimits& limits, Instant now)
    : state_(std::make_shared<State>(limits, now)) {}

Reply<> Uploads::configure(unsigned parallelism, std::chrono::nanoseconds wait_window) {
  if (parallelism < 1 || parallelism > 8 || wait_window.count() <= 0 || wait_window > WINDOW) {
    return std::unexpected(Code::rejected);
  }
  const std::lock_guard held(state_->mutex);
  state_->parallelism = parallelism;
  state_->wait_window = wait_window;
  state_->changed.notify_all();
  return {};
}

std::optional<Uploads::Permit> Uploads::try_acquire() const {
  const std::lock_guard held(state_->mutex);
  if (!state_->queue.empty() || !state_->free_place()) return std::nullopt;
  ++state_->active;
  return Permit(state_);
}

Reply<std::optional<Uploads::Permit>> Uploads::acquire(
    const Deadline& deadline, const Cancellation& cancellation,
    const std::function<Reply<>()>& tell_queued) const {
  const Instant begun = std::chrono::steady_clock::now();
  const auto given_up = [&](Instant now) {
    return cancellation.cancelled() || !deadline.check_at(now);
  };

  // Leaves the queue whatever happens.
  struct Waiter {
    ~Waiter() {
      if (ticket == 0) return;
      const std::lock_guard held(state.mutex);
      std::erase(state.queue, ticket);
      state.changed.notify_all();
    }
    State& state;
    std::uint64_t ticket = 0;
  } waiter{*state_};

  Instant end;
  {
    const std::lock_guard held(state_->mutex);
    end = std::min(deadline.expires_at(), saturating_add(begun, state_->wait_window));
    if (given_up(begun) || state_->queue.size() >= LONGEST_QUEUE) return std::nullopt;
    if (state_->queue.empty() && state_->free_place()) {
      ++state_->active;
      return Permit(state_);
    }
    state_->queue.push_back(state_->last_ticket + 1);
    waiter.ticket = ++state_->last_ticket;
  }
  KORVANE_TRY(tell_queued());

  std::unique_lock held(state_->mutex);
  for (;;) {
    const Instant now = std::chrono::steady_clock::now();
    if (now >= end || given_up(now)) return std::nullopt;
    if (state_->free_place() && state_->queue.front() == waiter.ticket) {
      state_->queue.pop_front();
      waiter.ticket = 0;
      ++state_->active;
      state_->changed.notify_all();
      return Permit(state_);
    }
    state_->changed.wait_until(held, std::min(end, now + SLICE));
  }
}

std::expected<Uploads::BodyReservation, std::chrono::nanoseconds> Uploads::reserve(
    const Id& peer, UploadClass kind, std::uint64_t bytes, Instant now) const {
  const auto index = static_cast<std::size_t>(kind);
  State& state = *state_;
  const std::lock_guard held(state.mutex);
  if (elapsed(state.window_start, now) >= WINDOW) {
    state.window_start = now;
    state.used = {};
    state.peers.clear();
  }
  const auto found = state.peers.find(peer);
  const Used theirs = found == state.peers.end() ? Used{} : found->second;
  const auto left = [](std::uint64_t limit, std::uint64_t used) {
    return saturating_sub(limit, used);
  };
  const std::uint64_t room = std::min({left(state.limits.total, state.used.total),
                                       left(state.by_kind[index], state.used.kinds[index]),
                                       left(state.by_kind_and_peer[index], theirs.kinds[index]),
                                       left(state.by_peer, theirs.total)});
  // A body may be larger than all limits; it would never reach a node that has no other source.
  const bool alone = state.used.total == 0;
  if ((bytes > room && !alone) ||
      (found == state.peers.end() && state.peers.size() >= MOST_PEERS)) {
    return std::unexpected(elapsed(now, state.window_start + WINDOW));
  }
  state.peers[peer].add(index, bytes);
  state.used.add(index, bytes);
  return BodyReservation(state_, state.window_start, peer, kind, bytes);
}

UploadSnapshot Uploads::snapshot(Instant now) const {
  const std::lock_guard held(state_->mutex);
  const bool over = elapsed(state_->window_start, now) >= WINDOW;
  return {state_->served, over ? 0 : state_->used.total, state_->limits.total};
}

JsonValue UploadSnapshot::json() const {
  return JsonObject{
      {"served_bytes", saturating_add(served[0], served[1])},
      {"used_bytes", used},
      {"limit_bytes", limit},
      {"window_seconds", std::uint64_t{Uploads::WINDOW.count()}},
      {"recent_block_served_bytes", served[0]},
      {"bootstrap_served_bytes", served[1]},
  };
}

Uploads::Permit::~Permit() {
  if (!state_) return;
  const std::lock_guard held(state_->mutex);
  --state_->active;
  state_->changed.notify_all();
}

void Uploads::BodyReservation::wrote(std::uint64_t bytes) {
  remaining_ = saturating_sub(remaining_, bytes);
  const std::lock_guard held(state_->mutex);
  auto& served = state_->served[static_cast<std::size_t>(kind_)];
  served = saturating_add(served, bytes);
}

Uploads::BodyReservation::~BodyReservation() {
  if (!state_ || remaining_ == 0) return;
  const auto index = static_cast<std::size_t>(kind_);
  const std::lock_guard held(state_->mutex);
  if (state_->window_start != window_) return;
  state_->used.give_back(index, remaining_);
  if (const auto found = state_->peers.find(peer_); found != state_->peers.end()) {
    found->second.give_back(index, remaining_);
  }
}

}  // namespace korvane::peers
