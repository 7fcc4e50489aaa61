#include "foundation/system/testing/process_memory.hpp"

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <string>
#include <tuple>

#include "foundation/values/bytes/secret.hpp"

namespace korvane::system {

bool process_holds(pid_t process, ByteView bytes, Pages pages) {
  const std::string folder = "/proc/" + std::to_string(process);
  std::ifstream maps(folder + "/smaps"), memory(folder + "/mem");
  SecretBytes content;  // wiped, because `process` may be this one and would find the copy
  std::uint64_t begin = 0, end = 0;
  for (std::string line; std::getline(maps, line);) {
    std::uint64_t from = 0, to = 0;
    if (std::sscanf(line.c_str(), "%lx-%lx ", &from, &to) == 2)
      std::tie(begin, end) = std::pair(from, to);
    if (!line.starts_with("VmFlags:") || !line.contains(" wr ")) continue;
    if (line.contains(" lo ") != (pages == Pages::locked)) continue;
    content.resize(end - begin);
    memory.clear();
    memory.seekg(static_cast<std::streamoff>(begin));
    memory.read(reinterpret_cast<char*>(content.data()), static_cast<std::streamsize>(end - begin));
    if (!std::ranges::search(content, bytes).empty()) return true;
  }
  return false;
}

}  // namespace korvane::system
