#include "desktop/platform/testing/scripted_dialogs.hpp"

namespace korvane::platform {

std::vector<Path> ScriptedDialogs::places(Kind kind, const FileQuestion& question) const {
  if (!allowed_) return {};
  Answer answer = answer_({kind, question.title, question.name});
  auto* const chosen = std::get_if<std::vector<Path>>(&answer);
  return chosen != nullptr ? std::move(*chosen) : std::vector<Path>();
}

std::optional<Path> ScriptedDialogs::place(Kind kind, const FileQuestion& question) const {
  std::vector<Path> chosen = places(kind, question);
  if (chosen.empty()) return std::nullopt;
  return std::move(chosen[0]);
}

std::optional<Path> ScriptedDialogs::choose_file(const FileQuestion& question) {
  return place(Kind::file, question);
}

std::optional<Path> ScriptedDialogs::choose_folder(const FileQuestion& question) {
  return place(Kind::folder, question);
}

std::optional<Path> ScriptedDialogs::choose_target(const FileQuestion& question) {
  return place(Kind::target, question);
}

std::vector<Path> ScriptedDialogs::choose_files(const FileQuestion& question) {
  return places(Kind::files, question);
}

std::optional<std::size_t> ScriptedDialogs::confirm(const Question& question,
                                                    const std::function<bool()>& obsolete) {
  if (!allowed_ || (obsolete && obsolete())) return std::nullopt;
  const Answer answer =
      answer_({Kind::confirmation, question.title, question.text, question.buttons});
  const auto* const button = std::get_if<std::size_t>(&answer);
  if (button == nullptr || (obsolete && obsolete())) return std::nullopt;
  return *button;
}

}  // namespace korvane::platform
