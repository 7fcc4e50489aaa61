#include "desktop/miner_control/run/node_files.hpp"

#include <algorithm>
#include <span>

namespace korvane::miner {
namespace {

struct Names {
  std::string_view begin;
  std::string_view end = "";
};

constexpr Names FILES[] = {{"", ".kvdb"},
                           {"", ".kvdb-lock"},
                           {".native-"},
                           {".tmp"},
                           {"bootstrap-", ".json"},
                           {"desktop-initialized"},
                           {"desktop-key-home"},
                           {"desktop-owner.lock"},
                           {"genesis.bin"},
                           {"mesh-", ".bin"},
                           {"mesh-", ".json"},
                           {"mining-preferences.json"},
                           {"native-", ".jsonl"},
                           {"native-", ".secret"},
                           {"peer-", ".pin"},
                           {"reward-", ".secret"},
                           {"service-status.json"},
                           {"service.lock"}};
constexpr Names FOLDERS[] = {{"isolated-production"}, {"service-runs"},    {"signed-bootstrap-"},
                             {"zer2-directory"},      {"zer2-operations"}, {"zer2-public"}};

bool is_one_of(std::span<const Names> all, std::string_view name) {
  return std::ranges::any_of(all, [&](const Names& names) {
    return name.starts_with(names.begin) && name.ends_with(names.end);
  });
}

}  // namespace

bool is_node_file(std::string_view name) { return is_one_of(FILES, name); }
bool is_node_folder(std::string_view name) { return is_one_of(FOLDERS, name); }

bool is_reward(std::string_view name) {
  return name.starts_with("reward-") && name.ends_with(".secret");
}

}  // namespace korvane::miner
