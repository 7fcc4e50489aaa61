#pragma once

#include "node/bootstrap/download/cold_session.hpp"
#include "node/bootstrap/download/download.hpp"
#include "node/bootstrap/download/operation.hpp"

namespace korvane::bootstrap {

// Where a download stands, for the events.
struct ObjectCursor {
  std::optional<std::uint64_t> requested_height;
  std::optional<std::uint64_t> durable_header_height;  // the highest, when they come upwards
  std::optional<std::uint64_t> durable_header_suffix;  // how many, when they come from the head
  std::string_view object = {};                        // "snapshot", "receipt" or "native_tail"
  std::uint64_t offset = 0;

  // Whether both stand at the same object.
  bool same_object(const ObjectCursor& other) const {
    return object == other.object && requested_height == other.requested_height;
  }
  bool operator==(const ObjectCursor&) const = default;
};

// How long to wait before a source is asked again; nothing: it had its chance. The last source gets
// patience, the others leave their place quickly. `tail_waits`: a block was not there so many
// times.
std::optional<std::chrono::milliseconds> retry_delay(bool last, const Failure& failure,
                                                     std::uint32_t attempt,
                                                     std::optional<std::uint32_t> tail_waits);
// At least as long as the peer has asked for, but never longer than a minute.
std::chrono::milliseconds hinted_wait(std::chrono::milliseconds wait, const Failure& failure);

// The connection to the source that serves at the moment. It is opened anew whenever it breaks or
// is worn out, and can move to another source that has the same offer.
class Acquisition {
 public:
  Acquisition(const Download& run, const Source& source) : run_(run), source_(&source) {}
  ~Acquisition() { retire(); }
  Acquisition(const Acquisition&) = delete;
  Acquisition& operator=(const Acquisition&) = delete;

  const Source& source() const { return *source_; }
  void bind(const Manifest& offer, ByteView record);
  void move_to(const Source& source);
  void retire();

  // One thing to be asked for.
  struct Step {
    std::string_view stage;        // "offer", "headers" or "objects"
    std::string_view acquisition;  // what is fetched; empty: the object of the cursor
    ColdSession::Ask ask;
    std::function<Result<>(const Operation&)> prepare = {};  // before each attempt; may wait
    std::chrono::nanoseconds time = ColdSession::ROUND_TIME;
  };
  // A connection to a source that has the offer.
  Acquired<> ready(Operation& operation, std::uint32_t attempts, bool last);
  // One round over it.
  Acquired<> round(Operation& operation, const Step& step);
  // As often as is worth it. Unless it is the `last` source, it gets less time, and who has brought
  // nothing until then is not asked again.
  Acquired<> round_with_retry(Operation& operation, Step step, bool last);

  void report(const Failure& failure, const Operation& operation, std::uint32_t retries) const;

  ObjectCursor cursor;      // kept by those who ask
  bool one_header = false;  // the last round with headers broke off: ask for less

 private:
  Acquired<> connect(Operation& operation);
  // Whether it still has the offer. A new source, and the last one, may have it as their newest
  // only.
  Acquired<bool> confirm_offer(Operation& operation, bool last);
  peers::ChannelResult<peers::Peer> dial(const Cancellation& cancelled) const;
  void note_interruption(const Failure& failure);

  struct Bound {
    Bytes record;
    Id binding, checkpoint_id, head_id;
    std::uint64_t checkpoint_height = 0, head_height = 0;
  };
  const Download& run_;
  const Source* source_;
  std::optional<Bound> offer_;
  std::optional<ColdSession> live_;
  bool stale_ = false;     // the peer wants a new connection
  bool fresh_ = false;     // the source has not shown yet that it has the offer
  bool delivers_ = false;  // something has come from the source
  bool fallback_reported_ = false;
};

}  // namespace korvane::bootstrap
