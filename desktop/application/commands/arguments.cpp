#include "desktop/application/commands/arguments.hpp"

#include <fmt/format.h>

#include <limits>
#include <utility>

#include "foundation/values/json/json.hpp"

namespace korvane::application {
namespace {

// Leaves room for a wallet history that the page saves as a table.
constexpr std::size_t MOST_BYTES = std::size_t{64} << 20;

std::optional<std::string> read_text(const JsonValue& value) {
  const auto text = value.text();
  if (!text) return std::nullopt;
  return std::string(*text);
}

std::optional<bool> read_boolean(const JsonValue& value) { return value.boolean(); }
std::optional<std::uint64_t> read_number(const JsonValue& value) { return value.u64(); }

std::optional<std::uint32_t> read_u32(const JsonValue& value) {
  const auto number = value.u64(std::numeric_limits<std::uint32_t>::max());
  if (!number) return std::nullopt;
  return static_cast<std::uint32_t>(*number);
}

std::optional<JsonValue> read_any(const JsonValue& value) { return value; }

}  // namespace

CommandResult<Arguments> Arguments::parse(std::string_view command, ByteView json) {
  auto values = parse_json(json, MOST_BYTES);
  if (!values || values->object() == nullptr) {
    return std::unexpected(
        CommandError{"", fmt::format("{} takes its arguments as an object.", command)});
  }
  return Arguments(command, *std::move(values));
}

std::unexpected<CommandError> Arguments::refuse(std::string_view key) const {
  return std::unexpected(
      CommandError{"", fmt::format("{} needs another argument {}.", command_, key)});
}

template <class Read>
auto Arguments::optional(std::string_view key, Read read) const {
  using Value = decltype(read(values_));
  const JsonValue* const value = values_.find(key);
  if (value == nullptr || value->is_null()) return CommandResult<Value>(Value());
  Value result = read(*value);
  if (!result) return CommandResult<Value>(refuse(key));
  return CommandResult<Value>(std::move(result));
}

template <class Read>
auto Arguments::required(std::string_view key, Read read) const {
  using Value = typename decltype(read(values_))::value_type;
  auto value = optional(key, read);
  if (!value) return CommandResult<Value>(std::unexpected(std::move(value).error()));
  if (!*value) return CommandResult<Value>(refuse(key));
  return CommandResult<Value>(**std::move(value));
}

CommandResult<std::string> Arguments::text(std::string_view key) const {
  return required(key, read_text);
}

CommandResult<bool> Arguments::boolean(std::string_view key) const {
  return required(key, read_boolean);
}

CommandResult<std::uint64_t> Arguments::number(std::string_view key) const {
  return required(key, read_number);
}

CommandResult<std::optional<std::string>> Arguments::optional_text(std::string_view key) const {
  return optional(key, read_text);
}

CommandResult<std::optional<bool>> Arguments::optional_boolean(std::string_view key) const {
  return optional(key, read_boolean);
}

CommandResult<std::optional<std::uint32_t>> Arguments::optional_u32(std::string_view key) const {
  return optional(key, read_u32);
}

CommandResult<JsonValue> Arguments::value(std::string_view key) const {
  return required(key, read_any);
}

}  // namespace korvane::application
