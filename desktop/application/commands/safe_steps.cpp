#include "desktop/application/commands/safe_steps.hpp"

#include "desktop/safes/fixed_size/geometry.hpp"
#include "desktop/safes/standard/new_folder.hpp"
#include "foundation/values/bytes/utf8.hpp"

namespace korvane::application {

namespace {

bool is_blank(std::string_view text) {
  while (const auto character = take_character(text)) {
    if (!is_white_space(*character)) return false;
  }
  return text.empty();
}

}  // namespace

std::unexpected<CommandError> refuse(std::string code, std::string message) {
  return std::unexpected(CommandError{std::move(code), std::move(message)});
}

CommandResult<> check_safe_name(std::string_view name) {
  constexpr std::size_t MOST_BYTES = 120;
  if (is_blank(name) || name == "." || name == ".." ||
      name.find_first_of("/\\") != std::string_view::npos || name.size() > MOST_BYTES) {
    return refuse("INVALID_NAME", "Enter a valid safe name.");
  }
  return {};
}

CommandResult<> check_safe_place(const platform::Path& folder, bool fixed) {
  constexpr std::uint64_t EMPTY_STANDARD_SAFE = 8192;  // two small files
  return map_error(
      safes::NewFolder::check(folder, fixed ? safes::SEGMENT_BYTES : EMPTY_STANDARD_SAFE),
      [](safes::SafeError error) { return safes::safe_operation_failed(error); });
}

CommandResult<Guarded<safes::SafeAdapter>::Lock> lock_bridge(safes::Bridge& bridge,
                                                             const Cancellation& cancellation) {
  auto adapter = KORVANE_TRY(bridge.lock());
  if (cancellation.is_cancelled()) {
    return refuse("OPERATION_INTERRUPTED", "The operation was interrupted.");
  }
  // The update ends the application soon, and would interrupt the command.
  if (bridge.ends_soon()) {
    return refuse("UPDATE_INSTALLING", "An update is being installed. Try again afterwards.");
  }
  return adapter;
}

}  // namespace korvane::application
