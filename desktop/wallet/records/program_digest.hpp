#pragma once

#include "foundation/values/bytes/bytes.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::wallet {

// SHA-256 of the program that runs. What was verified by another one does not count.
Result<Id> program_digest();

}  // namespace korvane::wallet
