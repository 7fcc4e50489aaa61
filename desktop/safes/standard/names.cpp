#include "desktop/safes/standard/names.hpp"

#include "foundation/system/machine/entropy.hpp"
#include "foundation/values/bytes/utf8.hpp"

namespace korvane::safes {

SafeResult<ItemId> random_item_id() {
  ItemId id;
  if (!system::fill_random(id.bytes)) return std::unexpected(SafeError::random);
  return id;
}

SafeResult<> validate_name(std::string_view name) {
  constexpr std::string_view refused("\0/\\", 3);
  if (name.empty() || name.size() > 255 || name == "." || name == ".." ||
      name.find_first_of(refused) != std::string_view::npos || !is_utf8(bytes_of(name))) {
    return std::unexpected(SafeError::invalid_name);
  }
  return {};
}

}  // namespace korvane::safes
