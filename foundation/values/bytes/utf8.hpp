#pragma once

#include "foundation/values/bytes/bytes.hpp"

namespace korvane {

// Whether the bytes are text: whole characters in their shortest form, no surrogates, nothing above
// U+10FFFF.
bool is_utf8(ByteView bytes);

}  // namespace korvane
