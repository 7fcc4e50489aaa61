#pragma once

#include "desktop/platform/notifier.hpp"

namespace korvane::platform_linux {

// Tells the desktop's notification service over D-Bus. Without one nothing is shown.
class Notifier final : public platform::Notifier {
 public:
  void show(std::string_view title, std::string_view text) override;
};

}  // namespace korvane::platform_linux
