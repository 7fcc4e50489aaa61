#pragma once

#include <string_view>

namespace korvane::crypto {

// Whether the text holds an X.509 certificate in PEM form. Does not check its signature, or for
// whom it was issued.
bool is_certificate(std::string_view pem);

}  // namespace korvane::crypto
