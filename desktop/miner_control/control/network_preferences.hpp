#pragma once

#include <filesystem>

#include "desktop/miner_control/run/node_configuration.hpp"
#include "desktop/miner_control/run/node_program.hpp"

namespace korvane::miner {

// How the user wants his node to meet others. Kept in the application's data directory.
struct NetworkPreferences {
  bool accept_inbound = true;
  std::uint64_t inbound_limit = 32;  // or 48, or 64
  bool port_mapping = true;
  bool peer_scoring = false;

  bool operator==(const NetworkPreferences&) const = default;

  static Result<NetworkPreferences> from_json(const JsonValue& json);
  JsonValue to_json() const;

  // The defaults if none were saved.
  static Result<NetworkPreferences> load(const std::filesystem::path& data_directory);
  Result<> save(const std::filesystem::path& data_directory) const;

  // `local`: all of the network is on this machine.
  void apply(NodeConfiguration& configuration, bool local) const;
};

// One to four nodes that the user's node shall talk to, and to nobody else.
class FixedPeers {
 public:
  struct Peer {
    std::string endpoint;
    PeerIdentity identity;

    bool operator==(const Peer& other) const {
      return endpoint == other.endpoint && identity.fingerprint == other.identity.fingerprint &&
             identity.descriptor == other.identity.descriptor;
    }
  };

  // The content of a file that the user has chosen.
  static Result<std::string> read_selection(const std::filesystem::path& path);
  // Has each peer checked by the node, and keeps the selection. An earlier one stays if that fails.
  static Result<> select(const std::filesystem::path& data_directory,
                         const launch_config::LaunchConfig& launch, std::string_view chosen,
                         const NodeProgram& node, const GoOn& go_on);
  // Nothing if the user has chosen none.
  static Result<std::optional<FixedPeers>> load(const std::filesystem::path& data_directory,
                                                const launch_config::LaunchConfig& launch);
  static Result<> clear(const std::filesystem::path& data_directory);

  void apply(NodeConfiguration& configuration) const;
  std::vector<PeerIdentity> identities() const;

  bool operator==(const FixedPeers&) const = default;

 private:
  static Result<FixedPeers> parse(ByteView text, const launch_config::LaunchConfig& launch);
  std::string to_text(const launch_config::LaunchConfig& launch) const;

  std::vector<Peer> peers_;
};

inline bool is_local(const launch_config::LaunchConfig& launch) {
  return std::holds_alternative<launch_config::LocalWallet>(launch.wallet);
}

}  // namespace korvane::miner
