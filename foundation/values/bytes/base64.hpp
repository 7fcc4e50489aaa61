#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "foundation/values/bytes/bytes.hpp"

namespace korvane {

// Base64 with the standard alphabet and padding. Only the form that `to_base64` writes is accepted.
std::string to_base64(ByteView bytes);
std::optional<Bytes> bytes_from_base64(std::string_view text);

}  // namespace korvane
