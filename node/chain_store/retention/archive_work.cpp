#include "node/chain_store/retention/archive_work.hpp"

#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::chain_store::retention {

budget_diagnostic::Result<Budget::Reservation> reserve_archive_work(std::uint64_t state_bytes,
                                                                    std::uint64_t largest_body,
                                                                    const Budget& budget) {
  constexpr std::uint64_t MOST_STATE_BYTES = 1'152'921'504'606'322'687;
  constexpr std::uint64_t FIXED_BYTES = 8 << 20;
  constexpr std::uint64_t COPIES = 3;  // the bytes, the state that is made of them, and its tables
  if (state_bytes > MOST_STATE_BYTES) {
    return fail("checkpoint archive workspace bound overflow");
  }
  const auto body = checked_mul<std::uint64_t>(largest_body, 4);
  if (!body) return fail("checkpoint suffix workspace bound overflow");
  const auto total = checked_add(COPIES * state_bytes + FIXED_BYTES, *body);
  if (!total) return fail("checkpoint preparation workspace bound overflow");
  return budget_diagnostic::reserve(budget, *total,
                                    budget_diagnostic::Operation::archive_preparation,
                                    "checkpoint archive preparation budget unavailable");
}

}  // namespace korvane::chain_store::retention
