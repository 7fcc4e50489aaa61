#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "foundation/values/bytes/bytes.hpp"

namespace korvane {

// The standard alphabet with padding. Only the one form that `to_base64` writes is read.
std::string to_base64(ByteView bytes);
std::optional<Bytes> bytes_from_base64(std::string_view text);

}  // namespace korvane
