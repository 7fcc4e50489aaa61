#pragma once

#include <string>

#include "node/runtime/service/verifier.hpp"

namespace korvane::runtime {

// The node, from start to end: the body of the command `run`. Returns once it was asked to stop, or
// with the reason why it cannot go on.
Result<> run_configured(const std::string& directory, const std::string& configuration,
                        const std::string& expected_genesis, const ProofSystem& proofs);

}  // namespace korvane::runtime
