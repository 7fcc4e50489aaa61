#pragma once

#include "tests/harness/network_room.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {

// A node without a chain starts from a signed checkpoint of running nodes. With `--kill` that is
// tried as often as the option says, and the process is killed each time, while the nodes go on.
Result<> run_newcomer(const Call& call, const std::string& directory);

// The same with one honest source that its operator trusts, and three that it finds by itself, who
// all cheat in one way.
Result<> run_cheated_newcomer(harness::NetworkRoom room, const std::string& directory,
                              const std::string& way);
// One of these sources. It begins anew on a machine of the room.
Result<> run_source(const Call& call, const std::string& directory);

}  // namespace korvane::lab
