#pragma once

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

namespace korvane::system {

// Returns the whole content of a file, as a std::string or as Bytes. Empty if the file cannot be
// read, also if it vanishes meanwhile, as the files of a process in /proc do.
template <class Content = std::string>
Content content_of(const std::filesystem::path& file) {
  std::ostringstream content;
  content << std::ifstream(file, std::ios::binary).rdbuf();
  const auto bytes = content.view();
  return {bytes.begin(), bytes.end()};
}

}  // namespace korvane::system
