#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace korvane::updates {

// The version of a release, as in "1.12.0": three numbers without anything in front or behind.
struct Version {
  std::uint32_t major = 0;
  std::uint32_t minor = 0;
  std::uint32_t patch = 0;

  static std::optional<Version> parse(std::string_view text);
  std::string text() const;

  auto operator<=>(const Version&) const = default;
};

}  // namespace korvane::updates
