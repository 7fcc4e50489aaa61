#pragma once

#include "foundation/crypto/sealing/safe_error.hpp"

namespace korvane::approval_device {

inline std::unexpected<crypto::SafeError> refuse(crypto::SafeError error) {
  return std::unexpected(error);
}

}  // namespace korvane::approval_device
