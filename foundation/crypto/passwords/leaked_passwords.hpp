#pragma once

#include <vector>

namespace korvane::crypto {

// Passwords that were found most often in leaked collections. What stands first is commoner.
std::vector<const char*> leaked_passwords();

}  // namespace korvane::crypto
