#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

namespace korvane::system {

// Returns the whole content of a file, as a std::string or as Bytes. Empty if the file cannot be
// read.
template <class Content = std::string>
Content content_of(const std::filesystem::path& file) {
  std::ifstream stream(file, std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}

}  // namespace korvane::system
