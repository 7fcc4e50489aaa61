#pragma once

#include "desktop/miner_control/control/miner.hpp"
#include "foundation/system/testing/temporary_directory.hpp"

namespace korvane::miner {

// A network, and in place of the node's program a script that behaves like it. What it was asked
// for is noted.
class ScriptedNode {
 public:
  ScriptedNode();

  NodeProgram program() const;
  std::filesystem::path data() const { return home_.path("data"); }
  std::filesystem::path directory() const { return node_directory(data(), **launch); }
  // The commands since the last call, by their first words.
  std::vector<std::string> calls() const;
  // Makes the command fail, hang, or whatever the script has for it.
  void set(const std::string& how, const std::string& content = "") const;
  void unset(const std::string& how) const;

  Result<std::optional<launch_config::LaunchConfig>> launch;

 private:
  system::TemporaryDirectory home_;
};

}  // namespace korvane::miner
