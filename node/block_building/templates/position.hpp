#pragma once

#include <variant>
#include <vector>

#include "node/block_building/templates/prepared_padding.hpp"

namespace korvane::block_building {

// A place in the next block: a transaction, or padding that is proved together with the block's
// settlement.
using CandidatePosition = std::variant<ReadyPosition, PreparedPadding>;
using CandidatePositions = std::vector<CandidatePosition>;

const ledger::PublicRecord& record_of(const CandidatePosition& position);
const proofs::FeeOpening& opening_of(const CandidatePosition& position);

}  // namespace korvane::block_building
