#include "node/chain_driver/acceptance/owner.hpp"

namespace korvane::chain_driver {

Result<bool> canonical_contains(Owner& owner, const ledger::Header& header) {
  const auto ours = KORVANE_TRY(owner.header(header.height));
  if (!ours) return false;
  const Id id = KORVANE_TRY(or_text(header.id(), "canonical identity rejected"));
  return ours->id() == id;
}

}  // namespace korvane::chain_driver
