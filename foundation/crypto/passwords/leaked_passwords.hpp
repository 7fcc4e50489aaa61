#pragma once

#include <vector>

namespace korvane::crypto {

// The 30,000 passwords that were found most often in leaked collections, the commonest first.
std::vector<const char*> leaked_passwords();

}  // namespace korvane::crypto
