#pragma once

#include "foundation/values/bytes/bytes.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::wallet {

// SHA-256 of the program that runs. Work that another version has verified does not count.
Result<Id> program_digest();

}  // namespace korvane::wallet
