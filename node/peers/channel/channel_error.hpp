#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/concurrency/limits/budget.hpp"
#include "foundation/values/errors/io_error.hpp"
#include "node/identity/identity_error.hpp"

namespace korvane::peers {

// Why a connection failed. Other code passes the numbers on.
enum class ChannelError : std::uint8_t {
  rejected = 0,        // an identity, a binding or a message is not what it must be
  negotiation = 1,     // TLS agreed on something else, or a message of the exchange is out of place
  exchange = 2,        // the connection broke while the identities were exchanged
  io = 3,              // it broke at another time, was cancelled, or took too long
  exhausted = 4,       // a limit on this side
  not_configured = 5,  // this node may not dial the peer on this way
};

std::string_view text(ChannelError error);

template <class T = void>
using ChannelResult = std::expected<T, ChannelError>;

[[nodiscard]] inline std::unexpected<ChannelError> refuse(ChannelError error) {
  return std::unexpected(error);
}

// The code of a failure below, which is also noted for `take_io_failure`.
ChannelError io_error(const IoError& error);
ChannelError budget_error(const BudgetError& error);

// The text of a failure where one of the two found the other's certificate out of date, and sound.
inline constexpr std::string_view OTHER_CLOCK = "the clocks of the two nodes differ";
// And where the other node is not the one that was meant.
inline constexpr std::string_view OTHER_KEY = "the peer has another key than expected";

// The last failure that `io_error` saw on this thread, or none since the last call. Each connection
// has a thread of its own: whoever reports its end finds here what the code does not say.
std::optional<IoError> take_io_failure();
// Why a connection ended, for the log: the code, and that failure. Ask it on the connection's
// thread, once.
std::string reason(ChannelError error);

}  // namespace korvane::peers
