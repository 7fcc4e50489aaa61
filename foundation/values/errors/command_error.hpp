#pragma once

#include <expected>
#include <string>

namespace korvane {

// What a command of the application answers when it fails. The web interface chooses its own text
// by the code, which is upper case; the message is for logs and for texts that it does not know.
struct CommandError {
  std::string code;
  std::string message;

  bool operator==(const CommandError&) const = default;
};

template <class T = void>
using CommandResult = std::expected<T, CommandError>;

}  // namespace korvane
