#include "desktop/updates/built_maker.hpp"

namespace korvane::updates {

std::optional<Maker> built_maker() {
  const std::string_view origin = KORVANE_UPDATE_ORIGIN;
  auto trust = Trust::parse(KORVANE_UPDATE_KEY);
  if (!trust || origin.empty()) return std::nullopt;
  return Maker{*std::move(trust), std::string(origin)};
}

}  // namespace korvane::updates
