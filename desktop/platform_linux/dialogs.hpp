#pragma once

#include <functional>
#include <memory>

#include "desktop/platform/dialogs.hpp"
#include "desktop/platform_linux/main_loop.hpp"

namespace korvane::platform_linux {

class Dialogs final : public platform::Dialogs {
 public:
  explicit Dialogs(MainLoop& loop);
  ~Dialogs() override;

  std::optional<platform::Path> choose_file(const platform::FileQuestion& question) override;
  std::optional<platform::Path> choose_folder(const platform::FileQuestion& question) override;
  std::optional<platform::Path> choose_target(const platform::FileQuestion& question) override;
  std::vector<platform::Path> choose_files(const platform::FileQuestion& question) override;
  std::optional<std::size_t> confirm(const platform::Question& question,
                                     const std::function<bool()>& obsolete) override;
  void allow(bool allowed) override;

 private:
  struct Shown;
  struct Kind;

  std::vector<platform::Path> choose(const platform::FileQuestion& question, const Kind& kind);
  void ask(std::unique_ptr<Shown> dialog);
  void answer(Shown* dialog, int response);

  MainLoop& loop_;
  // On the window's thread.
  bool allowed_ = true;
  std::vector<std::unique_ptr<Shown>> shown_;
};

}  // namespace korvane::platform_linux
