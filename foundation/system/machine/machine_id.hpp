#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace korvane::system {

// What this installation of the system is called, in 32 hex digits. Whoever stores or tells it
// hashes it first. Some systems get another one with each start, and some have none.
std::optional<std::string> machine_id();
// The same from the content of the system's file, for tests.
std::optional<std::string> machine_id_from(std::string_view file);

}  // namespace korvane::system
