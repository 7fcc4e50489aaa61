#include "desktop/safes/session/uuid.hpp"

#include "foundation/values/errors/result.hpp"

namespace korvane::safes {

std::string uuid_text(const ItemId& id) {
  std::string text = to_hex(id);
  for (const std::size_t hyphen : {8u, 13u, 18u, 23u}) text.insert(hyphen, 1, '-');
  return text;
}

std::optional<ItemId> uuid_from_text(std::string_view text) {
  std::string digits(text);
  std::erase(digits, '-');
  const auto id = from_hex<16>(digits);
  if (!id || uuid_text(*id) != text) return std::nullopt;
  return id;
}

SafeResult<std::string> random_uuid() {
  ItemId id = KORVANE_TRY(random_item_id());
  id.bytes[6] = static_cast<std::uint8_t>((id.bytes[6] & 0x0f) | 0x40);
  id.bytes[8] = static_cast<std::uint8_t>((id.bytes[8] & 0x3f) | 0x80);
  return uuid_text(id);
}

}  // namespace korvane::safes
