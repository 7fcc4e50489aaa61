#include "desktop/application/start/roles.hpp"

#include <algorithm>

namespace korvane::application {

std::optional<int> run_role(std::span<const Role> roles, std::span<const std::string> arguments) {
  if (arguments.empty()) return std::nullopt;
  const auto role = std::ranges::find(roles, arguments[0], &Role::argument);
  if (role == roles.end()) return std::nullopt;
  return role->run(arguments.subspan(1));
}

}  // namespace korvane::application
