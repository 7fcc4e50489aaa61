#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "foundation/system/files/file_facts.hpp"

// What lies in the node's folder by the names that the node and this application give. People keep
// other things there too, and a disk that is mounted there has folders of its own.
namespace korvane::miner {

// Nothing if it makes none of that name.
std::optional<system::FileKind> kind_by_name(const std::string& name);
// Evidence of a block that the node has found. The chain can be had again, and this can't.
bool is_reward(std::string_view name);

}  // namespace korvane::miner
