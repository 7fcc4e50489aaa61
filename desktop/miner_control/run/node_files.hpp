#pragma once

#include <string_view>

// What lies in the node's folder by the names that the node and this application give. People keep
// other things there too, and a disk that is mounted there has folders of its own.
namespace korvane::miner {

bool is_node_file(std::string_view name);
bool is_node_folder(std::string_view name);
inline bool is_nodes(std::string_view name) { return is_node_file(name) || is_node_folder(name); }
// The proof of a reward: the only thing that cannot be had again.
bool is_reward(std::string_view name);

}  // namespace korvane::miner
