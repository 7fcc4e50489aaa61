#pragma once

#include <cstdint>

#include "chain/proofs/notes/slot_witness.hpp"

namespace korvane::proofs {

// The elements 1000 · start, 1000 · start + 1, …
Digest digest_from(std::uint32_t start);

// Bytes 1, 2, … 32.
AssetId issued_asset();

// Transactions that can be proved from snapshot height 1000 on, with `anchors_root()` as the root
// of the recent roots. The first pays an issued asset and a priority fee, the second moves nothing.
AccWitness payment_witness();
AccWitness padding_witness();

}  // namespace korvane::proofs
