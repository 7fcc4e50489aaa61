#pragma once

#include <string>
#include <string_view>

// What lies in the node's folder by the names that the node and this application give. People keep
// other things there too, and a disk that is mounted there has folders of its own.
namespace korvane::miner {

bool is_node_file(const std::string& name);
bool is_node_folder(const std::string& name);
inline bool is_nodes(const std::string& name) { return is_node_file(name) || is_node_folder(name); }
// The proof of a reward: the only thing that cannot be had again.
bool is_reward(std::string_view name);

}  // namespace korvane::miner
