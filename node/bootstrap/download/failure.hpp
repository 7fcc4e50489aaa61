#pragma once

#include <chrono>
#include <expected>
#include <optional>
#include <string_view>

#include "node/peers/channel/channel_error.hpp"
#include "node/sync/rounds/round_error.hpp"

namespace korvane::bootstrap {

// Why a source was of no use, in the words of the events. An empty word is none.
struct Failure {
  std::string_view stage;
  std::string_view reason;
  std::string_view acquisition = {};  // what was being fetched
  bool retryable = false;
  bool exhausted = false;  // the time, rounds or connections of the operation are used up
  std::optional<std::uint32_t> connection_retries = {};
  std::optional<std::chrono::milliseconds> retry_after = {};  // as the peer has asked

  static Failure network(std::string_view stage, const sync::RoundError& error);
  static Failure network(std::string_view stage, peers::ChannelError error);
  // Trouble with what is stored here.
  static Failure local(std::string_view stage, const Error& error);

  // The peer has hung up while headers came.
  bool header_round_interrupted() const;
  // The source lacks an object now, and may have it later.
  bool supply_wait() const;
  // Another offer may be had where this one is gone.
  bool offer_gone() const;
};

template <class T = void>
using Acquired = std::expected<T, Failure>;

}  // namespace korvane::bootstrap
