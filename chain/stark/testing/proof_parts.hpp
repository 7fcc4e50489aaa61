#pragma once

#include <span>
#include <string>
#include <vector>

#include "chain/stark/prover/proof.hpp"

namespace korvane::stark {

// One part of a proof, for tests that damage each part. No part is empty.
struct ProofPart {
  std::string name;
  std::span<Field> elements;
};
std::vector<ProofPart> parts_of(Proof& proof);

}  // namespace korvane::stark
