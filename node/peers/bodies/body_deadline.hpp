#pragma once

#include "foundation/concurrency/limits/deadline.hpp"
#include "node/peers/bodies/forwarding.hpp"
#include "node/peers/bodies/read_progress.hpp"

// What ends the exchange of a body beside its deadline. Each function adds one thing, in any order.
namespace korvane::peers {

// `received` says that the body being read has arrived by another way.
Deadline until_body_read_complete(const Deadline& deadline, Cancellation received);
// For one lease of a body: runs from `start`, ends with the lease at `end` at the latest, and is
// cancelled by the lease's own flag too.
Deadline for_body_lease(const Deadline& deadline, Instant start, Instant end, Cancellation lease);
// Ends with a source that is too slow.
Deadline with_progress(const Deadline& deadline, ReadProgress progress, const ReadPace& pace);
// A body that is passed on outlives the cancellation of who asked for it.
Deadline with_forwarding(const Deadline& deadline, ForwardingGuard forwarding);

}  // namespace korvane::peers
