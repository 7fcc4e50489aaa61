#pragma once

#include <string_view>

namespace korvane::application {

// Whether the page may send this command at all: a fixed list, whatever the program could do.
bool is_granted(std::string_view command);

// Whether it is refused by a program that is built for standard safes only.
bool needs_other_vaults(std::string_view command);

}  // namespace korvane::application
