#pragma once

#include "tools/lab/wallet/directory.hpp"

namespace korvane::lab {

// What can be wrong with a wallet service, as "dead, slow, damaged, behind, fork or forged". The
// last two concern its directory, see directory.hpp.
std::string fault_names();
bool is_fault(const std::string& name);

// The answers of a service that has this fault. Without one they are honest.
Answers spoiled(Answers honest, const std::string& fault);

}  // namespace korvane::lab
