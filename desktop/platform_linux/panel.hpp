#pragma once

#include "desktop/platform/panel.hpp"
#include "desktop/platform_linux/questions.hpp"

namespace korvane::platform_linux {

class Panel final : public platform::Panel {
 public:
  explicit Panel(Questions& questions) : questions_(questions) {}

  platform::PanelAnswer run(platform::PanelContent content,
                            const platform::PanelWatch& watch) override;

 private:
  Questions& questions_;
};

}  // namespace korvane::platform_linux
