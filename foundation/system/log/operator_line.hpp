#pragma once

#include <string_view>

namespace korvane::system {

// One line on standard error for the person who runs the program. The texts are behaviour; nothing
// else is printed there. Lines of several threads never mix.
void operator_line(std::string_view text);

}  // namespace korvane::system
