#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "foundation/concurrency/limits/deadline.hpp"
#include "foundation/values/bytes/bytes.hpp"
#include "foundation/values/json/value.hpp"
#include "node/peers/bodies/code.hpp"
#include "node/service_files/configuration/limits_and_roles.hpp"

namespace korvane::peers {

// Each has its limits in uploads.cpp.
enum class UploadClass : std::uint8_t { recent_block, bootstrap, other, count };

// A number of bytes for each class.
using UploadBytes = std::array<std::uint64_t, static_cast<std::size_t>(UploadClass::count)>;

struct UploadSnapshot {
  UploadBytes served{};    // since the start
  std::uint64_t used = 0;  // in the window that runs
  std::uint64_t limit = 0;

  JsonValue json() const;
};

// Who takes an upload. Identities cost nothing, so places and bytes are shared out among networks:
// the addresses that probably have one owner.
struct Taker {
  using Network = FixedBytes<5>;

  // In the same house: how fast he is says nothing about this node's line.
  bool nearby() const;

  Id peer;
  Network network;
};

// The block whose body, or a part of it, somebody asks for.
struct WantedBlock {
  std::uint64_t height = 0;
  std::uint64_t length = 0;  // of the whole body
  Id id;                     // two may have the same height
};

// What this node gives to its peers: a few uploads at a time, and a number of bytes in each window.
// Who has got least comes first. Copies share one account.
class Uploads {
 public:
  class Permit;
  class BodyReservation;

  static constexpr std::chrono::seconds WINDOW{60};
  static constexpr std::size_t LONGEST_QUEUE = 512;
  static constexpr std::size_t MOST_PEERS = 4096;  // that one window can tell apart
  // The newest block may take what the windows allow until the next one is due.
  static constexpr std::uint64_t WINDOWS_FOR_A_BLOCK = 5;

  explicit Uploads(const service_files::MeshUploadBudget& budget = {},
                   Instant now = std::chrono::steady_clock::now());

  // Tells the height of this node's newest block, at any time and without a lock. Until this is
  // called, no block counts as new.
  void follow(std::function<std::uint64_t()> newest_height) const;

  // At most one to eight uploads at a time, and fewer over a slow line; whoever waits for a place
  // gives up after `wait_window`, at most 60 seconds.
  Reply<> configure(unsigned parallelism, std::chrono::nanoseconds wait_window);

  // Nothing while others wait or all places are taken.
  std::optional<Permit> try_acquire(const Taker& taker = {},
                                    Instant now = std::chrono::steady_clock::now()) const;
  // Takes its turn, and nothing if that comes too late. `tell_queued` runs once if it must wait;
  // its failure ends the wait. While others wait, no network keeps more than a quarter of the
  // places, and who has had the block already comes last.
  Reply<std::optional<Permit>> acquire(const Deadline& deadline, const Cancellation& cancellation,
                                       const std::function<Reply<>()>& tell_queued,
                                       const Taker& taker = {},
                                       const WantedBlock& block = {}) const;

  // For whom there was no place: when it may be his turn. One after the other, since many peers ask
  // a few times only.
  std::chrono::nanoseconds next_turn(const Taker& taker, const WantedBlock& block,
                                     Instant now) const;

  // Bytes for one answer, or how long the peer has to wait for them. What is more than a whole
  // window allows gets a window for itself.
  std::expected<BodyReservation, std::chrono::nanoseconds> reserve(const Taker& taker,
                                                                   UploadClass kind,
                                                                   std::uint64_t bytes,
                                                                   Instant now) const;
  // The same for the body of a block. A long one needs a window of which little is used.
  std::expected<BodyReservation, std::chrono::nanoseconds> reserve_block(const Taker& taker,
                                                                         const WantedBlock& block,
                                                                         std::uint64_t bytes,
                                                                         Instant now) const;

  // So many bytes have arrived at a peer behind the end of his upload.
  void delivered(const Taker& taker, std::uint64_t bytes, Instant now) const;

  UploadSnapshot snapshot(Instant now) const;

 private:
  struct State;
  Permit take_place(const Taker& taker, Instant now) const;
  BodyReservation charge(const Taker& taker, UploadClass kind, const WantedBlock& block,
                         std::uint64_t bytes, Instant now) const;

  std::shared_ptr<State> state_;
};

// One place among the uploads, free again when this is destroyed, or for others while the peer
// reads slowly.
class Uploads::Permit {
 public:
  Permit(Permit&&) noexcept = default;
  Permit& operator=(Permit&&) = delete;
  ~Permit();

  // Others wait for it, and its network has too many: the upload should end.
  bool awaited() const { return wishes_->awaited; }
  // It would be better if the peer took the rest later.
  bool later() const { return wishes_->later; }

 private:
  friend class Uploads;
  struct Wishes {
    std::atomic<bool> awaited = false;
    std::atomic<bool> later = false;
  };
  Permit(std::shared_ptr<State> state, std::uint64_t ticket, std::shared_ptr<const Wishes> wishes)
      : state_(std::move(state)), ticket_(ticket), wishes_(std::move(wishes)) {}

  std::shared_ptr<State> state_;
  std::uint64_t ticket_;
  std::shared_ptr<const Wishes> wishes_;
};

// Bytes set aside for one answer. What is not written goes back to the same window.
class Uploads::BodyReservation {
 public:
  BodyReservation(BodyReservation&&) noexcept = default;
  BodyReservation& operator=(BodyReservation&&) = delete;
  ~BodyReservation();

  void wrote(std::uint64_t bytes);
  // So many have arrived at the peer since the last call. They show how fast he is, and the line.
  void moved(std::uint64_t bytes, Instant now) const;

 private:
  friend class Uploads;
  BodyReservation(std::shared_ptr<State> state, std::uint64_t ticket)
      : state_(std::move(state)), ticket_(ticket) {}

  std::shared_ptr<State> state_;
  std::uint64_t ticket_;
};

}  // namespace korvane::peers
