#pragma once

#include "node/sync/sessions/session.hpp"

namespace korvane::sync {

// The chain's owner, or the given failure once the deadline is over.
ExitResult<Guarded<chain_driver::Driver>::Lock> owner_before(Guarded<chain_driver::Driver>& driver,
                                                             const Deadline& deadline,
                                                             ExitCode failure);

// Two nodes tell each other what they know of checkpoints. `cursor` belongs to the session; see
// CheckpointRelay::merge.
ExitResult<> exchange_checkpoints(peers::Peer& peer, const Connection& connection,
                                  const SessionContext& context, std::uint64_t& cursor);

}  // namespace korvane::sync
