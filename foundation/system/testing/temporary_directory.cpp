#include "foundation/system/testing/temporary_directory.hpp"

#include <cstdlib>
#include <filesystem>

#include "foundation/values/errors/result.hpp"

namespace korvane::system {

TemporaryDirectory::TemporaryDirectory()
    : path_(std::filesystem::temp_directory_path() / "korvane-test-XXXXXX") {
  KORVANE_REQUIRE(mkdtemp(path_.data()) != nullptr, "no temporary directory for the test");
}

TemporaryDirectory::~TemporaryDirectory() {
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
}

PrivateDirectory TemporaryDirectory::open() const {
  auto directory = PrivateDirectory::open(path_);
  KORVANE_REQUIRE(directory, "temporary directory of the test is gone");
  return *std::move(directory);
}

}  // namespace korvane::system
