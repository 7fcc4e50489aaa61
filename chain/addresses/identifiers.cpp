#include "chain/addresses/identifiers.hpp"

namespace korvane::addresses {

Result<Id> network(std::string_view text) {
  const Id id = KORVANE_TRY(hex_array<32>(text));
  if (id == Id{}) return fail("A nonzero native network ID is required.");
  return id;
}

}  // namespace korvane::addresses
