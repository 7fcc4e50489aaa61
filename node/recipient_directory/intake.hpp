#pragma once

#include <string>

#include "foundation/concurrency/limits/deadline.hpp"
#include "foundation/concurrency/threads/threads.hpp"
#include "node/recipient_directory/replica.hpp"

namespace korvane::recipient_directory {

// The way in for the directory's own service. It leaves in a folder that only this user can reach:
//   head.bin                  a signed head
//   HASH/COUNT.page           the page that begins behind so many records; HASH is that of the head
// One look takes one page. What is missing or not private is passed over in silence.
Taken<> take_in(Replica& replica, const std::string& folder);

// Looks twice a second until `stop`. Tells the operator why something was not taken, once.
Result<Thread> start_intake(Replica& replica, std::string folder, const Cancellation& stop);

}  // namespace korvane::recipient_directory
