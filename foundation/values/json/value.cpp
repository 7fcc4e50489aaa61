#include "foundation/values/json/value.hpp"

namespace korvane {

std::optional<bool> JsonValue::boolean() const {
  const auto* value = std::get_if<bool>(&value_);
  if (value == nullptr) return std::nullopt;
  return *value;
}

std::optional<std::uint64_t> JsonValue::u64(std::uint64_t most) const {
  const auto* value = std::get_if<std::uint64_t>(&value_);
  if (value == nullptr || *value > most) return std::nullopt;
  return *value;
}

std::optional<std::int64_t> JsonValue::i64() const {
  if (const auto* value = std::get_if<std::int64_t>(&value_)) return *value;
  const auto value = u64(std::numeric_limits<std::int64_t>::max());
  if (!value) return std::nullopt;
  return static_cast<std::int64_t>(*value);
}

std::optional<std::string_view> JsonValue::text() const {
  const auto* value = std::get_if<std::string>(&value_);
  if (value == nullptr) return std::nullopt;
  return *value;
}

const JsonValue* JsonValue::find(std::string_view key) const {
  if (const auto* members = object()) {
    for (const auto& member : *members) {
      if (member.key == key) return &member.value;
    }
  }
  return nullptr;
}

bool JsonValue::operator==(const JsonValue&) const = default;

}  // namespace korvane
