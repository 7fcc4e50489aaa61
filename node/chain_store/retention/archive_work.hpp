#pragma once

#include "foundation/concurrency/limits/budget_diagnostic.hpp"

namespace korvane::chain_store::retention {

// Reserves memory to restore an archived state and execute blocks on it. Pass the budget for copies
// of the state, which grows with the chain, and not the budget for blocks.
budget_diagnostic::Result<Budget::Reservation> reserve_archive_work(std::uint64_t state_bytes,
                                                                    std::uint64_t largest_body,
                                                                    const Budget& budget);

}  // namespace korvane::chain_store::retention
