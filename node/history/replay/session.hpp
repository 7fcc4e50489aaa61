#pragma once

#include <iosfwd>
#include <string>

#include "node/history/replay/capture_replay.hpp"

namespace korvane::history {

// Proves captures that lie in a folder, without any node. Takes one action a line,
//   {"version":1,"sequence":1,"action":{"operation":"Seed","capture":[…],"expected":{…}}}
// and answers each with a line: {"result":…,"sequence":1,"version":1}, or "error" in place of
// "result". "Extend" goes on from what was proved, "Inspect" describes it, "Drop" forgets it.
//
// The folder must belong to this user alone. What is written into "replays" there holds whole
// chains, and nobody needs it afterwards.
Result<> verify_session(const std::string& directory, std::istream& actions, std::ostream& answers,
                        const MakeVerifier& make_verifier);

}  // namespace korvane::history
