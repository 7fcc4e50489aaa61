#include "desktop/safes/fixed_size/fixed_safe.hpp"

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "foundation/system/testing/file_content.hpp"
#include "foundation/system/testing/temporary_directory.hpp"

namespace korvane::safes {
namespace {

SafeResult<> put(FixedSafe& safe, bool decoy, const Path& path) {
  const NewFile file{path.filename(), std::filesystem::file_size(path),
                     open_source_file(path).value()};
  return safe.put_files(decoy, {&file, 1});
}

TEST(FixedSafeFolder, OpensWithEitherPassword) {
  const system::TemporaryDirectory folder;
  const Path path = folder.path("safe");
  const Path mine = folder.path("mine"), shown = folder.path("shown"), out = folder.path("out");
  std::ofstream(mine) << std::string(100'000, 'm');
  std::ofstream(shown) << "shown";

  EXPECT_EQ(FixedSafe::create(path, "same", "same").error(), SafeError::invalid_password);
  EXPECT_FALSE(std::filesystem::exists(path));
  {
    auto safe = FixedSafe::create(path, "owner's", "decoy's").value();
    EXPECT_TRUE(safe.can_manage_decoy());
    ASSERT_TRUE(put(safe, false, mine));
    ASSERT_TRUE(put(safe, true, shown));
    EXPECT_EQ(FixedSafe::open(path, "owner's", true).error(), SafeError::busy);
  }
  const struct {
    std::string password;
    bool read_only, opened_read_only;
    Path file;
  } cases[] = {
      {"owner's", false, false, mine},
      {"owner's", true, true, mine},
      {"decoy's", false, true, shown},
  };
  for (const auto& [password, read_only, opened_read_only, file] : cases) {
    auto safe = FixedSafe::open(path, password, read_only).value();
    EXPECT_EQ(safe.is_read_only(), opened_read_only);
    EXPECT_EQ(safe.can_manage_decoy(), !opened_read_only);
    const auto entries = safe.entries().value();
    ASSERT_EQ(entries.size(), 1U);
    EXPECT_EQ(entries[0].name, file.filename());
    ASSERT_TRUE(safe.export_file(entries[0].id, out));
    EXPECT_EQ(system::content_of(out), system::content_of(file));
    EXPECT_EQ(safe.export_file(entries[0].id, out).error(), SafeError::destination_taken);
    std::filesystem::remove(out);
    EXPECT_EQ(safe.export_file({}, out).error(), SafeError::invalid_name);
    EXPECT_EQ(put(safe, false, mine).has_value(), !opened_read_only);
  }
  EXPECT_EQ(FixedSafe::open(path, "another", false).error(), SafeError::authentication);

  for (const Path& one : {Path(folder.path()), path}) chmod(one.c_str(), 0755);
  chmod((path / "s-00000000").c_str(), 0444);
  // Acts as another user, because root can always write.
  const auto user = static_cast<uid_t>(setfsuid(65534));
  const auto safe = FixedSafe::open(path, "owner's", false);
  setfsuid(user);
  EXPECT_TRUE(safe && safe->is_read_only());
}

}  // namespace
}  // namespace korvane::safes
