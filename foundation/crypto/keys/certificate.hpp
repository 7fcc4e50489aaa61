#pragma once

#include <string_view>

namespace korvane::crypto {

// Whether the text holds an X.509 certificate in PEM form. Says nothing of whom it vouches for.
bool is_certificate(std::string_view pem);

}  // namespace korvane::crypto
