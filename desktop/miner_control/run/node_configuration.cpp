#include "desktop/miner_control/run/node_configuration.hpp"

#include "foundation/values/json/json.hpp"

namespace korvane::miner {

JsonValue configured_peer(const std::string& endpoint, const std::string& fingerprint,
                          const std::string& descriptor) {
  return JsonObject{{"descriptor", descriptor},
                    {"dial", true},
                    {"endpoint", endpoint},
                    {"fingerprint", fingerprint},
                    {"mesh_seed", true}};
}

NodeConfiguration miner_configuration(const launch_config::LaunchConfig& launch,
                                      std::uint64_t threads) {
  JsonArray peers;
  for (const auto& peer : launch.peers) {
    peers.push_back(
        configured_peer(peer.endpoint.text(), to_hex(peer.fingerprint), to_hex(peer.descriptor)));
  }
  return {{"version", 2U},
          {"engineering", true},
          {"role", "miner"},
          {"mining", true},
          {"checkpoint_key", nullptr},
          {"peers", std::move(peers)},
          {"pow_search_threads", threads},
          {"proof_retention", JsonObject{{"enabled", true}}}};
}

void listen_on_none(NodeConfiguration& configuration) {
  configuration["listen"] = nullptr;
  configuration["mesh_port_mapping"] = false;
  configuration["mesh_limits"] = JsonObject{{"inbound", 0U}, {"inbound_ceiling", 0U}};
}

NodeConfiguration for_signed_start(NodeConfiguration configuration) {
  listen_on_none(configuration);
  configuration.erase("directory_anchor");
  configuration.erase("directory_lookup_socket");
  return configuration;
}

std::string to_text(const NodeConfiguration& configuration) {
  JsonObject members;
  for (const auto& [key, value] : configuration) members.push_back({key, value});
  return to_json(members);
}

}  // namespace korvane::miner
