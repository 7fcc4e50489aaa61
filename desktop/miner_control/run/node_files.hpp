#pragma once

#include <filesystem>
#include <string_view>

// What lies in the node's folder by the names that the node and this application give. People keep
// other things there too, and a disk that is mounted there has folders of its own.
namespace korvane::miner {

// A folder with the name of a file is somebody's.
bool is_nodes(const std::filesystem::directory_entry& entry);
// Evidence of a block that the node has found. The chain can be had again, and this can't.
bool is_reward(std::string_view name);

}  // namespace korvane::miner
