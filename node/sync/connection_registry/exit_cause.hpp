#pragma once

#include <cstdint>
#include <string_view>

#include "node/peers/channel/channel_error.hpp"

namespace korvane::sync {

// Why a connection has ended, as far as it is counted.
enum class ExitCause : std::uint8_t {
  unknown = 0,
  local_shutdown = 1,
  local_retire = 2,
  local_admission = 3,
  read_eof = 4,
  connection_reset = 5,
  deadline = 6,
  broken_pipe = 7,
  protocol_rejected = 8,
  completed = 9,
  worker_panicked = 10,
};
inline constexpr std::size_t EXIT_CAUSES = 11;

std::string_view text(ExitCause cause);
// Which side has closed: "local", "read" or "unknown".
std::string_view direction(ExitCause cause);

// Failures of connections have many sentences. The status knows them by fixed words; what is not
// in its list is "peer_worker_other_failure".
std::string_view worker_error_code(std::string_view failure);
// In which phase of a connection the code arises; nothing: in any.
std::string_view phase_of(std::string_view code);
// The code decides; where it says nothing, the thread's last failure of input or output does.
ExitCause exit_cause(std::string_view code, const std::optional<IoError>& failure);

}  // namespace korvane::sync
