#include "tools/lab/networks_folder.hpp"

#include <unistd.h>

#include <cstdlib>

#include "foundation/system/files/disk_space.hpp"
#include "foundation/values/numbers/arithmetic.hpp"
#include "tests/harness/node_network.hpp"

namespace korvane::lab {

namespace {

const std::string PREFIX = "run-";  // followed by the id of the process

}  // namespace

std::uint64_t size_of(const std::filesystem::path& folder) {
  std::uint64_t bytes = 0;
  std::error_code ignored;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder, ignored)) {
    if (entry.is_regular_file(ignored)) bytes += entry.file_size(ignored);
  }
  return bytes;
}

std::filesystem::path networks_folder(const Call& call) {
  // Absolute, because a node takes the path of its signer's key relative to its own folder.
  if (call.has("--directory")) return std::filesystem::absolute(call.text("--directory", ""));
  const char* const state = std::getenv("XDG_STATE_HOME");
  const char* const user = std::getenv("HOME");
  if (state == nullptr && user == nullptr) give_up("name a folder with --directory");
  const std::filesystem::path home = state != nullptr ? state : std::string(user) + "/.local/state";
  return home / "korvane-devnet";
}

std::string shell_word(const std::filesystem::path& path) {
  std::string word = "'";
  for (const char letter : std::filesystem::absolute(path).string()) {
    word += letter == '\'' ? "'\\''" : std::string(1, letter);
  }
  return word + "'";
}

Result<> check_room(const std::filesystem::path& network, std::uint64_t least_bytes) {
  const auto room = system::free_disk_space(network);
  if (!room || *room >= least_bytes) return {};
  std::string text =
      fmt::format("this network needs {} GB of free disk, and {:.1f} are left",
                  divide_rounding_up(least_bytes, GB), static_cast<double>(*room) / GB);
  // Lists the networks that the user can delete: this one, and those of earlier versions beside it.
  std::string commands;
  for (const auto& entry : std::filesystem::directory_iterator(network.parent_path())) {
    const std::uint64_t size =
        std::filesystem::exists(entry.path() / "genesis.bin") ? size_of(entry.path()) : 0;
    if (size < GB / 10) continue;
    commands += fmt::format("\n  rm -r {}  # {:.1f} GB", shell_word(entry.path()),
                            static_cast<double>(size) / GB);
  }
  if (!commands.empty()) {
    text += ". Each of these commands deletes a network, with its chain and all money on it:";
  }
  return fail(text + commands);
}

harness::NodeProcess open_node(const std::string& network, const std::string& name,
                               ByteView genesis) {
  std::filesystem::create_directories(network);
  const auto folder = need(or_text(system::PrivateDirectory::create(network),
                                   "the network's folder cannot be made: " + network));
  return need(harness::open_node(folder, network, name, genesis, harness::Proofs::stand_ins));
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
    std::error_code ignored;  // another run may be deleting the same folder
    std::filesystem::remove_all(entry.path(), ignored);  // left by a killed run
  }
  path_ = home / (PREFIX + std::to_string(getpid()));
}

RunFolder::~RunFolder() {
  std::error_code ignored;
  if (!stays_) std::filesystem::remove_all(path_, ignored);
}

}  // namespace korvane::lab
