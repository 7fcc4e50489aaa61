#pragma once

#include <span>
#include <string_view>

namespace korvane::application {

// What the page may send at all, in the order of the names: a fixed list, whatever the program
// could do. A test compares it with the commands that the program has.
std::span<const std::string_view> granted_commands();
bool is_granted(std::string_view command);

// Whether it is refused by a program that is built for standard safes only.
bool needs_other_vaults(std::string_view command);

}  // namespace korvane::application
