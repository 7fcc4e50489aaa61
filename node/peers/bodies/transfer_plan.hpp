#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <optional>
#include <utility>

#include "foundation/concurrency/limits/deadline.hpp"
#include "node/peers/bodies/ownership/body_claim.hpp"
#include "node/peers/bodies/piece_descriptor.hpp"

// How a download in pieces fails, what it may cost and when it ends.
namespace korvane::peers::propagation {

enum class TransferError : std::uint8_t {
  refused = 0,   // a limit or rule is broken
  capacity = 1,  // no memory, or the body was handed over already
  expired = 2,
  cancelled = 3,
  unknown_source = 4,  // or no place for one more
  unexpected = 5,      // nobody asked for this
  bad_piece = 6,
  incomplete = 7,
  claim_mismatch = 8,  // another body than the one that was claimed
  invalid_body = 9,    // all pieces are right, and yet it is no block body
};

struct TransferFailure {
  TransferError error = TransferError::refused;
  std::optional<AuthenticationError> reason;  // of a bad piece
  std::optional<Id> source;                   // who answers for an invalid body

  TransferFailure(TransferError what) : error(what) {}
  TransferFailure(AuthenticationError why) : error(TransferError::bad_piece), reason(why) {}
};

template <class T = void>
using TransferResult = std::expected<T, TransferFailure>;

[[nodiscard]] inline std::unexpected<TransferFailure> refuse(TransferFailure failure) {
  return std::unexpected(std::move(failure));
}

// Bytes on the wire that asking may cost, and what each piece adds.
inline constexpr std::uint64_t REQUEST_BYTES = 128;

// How much one body may cost.
struct TransferPlan {
  static constexpr std::size_t MOST_SOURCES = 8;

  std::uint64_t attempts = 4;             // at its metadata, and as many batches; 1 to 4
  std::uint64_t bytes = 0;                // on the wire, in all
  std::uint64_t attempts_per_source = 1;  // always 1
  std::uint64_t bytes_per_source = 0;
  std::uint64_t sources = 3;          // that deliver pieces at the same time, 1 to MOST_SOURCES
  std::chrono::nanoseconds window{};  // at most LONGEST_BODY_TIME
};

// When a download ends, whoever ends it.
struct TransferBounds {
  Instant start;
  std::chrono::nanoseconds window;
  Cancellation cancelled;
  std::optional<BodyClaim::Bounds> claim;

  Deadline deadline() const;
  TransferResult<> check(Instant now) const;
};

}  // namespace korvane::peers::propagation
