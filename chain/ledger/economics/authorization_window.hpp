#pragma once

#include <cstdint>
#include <string_view>

#include "foundation/values/errors/result.hpp"

namespace korvane::ledger {

// The heights, both ends included, at which a signed operation may enter a block. Its signers need
// not know exactly when that will be.
struct AuthorizationWindow {
  static constexpr std::uint64_t LEAST_HEIGHTS = 288;  // a day

  std::uint64_t start_height = 0;
  std::uint64_t end_height = 0;

  bool operator==(const AuthorizationWindow&) const = default;

  // `subject` names what is authorized and begins the error's text.
  Result<> validate(std::string_view subject) const;
  bool contains(std::uint64_t height) const {
    return start_height <= height && height <= end_height;
  }
};

}  // namespace korvane::ledger
