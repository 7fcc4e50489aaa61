#pragma once

#include <atomic>
#include <variant>

#include "desktop/platform/dialogs.hpp"

namespace korvane::platform {

// Answers in place of the user, from the thread that asks.
class ScriptedDialogs : public Dialogs {
 public:
  enum class Kind : std::uint8_t { file, folder, target, files, confirmation };
  struct Asked {
    Kind kind = Kind::file;
    std::string title;
    std::string text;  // the text of a confirmation, or the proposed name of a file
    std::vector<std::string> buttons = {};
  };
  // Chosen paths, or the number of a button. An empty answer cancels.
  using Answer = std::variant<std::monostate, std::vector<Path>, std::size_t>;

  explicit ScriptedDialogs(std::function<Answer(const Asked&)> answer)
      : answer_(std::move(answer)) {}

  std::optional<Path> choose_file(const FileQuestion& question) override;
  std::optional<Path> choose_folder(const FileQuestion& question) override;
  std::optional<Path> choose_target(const FileQuestion& question) override;
  std::vector<Path> choose_files(const FileQuestion& question) override;
  std::optional<std::size_t> confirm(const Question& question,
                                     const std::function<bool()>& obsolete) override;
  void allow(bool allowed) override { allowed_ = allowed; }

 private:
  std::vector<Path> places(Kind kind, const FileQuestion& question) const;
  std::optional<Path> place(Kind kind, const FileQuestion& question) const;

  std::function<Answer(const Asked&)> answer_;
  std::atomic<bool> allowed_ = true;
};

}  // namespace korvane::platform
