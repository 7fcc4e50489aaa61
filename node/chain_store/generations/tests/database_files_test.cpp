#include "node/chain_store/generations/database_files.hpp"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "foundation/system/files/disk_space.hpp"
#include "foundation/system/files/private_file.hpp"
#include "foundation/system/testing/temporary_directory.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::chain_store {

using namespace system;

TEST(DatabaseFiles, AreCheckedByName) {
  const TemporaryDirectory temporary;
  const auto directory = temporary.open();
  ASSERT_TRUE(replace_file(directory, "good", bytes_of("x")));
  ASSERT_TRUE(replace_file(directory, "readable", bytes_of("x")));
  ASSERT_TRUE(replace_file(directory, "empty", {}));
  chmod(temporary.path("readable").c_str(), 0644);
  ASSERT_EQ(symlink("good", temporary.path("link").c_str()), 0);

  const std::string not_private = "generation file is not private regular owner data";
  const std::string no_file = "native database path must be a nonempty regular file";
  const struct {
    std::string name, checked, id, regular;
  } cases[] = {
      {"good", "", "", ""},
      {"readable", not_private, not_private, ""},
      {"empty", "", "", no_file},
      {"link", "generation file unavailable", not_private, no_file},
      {"missing", "generation file unavailable", "generation file path unavailable",
       "initialized native database missing"},
      {std::string("good\0x", 6), "generation file unavailable", "generation file path unavailable",
       "native database file unavailable"},
  };
  for (const auto& [name, checked, id, regular] : cases) {
    const auto path = temporary.path(name);
    EXPECT_EQ(refusal(checked_file(path, false)), checked) << name;
    EXPECT_EQ(refusal(path_file_id(path)), id) << name;
    EXPECT_EQ(refusal(open_regular_file(path, false)), regular) << name;
  }
  EXPECT_EQ(checked_file(temporary.path("good"), false)->id, *path_file_id(temporary.path("good")));
}

TEST(DatabaseFiles, AreCreatedPrivately) {
  const TemporaryDirectory temporary;
  const auto opened = open_regular_file(temporary.path("database"), true);
  ASSERT_TRUE(opened);
  EXPECT_TRUE(opened->created);
  EXPECT_TRUE(path_file_id(temporary.path("database")));
  EXPECT_TRUE(checked_file(temporary.path("generation"), true));
  EXPECT_EQ(refusal(checked_file(temporary.path("generation"), true)),
            "generation file unavailable");
}

TEST(DatabaseFiles, FlushesTheDirectoryOfAPath) {
  for (const auto* path : {"name", "/name", "/tmp/name", "./name"})
    EXPECT_EQ(refusal(sync_parent(path)), "") << path;
  for (const auto& path : {std::string("/no such directory/name"), std::string("na\0me", 5)}) {
    EXPECT_EQ(refusal(sync_parent(path)), "native database directory durability unavailable");
  }
}

TEST(DiskSpace, IsKnownForExistingPlaces) {
  EXPECT_GT(*free_disk_space("/tmp"), 0U);
  EXPECT_TRUE(free_disk_space("/no such directory").error().missing());
}

}  // namespace korvane::chain_store
