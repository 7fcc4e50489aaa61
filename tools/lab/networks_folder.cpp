#include "tools/lab/networks_folder.hpp"

#include <unistd.h>

#include <cstdlib>

namespace korvane::lab {

namespace {

const std::string PREFIX = "run-";  // and the number of the process

}  // namespace

std::filesystem::path networks_folder(const Call& call) {
  if (call.has("--directory")) return call.text("--directory", "");
  const char* const state = std::getenv("XDG_STATE_HOME");
  const char* const user = std::getenv("HOME");
  if (state == nullptr && user == nullptr) give_up("name a folder with --directory");
  const std::filesystem::path home = state != nullptr ? state : std::string(user) + "/.local/state";
  return home / "korvane-devnet";
}

RunFolder::RunFolder(const Call& call) : stays_(call.has("--directory")) {
  const std::filesystem::path home = networks_folder(call);
  if (stays_) {
    path_ = home;
    return;
  }
  std::filesystem::create_directories(home);
  for (const auto& entry : std::filesystem::directory_iterator(home)) {
    const std::string name = entry.path().filename();
    if (!name.starts_with(PREFIX)) continue;
    if (std::filesystem::exists("/proc/" + name.substr(PREFIX.size()))) continue;
    std::filesystem::remove_all(entry.path());  // of a run that was killed
  }
  path_ = home / (PREFIX + std::to_string(getpid()));
}

RunFolder::~RunFolder() {
  std::error_code ignored;
  if (!stays_) std::filesystem::remove_all(path_, ignored);
}

}  // namespace korvane::lab
