#include "node/block_building/templates/position.hpp"

namespace korvane::block_building {

const ledger::PublicRecord& record_of(const CandidatePosition& position) {
  if (const auto* ready = std::get_if<ReadyPosition>(&position)) return ready->transaction.record;
  return std::get<PreparedPadding>(position).record();
}

const proofs::FeeOpening& opening_of(const CandidatePosition& position) {
  if (const auto* ready = std::get_if<ReadyPosition>(&position)) return ready->opening;
  return std::get<PreparedPadding>(position).opening();
}

}  // namespace korvane::block_building
