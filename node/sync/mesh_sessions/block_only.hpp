#pragma once

#include "node/sync/sessions/session.hpp"

namespace korvane::sync {

// A connection with a mesh peer on which blocks are exchanged and nothing else. So a node knows more
// of its network than its neighbours tell it.
ConnectionOutcome run_block_only(peers::Peer peer, Connection connection,
                                 const SessionContext& context);

}  // namespace korvane::sync
