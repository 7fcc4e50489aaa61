#pragma once

#include <utility>

#include "desktop/platform/application_bundle.hpp"

namespace korvane::platform {

// A program in a folder, or in none. Every operation on it fails; a test overrides those that it
// needs.
class StillBundle : public ApplicationBundle {
 public:
  StillBundle() = default;
  explicit StillBundle(Path folder) : StillBundle(folder, folder / "program") {}
  StillBundle(Path folder, Path program)
      : folder_(std::move(folder)), program_(std::move(program)) {}

  const Path& program() const override { return program_; }
  std::optional<Path> folder() const override { return folder_; }
  Path program_of(const Path& folder, const std::string& name) const override {
    return folder / name;
  }
  Result<BundleFacts> describe(const Path&) const override { return fail("none"); }
  Result<std::vector<Path>> own_files(const Path&) const override { return fail("none"); }
  Result<BundleFacts> verify(const Path&) const override { return fail("none"); }
  Result<> unpack(const Path&, const Path&) const override { return fail("none"); }
  Result<> exchange(const Path&, const Path&) const override { return fail("none"); }
  IoResult<system::ChildProcess> start(const Path&, std::vector<std::string>) const override {
    return io_fail(IoError::Kind::other, "none");
  }

 private:
  const std::optional<Path> folder_;
  const Path program_;
};

}  // namespace korvane::platform
