#include "chain/addresses/identifiers.hpp"

namespace korvane::addresses {

Result<Id> parse_network_id(std::string_view text) {
  const Id id = KORVANE_TRY(hex_array<32>(text));
  if (id == Id{}) return fail("A nonzero native network ID is required.");
  return id;
}

}  // namespace korvane::addresses
