#include "chain/ledger/economics/authorization_window.hpp"

#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::ledger {

Result<> AuthorizationWindow::validate(std::string_view subject) const {
  const auto earliest_end = checked_add(start_height, LEAST_HEIGHTS - 1);
  if (!earliest_end) return fail(std::string(subject) + " authorization window overflows");
  if (start_height == 0 || end_height < *earliest_end) {
    return fail(std::string(subject) + " authorization window is shorter than 288 blocks");
  }
  return {};
}

}  // namespace korvane::ledger
