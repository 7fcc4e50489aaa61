#include "node/peers/bodies/uploads.hpp"

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <tuple>
#include <utility>
#include <vector>

#include "foundation/system/sockets/address.hpp"
#include "foundation/values/numbers/arithmetic.hpp"
#include "node/peers/bodies/own_line.hpp"
#include "node/peers/limits.hpp"

namespace korvane::peers {

namespace {

constexpr std::uint64_t MEBIBYTE = std::uint64_t{1} << 20;
constexpr std::uint64_t FORGOTTEN = 65536;       // bytes of a network
constexpr std::chrono::milliseconds SLICE{250};  // after which a waiting caller looks at its flags

// Whoever takes less than this in a second is slow.
constexpr std::uint64_t PACE = MEBIBYTE;
constexpr std::chrono::milliseconds JUDGED_EVERY{3000};
constexpr std::chrono::milliseconds JUDGED_FIRST{2000};  // after so long
constexpr std::chrono::milliseconds JUDGED_EARLY{500};   // if many slow peers have been seen
constexpr std::chrono::milliseconds LOOKED_EVERY{200};   // for whoever reports what has moved
constexpr std::chrono::seconds MOMENT{2};                // after which it is worth asking again
constexpr std::size_t CROWD = 6;                         // that is worth trying with fewer
constexpr std::ptrdiff_t VISITORS = 4;                   // at a time
constexpr std::chrono::seconds VISIT{4};  // after which one more may come, at the latest
// Whoever cannot be served until then comes a little early, so that the line is never idle.
constexpr std::chrono::seconds LATEST_TURN{30};

// In one window.
struct ClassLimits {
  std::uint64_t total = 0;
  std::uint64_t per_peer = 0;
};

// A row for each class, in their order.
auto limits_of(const service_files::MeshUploadBudget& budget) {
  const auto rows = std::to_array<ClassLimits>({
      // Blocks get what an operator allows beyond the usual.
      {std::max(64 * MEBIBYTE, budget.total),
       std::max(56 * MEBIBYTE, saturating_sub(budget.total, 8 * MEBIBYTE))},
      {budget.bootstrap, budget.bootstrap_per_peer},
      {8 * MEBIBYTE, 2 * MEBIBYTE},
  });
  static_assert(rows.size() == std::tuple_size_v<UploadBytes>);
  return rows;
}

struct Used {
  std::uint64_t total = 0;
  UploadBytes kinds{};

  void add(std::size_t kind, std::uint64_t bytes) {
    total = saturating_add(total, bytes);
    kinds[kind] = saturating_add(kinds[kind], bytes);
  }
  void give_back(std::size_t kind, std::uint64_t bytes) {
    total = saturating_sub(total, bytes);
    kinds[kind] = saturating_sub(kinds[kind], bytes);
  }
};

// Of one body. Its description may be sent more than once.
std::uint64_t once(const WantedBlock& block) {
  return saturating_add(block.length, block.length / 4);
}

}  // namespace

bool Taker::nearby() const {
  using system::IpAddress;
  const auto& [family, a, b, c, d] = network.bytes;
  if (family == 6) {
    const bool this_machine = a == 0 && b == 0 && c == 0 && d == 0;
    return this_machine || (a & 0xfe) == 0xfc ||
           IpAddress{IpAddress::Family::v6, {a, b}}.is_link_local_v6();
  }
  const IpAddress address = IpAddress::v4(a, b, c, d);
  return address.is_private_v4() || address.is_loopback();
}

struct Uploads::State {
  State(const service_files::MeshUploadBudget& budget, Instant now)
      : total(budget.total), limits(limits_of(budget)), line(now), window_start(now) {}

  struct Place {
    Taker taker;
    std::shared_ptr<Permit::Wishes> wishes;
    std::optional<Instant> visits_since = {};
  };
  // Bytes for an answer that is on its way.
  struct Reserved {
    Taker taker;
    UploadClass kind;
    WantedBlock block;
    Instant window;
    Instant judged;
    std::uint64_t unwritten = 0;
    std::uint64_t moved = 0;        // since it was judged
    std::uint64_t pace = 0;         // before, in a second
    std::optional<bool> slow = {};  // not known yet
    bool pays_later = false;        // what the peer takes is counted when he has taken it
  };
  struct Waiter {
    std::uint64_t ticket = 0;
    Taker taker;
    bool had_it = false;
    bool wants_old = false;  // block, and somebody may be waiting for the newest one
  };

  // Slow uploads take little of the line, and must not keep others from it.
  bool counts(const Place& place) const {
    return std::ranges::none_of(reserved, [&](const auto& answer) {
      return answer.second.taker.peer == place.taker.peer && answer.second.slow == true;
    });
  }
  std::uint64_t taken() const {
    return static_cast<std::uint64_t>(
        std::ranges::count_if(places, [this](const auto& place) { return counts(place.second); }));
  }
  // Whoever is in the same house takes nothing of a slow line.
  bool has_place(const Taker& taker) const {
    return taken() < (taker.nearby() ? parallelism : line.most_places(parallelism));
  }
  bool may_come(const Taker& taker, Instant now) const {
    return has_place(taker) || may_visit(taker, now);
  }
  bool free_place(const Taker& taker, Instant now) {
    judge(now);
    return may_come(taker, now);
  }
  bool may_visit(const Taker& taker, Instant now) const;
  std::size_t places_of(const Taker::Network& network) const {
    return static_cast<std::size_t>(std::ranges::count_if(
        places, [&](const auto& place) { return place.second.taker.network == network; }));
  }
  std::size_t fair_share() const { return std::max(1u, parallelism / 4); }
  bool is_next(const Waiter& waiter, Instant now) const;
  void ask_for_place(const Waiter& waiter) const;

  void judge(Reserved& answer);
  void judge(Instant now);
  std::uint64_t least(const Reserved& answer) const;
  std::optional<std::uint64_t> pace_of(const Place& place) const;
  void try_few(Instant now);
  void end_visits();
  void begin_window(Instant now);
  void count(const Reserved& answer, std::uint64_t bytes);
  void give_back(Reserved& answer);
  std::uint64_t room(const Id& peer, std::size_t kind) const;
  bool tells_apart(const Id& peer) const {
    return peers.contains(peer) || peers.size() < MOST_PEERS;
  }
  std::uint64_t bytes_of(const Taker::Network& network) const;
  bool had(const Id& peer, const WantedBlock& block, std::uint64_t bytes) const;
  bool fits_newest(const Taker& taker, const WantedBlock& block, std::uint64_t bytes) const;
  bool may_have_room_soon(const Taker& taker, const WantedBlock& block, std::uint64_t bytes) const;
  bool left_to_others(const Taker& taker, std::uint64_t bytes, std::uint64_t room,
                      Instant now) const;

  const std::uint64_t total;  // of all classes, in one window
  const decltype(limits_of({})) limits;
  const std::uint64_t by_peer = std::ranges::max(limits, {}, &ClassLimits::per_peer).per_peer;

  std::mutex mutex;  // of everything below
  std::condition_variable changed;
  unsigned parallelism = 8;
  std::chrono::nanoseconds wait_window = WINDOW;
  OwnLine line;
  Instant looked;
  std::map<std::uint64_t, Place> places;  // by ticket, so the oldest first
  Instant last_turn;                      // of those who were sent away
  std::map<std::uint64_t, Reserved> reserved;
  std::vector<Waiter> queue;
  std::uint64_t last_ticket = 0;

  Instant window_start;
  Used used;
  std::map<Id, Used> peers;
  // What was set aside for them, also if they have not read it: whoever never reads would come
  // first again and again. Of earlier windows half as much counts in each. Otherwise two could take
  // turns for ever, and leave nothing to a third one.
  std::map<Taker::Network, std::uint64_t> networks, networks_before;
  UploadBytes served{};

  std::function<std::uint64_t()> newest_height = [] { return 0; };
  // What has been given of this node's newest block, and of its rivals.
  struct Newest {
    std::uint64_t height = 0;
    std::uint64_t bytes = 0;
    std::map<std::pair<Id, Id>, std::uint64_t> peers;  // by peer and block
    std::map<Taker::Network, std::uint64_t> networks;
    std::set<Taker::Network> visitors;
  } newest;
  // Who was sent away for want of bytes and will be back.
  struct Expected {
    Taker::Network network;
    std::uint64_t bytes = 0;
    Instant until;
  };
  std::map<Id, Expected> expected;
};

// Nobody else who may come now has a better claim.
bool Uploads::State::is_next(const Waiter& waiter, Instant now) const {
  const auto claim = [this](const Waiter& one) {
    const Taker::Network& network = one.taker.network;
    return std::tuple(places_of(network) >= fair_share(), one.had_it, one.wants_old,
                      bytes_of(network), one.ticket);
  };
  const auto own = claim(waiter);
  return std::ranges::none_of(
      queue, [&](const Waiter& one) { return claim(one) < own && may_come(one.taker, now); });
}

// Of a network that holds more than its share. One place after the other: each takes a moment.
void Uploads::State::ask_for_place(const Waiter& waiter) const {
  if (places_of(waiter.taker.network) >= fair_share()) return;
  if (std::ranges::any_of(places,
                          [](const auto& place) { return place.second.wishes->awaited.load(); })) {
    return;
  }
  for (const auto& [ticket, place] : places) {
    if (places_of(place.taker.network) <= fair_share() || !counts(place)) continue;
    place.wishes->awaited = true;
    return;
  }
}

// Who takes less in a second is slow. If the line may be what is slow, only who cannot have the
// block in time anyway, or takes much less than another one does.
std::uint64_t Uploads::State::least(const Reserved& answer) const {
  if (line.has_room()) return PACE;
  constexpr std::uint64_t LONGEST = 4 * std::uint64_t{LONGEST_BODY_TIME.count()};
  std::uint64_t fastest = 0;
  for (const auto& [ticket, other] : reserved) fastest = std::max(fastest, other.pace);
  if (line.serves_few()) {
    fastest = std::max(fastest, line.most() / std::max<std::uint64_t>(places.size(), 1));
  }
  return std::clamp<std::uint64_t>(std::max(answer.block.length / LONGEST, fastest / 8), 1, PACE);
}

// Nothing is known at first.
std::optional<std::uint64_t> Uploads::State::pace_of(const Place& place) const {
  std::optional<std::uint64_t> pace;
  for (const auto& [ticket, answer] : reserved) {
    if (answer.taker.peer == place.taker.peer && answer.slow.has_value()) {
      pace = std::max(pace.value_or(0), answer.pace);
    }
  }
  return pace;
}

// If many are being sent a block, and none of them fast. The fastest ones stay, and the others get
// the rest later.
void Uploads::State::try_few(Instant now) {
  if (!line.may_be_slow()) return;
  std::vector<std::pair<std::uint64_t, Place*>> crowd;
  for (auto& [ticket, place] : places) {
    if (place.taker.nearby()) continue;
    const auto pace = pace_of(place);
    if (pace >= OwnLine::ENOUGH) return;
    if (pace) crowd.emplace_back(*pace, &place);
  }
  if (crowd.size() < CROWD) return;
  line.try_few(now, places.size());
  std::ranges::sort(crowd, std::greater());
  for (auto& [ticket, place] : places) place.wishes->later = !place.taker.nearby();
  for (std::size_t i = 0; i < OwnLine::FEW; ++i) crowd[i].second->wishes->later = false;
  for (const auto& [pace, place] : crowd) newest.visitors.insert(place->taker.network);
}

// Strangers can make a fast line look slow, and keep the few places. So everybody may show once how
// fast he takes a block.
bool Uploads::State::may_visit(const Taker& taker, Instant now) const {
  return line.serves_few() && !newest.visitors.contains(taker.network) &&
         newest.visitors.size() < MOST_PEERS &&
         std::ranges::count_if(
             places,
             [now](const auto& place) {
               const auto& since = place.second.visits_since;
               return since && elapsed(*since, now) < VISIT;
             }) < VISITORS;
}

void Uploads::State::end_visits() {
  std::uint64_t more = saturating_sub(taken(), line.most_places(parallelism));
  for (const auto& [ticket, place] : places) {
    if (more == 0) return;
    if (!place.visits_since || pace_of(place).value_or(PACE) >= OwnLine::ENOUGH) continue;
    place.wishes->later = true;
    --more;
  }
}

// What was set aside for slow peers is there for others: they may never take it.
void Uploads::State::judge(Reserved& answer) {
  answer.slow = answer.pace < least(answer);
  if (!*answer.slow || answer.pays_later) return;
  give_back(answer);
  answer.pays_later = true;
}

void Uploads::State::judge(Instant now) {
  looked = now;
  const auto first = line.has_room() ? JUDGED_EARLY : JUDGED_FIRST;
  std::vector<Reserved*> due;
  for (auto& [ticket, answer] : reserved) {
    const auto time = elapsed(answer.judged, now);
    const bool over = answer.unwritten == 0 && !answer.pays_later;
    if (over || time < (answer.slow.has_value() ? JUDGED_EVERY : first)) continue;
    answer.pace =
        answer.moved / static_cast<std::uint64_t>(time / std::chrono::milliseconds(1)) * 1000;
    answer.judged = now;
    answer.moved = 0;
    due.push_back(&answer);
  }
  for (Reserved* answer : due) judge(*answer);
  if (line.look(now, places.size())) {
    // What is slow has changed.
    for (auto& [ticket, answer] : reserved) {
      if (answer.slow.has_value()) judge(answer);
    }
  }
  if (line.serves_few()) end_visits();
  try_few(now);
}

void Uploads::State::count(const Reserved& answer, std::uint64_t bytes) {
  const auto index = static_cast<std::size_t>(answer.kind);
  const auto add = [bytes](std::uint64_t& sum) { sum = saturating_add(sum, bytes); };
  peers[answer.taker.peer].add(index, bytes);
  used.add(index, bytes);
  if (answer.block.height == 0 || answer.block.height != newest.height ||
      newest.peers.size() >= MOST_PEERS) {
    return;
  }
  add(newest.bytes);
  add(newest.peers[{answer.taker.peer, answer.block.id}]);
  add(newest.networks[answer.taker.network]);
}

void Uploads::State::give_back(Reserved& answer) {
  const std::uint64_t bytes = std::exchange(answer.unwritten, 0);
  const auto subtract = [bytes](auto& sums, const auto& key) {
    const auto found = sums.find(key);
    if (found != sums.end()) found->second = saturating_sub(found->second, bytes);
  };
  if (answer.block.height != 0 && newest.height == answer.block.height) {
    newest.bytes = saturating_sub(newest.bytes, bytes);
    subtract(newest.peers, std::pair(answer.taker.peer, answer.block.id));
    subtract(newest.networks, answer.taker.network);
  }
  if (window_start != answer.window) return;
  const auto index = static_cast<std::size_t>(answer.kind);
  used.give_back(index, bytes);
  if (const auto found = peers.find(answer.taker.peer); found != peers.end()) {
    found->second.give_back(index, bytes);
  }
}

void Uploads::State::begin_window(Instant now) {
  const auto age = elapsed(window_start, now);
  if (age < WINDOW) return;
  for (const auto& [network, bytes] : networks) {
    networks_before[network] += saturating_mul(bytes, 2);
  }
  networks.clear();
  const auto windows = std::min<std::int64_t>(age / WINDOW, 63);
  for (auto& [network, bytes] : networks_before) bytes >>= windows;
  std::erase_if(networks_before, [](const auto& network) { return network.second < FORGOTTEN; });
  window_start = now;
  used = {};
  peers.clear();
}

std::uint64_t Uploads::State::room(const Id& peer, std::size_t kind) const {
  const auto found = peers.find(peer);
  const Used theirs = found == peers.end() ? Used{} : found->second;
  return std::min({saturating_sub(total, used.total),
                   saturating_sub(limits[kind].total, used.kinds[kind]),
                   saturating_sub(limits[kind].per_peer, theirs.kinds[kind]),
                   saturating_sub(by_peer, theirs.total)});
}

std::uint64_t Uploads::State::bytes_of(const Taker::Network& network) const {
  std::uint64_t bytes = 0;
  for (const auto* window : {&networks, &networks_before}) {
    const auto found = window->find(network);
    if (found != window->end()) bytes = saturating_add(bytes, found->second);
  }
  return bytes;
}

// With so many bytes more the peer would have been given this new block twice.
bool Uploads::State::had(const Id& peer, const WantedBlock& block, std::uint64_t bytes) const {
  const auto found = newest.peers.find({peer, block.id});
  if (block.height != newest.height || found == newest.peers.end()) return false;
  return saturating_add(found->second, bytes) > once(block);
}

// Everybody wants a new block at once. Each network gets it once, and no more than a quarter of
// all.
bool Uploads::State::fits_newest(const Taker& taker, const WantedBlock& block,
                                 std::uint64_t bytes) const {
  if (block.height != newest.height || newest.peers.size() >= MOST_PEERS ||
      had(taker.peer, block, bytes)) {
    return false;
  }
  const std::uint64_t allowed = saturating_mul(total, WINDOWS_FOR_A_BLOCK);
  const auto found = newest.networks.find(taker.network);
  const std::uint64_t theirs = found == newest.networks.end() ? 0 : found->second;
  return saturating_add(newest.bytes, bytes) <= allowed &&
         saturating_add(theirs, bytes) <= std::max(allowed / 4, once(block));
}

// Among those who have just been given this new block some may not read it.
bool Uploads::State::may_have_room_soon(const Taker& taker, const WantedBlock& block,
                                        std::uint64_t bytes) const {
  return block.height == newest.height && !had(taker.peer, block, bytes) &&
         std::ranges::any_of(reserved, [&](const auto& item) {
           const Reserved& other = item.second;
           return other.block.height == block.height && other.unwritten > 0 &&
                  !other.slow.has_value();
         });
}

// Somebody will be back who has got less, and there are not enough bytes for both.
bool Uploads::State::left_to_others(const Taker& taker, std::uint64_t bytes, std::uint64_t room,
                                    Instant now) const {
  const std::uint64_t own = bytes_of(taker.network);
  return std::ranges::any_of(expected, [&](const auto& item) {
    const auto& [peer, other] = item;
    return peer != taker.peer && now < other.until && bytes_of(other.network) < own &&
           saturating_add(bytes, other.bytes) > room;
  });
}

Uploads::Uploads(const service_files::MeshUploadBudget& budget, Instant now)
    : state_(std::make_shared<State>(budget, now)) {}

void Uploads::follow(std::function<std::uint64_t()> newest_height) const {
  const std::lock_guard held(state_->mutex);
  state_->newest_height = std::move(newest_height);
}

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

// The caller holds the lock.
Uploads::Permit Uploads::take_place(const Taker& taker, Instant now) const {
  const std::uint64_t ticket = ++state_->last_ticket;
  auto wishes = std::make_shared<Permit::Wishes>();
  State::Place place{taker, wishes};
  if (!state_->has_place(taker)) {
    place.visits_since = now;
    state_->newest.visitors.insert(taker.network);
  }
  state_->places.emplace(ticket, std::move(place));
  return Permit(state_, ticket, std::move(wishes));
}

std::optional<Uploads::Permit> Uploads::try_acquire(const Taker& taker, Instant now) const {
  const std::lock_guard held(state_->mutex);
  if (!state_->queue.empty() || !state_->free_place(taker, now)) return std::nullopt;
  return take_place(taker, now);
}

Reply<std::optional<Uploads::Permit>> Uploads::acquire(const Deadline& deadline,
                                                       const Cancellation& cancellation,
                                                       const std::function<Reply<>()>& tell_queued,
                                                       const Taker& taker,
                                                       const WantedBlock& block) const {
  const Instant begun = std::chrono::steady_clock::now();
  const auto given_up = [&](Instant now) {
    return cancellation.cancelled() || !deadline.check_at(now);
  };

  // Leaves the queue whatever happens.
  struct Queued {
    ~Queued() {
      if (waiter.ticket == 0) return;
      const std::lock_guard held(state.mutex);
      leave();
    }
    void leave() {
      std::erase_if(state.queue, [&](const auto& one) { return one.ticket == waiter.ticket; });
      waiter.ticket = 0;
      state.changed.notify_all();
    }
    State& state;
    State::Waiter waiter;
  } queued{*state_, {}};

  Instant end;
  {
    const std::lock_guard held(state_->mutex);
    end = std::min(deadline.expires_at(), saturating_add(begun, state_->wait_window));
    if (given_up(begun) || state_->queue.size() >= LONGEST_QUEUE) return std::nullopt;
    if (state_->queue.empty() && state_->free_place(taker, begun)) {
      return take_place(taker, begun);
    }
    queued.waiter = {++state_->last_ticket, taker, state_->had(taker.peer, block, block.length),
                     block.height < state_->newest.height};
    state_->queue.push_back(queued.waiter);
  }
  KORVANE_TRY(tell_queued());

  std::unique_lock held(state_->mutex);
  for (;;) {
    const Instant now = std::chrono::steady_clock::now();
    if (now >= end || given_up(now)) return std::nullopt;
    if (!state_->free_place(taker, now)) {
      state_->ask_for_place(queued.waiter);
    } else if (state_->is_next(queued.waiter, now)) {
      queued.leave();
      return take_place(taker, now);
    }
    state_->changed.wait_until(held, std::min(end, now + SLICE));
  }
}

std::chrono::nanoseconds Uploads::next_turn(const Taker& taker, const WantedBlock& block,
                                            Instant now) const {
  constexpr std::chrono::seconds SOON{1};
  const std::lock_guard held(state_->mutex);
  // Over a fast line a place is free soon, however many strangers have asked.
  const auto time = state_->line.time_for(block.length, state_->parallelism);
  if (time.count() == 0 || !state_->newest.visitors.contains(taker.network)) return SOON;
  // If the line cannot serve so many until then, they come in several rounds.
  Instant& turn = state_->last_turn;
  turn = std::max(turn, now) + time;
  if (turn > now + LATEST_TURN) turn = now + std::min(time, LATEST_TURN);
  return std::max<std::chrono::nanoseconds>(turn - now, SOON);
}

std::expected<Uploads::BodyReservation, std::chrono::nanoseconds> Uploads::reserve(
    const Taker& taker, UploadClass kind, std::uint64_t bytes, Instant now) const {
  const std::lock_guard held(state_->mutex);
  state_->begin_window(now);
  state_->judge(now);
  // It may be larger than all limits, and would never reach a node that has no other source.
  const bool alone = state_->used.total == 0;
  if ((bytes > state_->room(taker.peer, static_cast<std::size_t>(kind)) && !alone) ||
      !state_->tells_apart(taker.peer)) {
    return std::unexpected(elapsed(now, state_->window_start + WINDOW));
  }
  return charge(taker, kind, {}, bytes, now);
}

std::expected<Uploads::BodyReservation, std::chrono::nanoseconds> Uploads::reserve_block(
    const Taker& taker, const WantedBlock& block, std::uint64_t bytes, Instant now) const {
  State& state = *state_;
  const std::lock_guard held(state.mutex);
  state.begin_window(now);
  state.judge(now);
  // It may be a lower one than before, on another branch.
  if (const std::uint64_t height = state.newest_height(); height != state.newest.height) {
    state.newest = {height, 0, {}, {}, {}};
    state.line.forget_some();
  }
  std::optional<std::chrono::nanoseconds> wait;
  if (!state.tells_apart(taker.peer)) {
    wait = elapsed(now, state.window_start + WINDOW);
  } else if (!state.fits_newest(taker, block, bytes)) {
    const std::uint64_t room =
        state.room(taker.peer, static_cast<std::size_t>(UploadClass::recent_block));
    if (bytes > room && state.used.total >= state.total / 4) {
      const bool soon = state.may_have_room_soon(taker, block, bytes);
      wait = soon ? MOMENT : elapsed(now, state.window_start + WINDOW);
    } else if (state.left_to_others(taker, bytes, room, now)) {
      wait = MOMENT;
    }
  }
  if (wait) {
    std::erase_if(state.expected, [now](const auto& item) { return item.second.until <= now; });
    // Peers add up to an eighth, so as not to come all at once.
    if (state.expected.size() < MOST_PEERS) {
      state.expected.insert_or_assign(
          taker.peer, State::Expected{taker.network, bytes, now + *wait + *wait / 8 + MOMENT});
    }
    return std::unexpected(*wait);
  }
  state.expected.erase(taker.peer);
  std::uint64_t& account = state.networks[taker.network];
  account = saturating_add(account, bytes);
  return charge(taker, UploadClass::recent_block, block, bytes, now);
}

// The caller holds the lock.
Uploads::BodyReservation Uploads::charge(const Taker& taker, UploadClass kind,
                                         const WantedBlock& block, std::uint64_t bytes,
                                         Instant now) const {
  State& state = *state_;
  const std::uint64_t ticket = ++state.last_ticket;
  const State::Reserved answer{taker, kind, block, state.window_start, now, bytes};
  state.reserved.emplace(ticket, answer);
  state.count(answer, bytes);
  return BodyReservation(state_, ticket);
}

void Uploads::delivered(const Taker& taker, std::uint64_t bytes, Instant now) const {
  if (taker.nearby()) return;
  const std::lock_guard held(state_->mutex);
  state_->line.moved(bytes, now);
}

UploadSnapshot Uploads::snapshot(Instant now) const {
  const std::lock_guard held(state_->mutex);
  const bool over = elapsed(state_->window_start, now) >= WINDOW;
  return {state_->served, over ? 0 : state_->used.total, state_->total};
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
  state_->places.erase(ticket_);
  state_->changed.notify_all();
}

void Uploads::BodyReservation::wrote(std::uint64_t bytes) {
  const std::lock_guard held(state_->mutex);
  State::Reserved& answer = state_->reserved.at(ticket_);
  answer.unwritten = saturating_sub(answer.unwritten, bytes);
  if (answer.pays_later) state_->count(answer, bytes);
  auto& served = state_->served[static_cast<std::size_t>(answer.kind)];
  served = saturating_add(served, bytes);
}

void Uploads::BodyReservation::moved(std::uint64_t bytes, Instant now) const {
  const std::lock_guard held(state_->mutex);
  State::Reserved& answer = state_->reserved.at(ticket_);
  answer.moved = saturating_add(answer.moved, bytes);
  if (!answer.taker.nearby()) state_->line.moved(bytes, now);
  if (elapsed(state_->looked, now) >= LOOKED_EVERY) state_->judge(now);
}

Uploads::BodyReservation::~BodyReservation() {
  if (!state_) return;
  const std::lock_guard held(state_->mutex);
  const auto own = state_->reserved.find(ticket_);
  state_->give_back(own->second);
  state_->reserved.erase(own);
}

}  // namespace korvane::peers
