#include "desktop/updates/manifest/version.hpp"

#include <fmt/format.h>

#include "foundation/values/numbers/decimal.hpp"

namespace korvane::updates {

std::optional<Version> Version::parse(std::string_view text) {
  Version version;
  std::uint32_t* const parts[] = {&version.major, &version.minor, &version.patch};
  for (std::size_t i = 0; i < 3; ++i) {
    const std::size_t end = i < 2 ? text.find('.') : text.size();
    if (end == std::string_view::npos) return std::nullopt;
    const std::string_view digits = text.substr(0, end);
    if (digits.empty() || (digits.size() > 1 && digits.front() == '0')) return std::nullopt;
    const auto number = u64_from_decimal(digits);
    if (!number || *number > std::numeric_limits<std::uint32_t>::max()) return std::nullopt;
    *parts[i] = static_cast<std::uint32_t>(*number);
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return version;
}

std::string Version::text() const { return fmt::format("{}.{}.{}", major, minor, patch); }

}  // namespace korvane::updates
