#pragma once

#include "desktop/safes/safe_error.hpp"

namespace korvane::approval_device {

using safes::or_safe_error;
using safes::SafeError;
using safes::SafeResult;

inline std::unexpected<SafeError> refuse(SafeError error) { return std::unexpected(error); }

}  // namespace korvane::approval_device
