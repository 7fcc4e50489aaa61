#include "foundation/values/json/value.hpp"

#include <utility>

namespace korvane {

JsonValue::JsonValue() = default;
JsonValue::JsonValue(std::nullptr_t) {}
JsonValue::JsonValue(double value) : value_(value) {}
JsonValue::JsonValue(std::string value) : value_(std::move(value)) {}
JsonValue::JsonValue(std::string_view value) : value_(std::string(value)) {}
JsonValue::JsonValue(const char* value) : value_(std::string(value)) {}
JsonValue::JsonValue(JsonArray value) : value_(std::move(value)) {}
JsonValue::JsonValue(JsonObject value) : value_(Members(std::move(value))) {}

JsonValue::Members::Members(JsonObject members) : list(std::move(members)) {}
JsonValue::Members::Members(const Members&) = default;
JsonValue::Members::Members(Members&&) noexcept = default;
JsonValue::Members& JsonValue::Members::operator=(const Members&) = default;
JsonValue::Members& JsonValue::Members::operator=(Members&&) noexcept = default;
JsonValue::Members::~Members() = default;
bool JsonValue::Members::operator==(const Members&) const = default;

bool JsonValue::is_null() const { return std::holds_alternative<std::monostate>(value_); }
const JsonArray* JsonValue::array() const { return std::get_if<JsonArray>(&value_); }
const JsonObject* JsonValue::object() const {
  const auto* members = std::get_if<Members>(&value_);
  return members == nullptr ? nullptr : &members->list;
}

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
