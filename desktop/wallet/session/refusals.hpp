#pragma once

#include <string_view>

#include "foundation/values/errors/command_error.hpp"

namespace korvane::wallet {

// What the user is told when a worker has refused with this word.
CommandError refusal_of(std::string_view word);

}  // namespace korvane::wallet
