#include "node/peers/channel/channel_error.hpp"

#include <fmt/format.h>

#include <utility>

namespace korvane::peers {

namespace {

thread_local std::optional<IoError> last_failure;

}  // namespace

std::string_view text(ChannelError error) {
  switch (error) {
    case ChannelError::rejected:
      return "rejected";
    case ChannelError::negotiation:
      return "negotiation failed";
    case ChannelError::exchange:
      return "identity exchange interrupted";
    case ChannelError::io:
      return "connection unavailable";
    case ChannelError::exhausted:
      return "refused by a limit";
    case ChannelError::not_configured:
      return "not configured";
  }
  return "unknown error";
}

ChannelError io_error(const IoError& error) {
  last_failure = error;
  return error.kind == IoError::Kind::invalid_data ? ChannelError::rejected : ChannelError::io;
}

ChannelError budget_error(const BudgetError& error) {
  return error.kind == BudgetError::Kind::unavailable ? ChannelError::io : ChannelError::exhausted;
}

std::optional<IoError> take_io_failure() { return std::exchange(last_failure, std::nullopt); }

std::string reason(ChannelError error) {
  const auto failure = take_io_failure();
  return fmt::format("code {}, {}{}{}", static_cast<int>(error), text(error), failure ? ": " : "",
                     failure ? failure->text : "");
}

}  // namespace korvane::peers
