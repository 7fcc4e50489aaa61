#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace korvane::application {

// What the desktop program is in place of the application, if its first argument says so.
struct Role {
  std::string_view argument;
  // Gets the arguments behind it, and answers with the exit status of the process.
  int (*run)(std::span<const std::string> arguments);
};

// The exit status of the role that has run, or nothing.
std::optional<int> run_role(std::span<const Role> roles, std::span<const std::string> arguments);

}  // namespace korvane::application
