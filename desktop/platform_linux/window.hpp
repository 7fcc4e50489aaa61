#pragma once

#include <memory>

#include "desktop/platform/window.hpp"
#include "desktop/platform_linux/main_loop.hpp"

namespace korvane::platform_linux {

// The page's own origin is app://korvane.
class Window final : public platform::Window {
 public:
  explicit Window(MainLoop& loop);
  ~Window() override;

  Result<> open(const platform::WindowSettings& settings, platform::PageHost& host) override;
  void send_event(std::string name, std::string json) override;
  bool in_front() const override;
  void reload(std::string rest) override;

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

}  // namespace korvane::platform_linux
