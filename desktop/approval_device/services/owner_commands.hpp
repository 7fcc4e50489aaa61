#pragma once

#include <functional>
#include <variant>

#include "desktop/approval_device/protocol/local_peer.hpp"
#include "desktop/approval_device/protocol/owner_identity.hpp"
#include "desktop/approval_device/protocol/records.hpp"
#include "foundation/concurrency/time/clock.hpp"

namespace korvane::approval_device {

struct Refill {
  std::uint64_t total = 0;  // openings granted so far, with those that are used
  std::uint64_t more = 0;
};
struct Revocation {};
using OwnerRequest = std::variant<Refill, Revocation>;

// Sends an owner's command and waits for the device's receipt. If the connection ends without one,
// the same command goes out once more through a new channel: it takes effect once, and the device
// confirms it again. `connect` is asked for each channel; if the first one fails, its error comes
// back, and for everything else CONTROLLED_COMMAND_FAILED.
CommandResult<> submit_command(const std::function<CommandResult<Session>()>& connect,
                               const OwnerIdentity& owner, const OpeningRecord& record,
                               const OwnerRequest& request, const Clock& clock);

}  // namespace korvane::approval_device
