#pragma once

#include <span>
#include <string>
#include <vector>

#include "chain/stark/prover/proof.hpp"

namespace korvane::stark {

// A proof divided into its parts, so that each of them can be damaged. None is empty.
struct ProofPart {
  std::string name;
  std::span<Field> elements;
};
std::vector<ProofPart> parts_of(Proof& proof);

}  // namespace korvane::stark
