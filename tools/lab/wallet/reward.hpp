#pragma once

#include <functional>

#include "chain/proofs/notes/encryption.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {

// Returns a function that gives the address, on a network, of the wallet whose words are in the
// file of `--reward`. Empty without that option.
std::function<proofs::PaymentAddress(const Id& network)> reward_of(const Call& call);

}  // namespace korvane::lab
