#include "desktop/safes/standard/directory.hpp"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>

#include "foundation/system/testing/temporary_directory.hpp"

// These take the place of the system's functions in all tests of this program, so that the folders
// here can be like those of simple network shares.
static bool renames_always_replace = false, files_have_one_name = false;
extern "C" int renameat2(int from, const char* old_name, int to, const char* name, unsigned flags) {
  if (renames_always_replace && flags != 0) {
    errno = EINVAL;
    return -1;
  }
  return static_cast<int>(syscall(SYS_renameat2, from, old_name, to, name, flags));
}
extern "C" int linkat(int from, const char* old_name, int to, const char* name, int flags) {
  if (files_have_one_name) {
    errno = EPERM;
    return -1;
  }
  return static_cast<int>(syscall(SYS_linkat, from, old_name, to, name, flags));
}

namespace korvane::safes {

TEST(SafeDirectory, NeverReplacesAFileWhateverTheFileSystemCanDo) {
  for (const auto& [always_replaces, one_name] :
       {std::pair(false, false), {true, false}, {true, true}}) {
    renames_always_replace = always_replaces;
    files_have_one_name = one_name;
    const system::TemporaryDirectory temporary;
    const auto directory = Directory::open(temporary.path()).value();
    EXPECT_TRUE(directory.publish_generation("record", bytes_of("first")));
    EXPECT_FALSE(directory.publish_generation("record", bytes_of("second")));
    EXPECT_EQ(text_of(directory.bytes("record", 100).value()), "first");
  }
  renames_always_replace = files_have_one_name = false;
}

}  // namespace korvane::safes
