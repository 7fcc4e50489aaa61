#pragma once

#include "node/sync/rounds/conversation.hpp"

namespace korvane::sync {

// Fetches a body in a round. The header hub sees it come, and ends it once another connection has
// brought it. Nothing: the peer has no time for it, or does not have it any more; it is left alone
// for a while.
RoundResult<std::optional<peers::FetchedBody>> fetch_round_body(Conversation& session,
                                                                const ledger::Header& header,
                                                                const peers::BodyClaim& claim);

}  // namespace korvane::sync
