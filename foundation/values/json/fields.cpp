#include "foundation/values/json/fields.hpp"

#include <fmt/format.h>

namespace korvane {

namespace {

std::unexpected<Error> wrong(std::string_view key) {
  return fail(fmt::format("invalid value of field `{}`", key));
}

}  // namespace

JsonFields::JsonFields(const JsonValue& value)
    : object_(value.object()),
      array_(value.array()),
      seen_(object_ == nullptr ? 0 : object_->size()) {}

Result<JsonFields> JsonFields::of_object(const JsonValue& value) {
  if (value.object() == nullptr) return fail("expected a JSON object");
  return JsonFields(value);
}

Result<JsonFields> JsonFields::of_record(const JsonValue& value) {
  if (value.array() == nullptr) return of_object(value);
  return JsonFields(value);
}

const JsonValue* JsonFields::take(std::string_view key) {
  if (array_ != nullptr) return next_ < array_->size() ? &(*array_)[next_++] : nullptr;
  // Begins after the field found last, because callers usually read the fields in the order of the
  // object.
  for (std::size_t i = 0; i < object_->size(); ++i) {
    const std::size_t at = (next_ + i) % object_->size();
    if ((*object_)[at].key != key) continue;
    if (!seen_[at]) ++taken_;
    seen_[at] = true;
    next_ = at + 1;
    return &(*object_)[at].value;
  }
  return nullptr;
}

Result<const JsonValue*> JsonFields::value(std::string_view key) {
  const auto* found = take(key);
  if (found == nullptr) return fail(fmt::format("missing field `{}`", key));
  return found;
}

const JsonValue* JsonFields::optional(std::string_view key) {
  const auto* found = take(key);
  return found == nullptr || found->is_null() ? nullptr : found;
}

Result<std::uint64_t> JsonFields::u64(std::string_view key, std::uint64_t most) {
  const auto* found = KORVANE_TRY(value(key));
  const auto number = found->u64(most);
  if (!number) return wrong(key);
  return *number;
}

Result<bool> JsonFields::boolean(std::string_view key) {
  const auto* found = KORVANE_TRY(value(key));
  const auto flag = found->boolean();
  if (!flag) return wrong(key);
  return *flag;
}

Result<std::string_view> JsonFields::text(std::string_view key) {
  const auto* found = KORVANE_TRY(value(key));
  const auto text = found->text();
  if (!text) return wrong(key);
  return *text;
}

Result<> JsonFields::read_hex(std::string_view key, std::span<std::uint8_t> out) {
  const auto letters = KORVANE_TRY(text(key));
  if (!hex_into(letters, out)) return wrong(key);
  return {};
}

Result<> JsonFields::read_byte_array(std::string_view key, std::span<std::uint8_t> out) {
  const auto* found = KORVANE_TRY(value(key));
  const auto* numbers = found->array();
  if (numbers == nullptr || numbers->size() != out.size()) return wrong(key);
  for (std::size_t i = 0; i < out.size(); ++i) {
    const auto byte = (*numbers)[i].u64(255);
    if (!byte) return wrong(key);
    out[i] = static_cast<std::uint8_t>(*byte);
  }
  return {};
}

Result<> JsonFields::finish() const {
  if (array_ != nullptr) {
    if (next_ != array_->size()) return fail("too many values for the fields of a record");
    return {};
  }
  if (taken_ == object_->size()) return {};
  for (std::size_t i = 0; i < object_->size(); ++i) {
    if (!seen_[i]) return fail(fmt::format("unknown field `{}`", (*object_)[i].key));
  }
  return {};
}

JsonValue json_byte_array(ByteView bytes) { return JsonArray(bytes.begin(), bytes.end()); }

}  // namespace korvane
