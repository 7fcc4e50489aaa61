#pragma once

#include <map>

#include "desktop/launch_config/launch_config.hpp"
#include "foundation/values/json/value.hpp"

namespace korvane::miner {

// What the node is told in its configuration file, by its members' names.
using NodeConfiguration = std::map<std::string, JsonValue, std::less<>>;

// A miner of this network, before the user's preferences.
NodeConfiguration miner_configuration(const launch_config::LaunchConfig& launch,
                                      std::uint64_t threads);
JsonValue configured_peer(const std::string& endpoint, const std::string& fingerprint,
                          const std::string& descriptor);
// Nobody can come to the node any more: it only asks others.
void listen_on_none(NodeConfiguration& configuration);
// The same miner while it fetches its first chain.
NodeConfiguration for_signed_start(NodeConfiguration configuration);

std::string to_text(const NodeConfiguration& configuration);

}  // namespace korvane::miner
