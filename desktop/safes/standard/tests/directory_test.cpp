#include "desktop/safes/standard/directory.hpp"

#include <gtest/gtest.h>

#include "foundation/system/testing/plain_file_system.hpp"
#include "foundation/system/testing/temporary_directory.hpp"

namespace korvane::safes {

TEST(SafeDirectory, NeverReplacesAFileWhateverTheFileSystemCanDo) {
  using system::PlainFileSystem;
  using Files = PlainFileSystem::Files;
  for (const auto files :
       {std::optional<Files>(), {Files::may_have_several}, {Files::have_one_name}}) {
    std::optional<PlainFileSystem> plain;
    if (files) plain.emplace(*files);
    const system::TemporaryDirectory temporary;
    const auto directory = Directory::open(temporary.path()).value();
    EXPECT_TRUE(directory.publish_generation("record", bytes_of("first")));
    EXPECT_EQ(directory.publish_generation("record", bytes_of("second")).error(), SafeError::busy);
    EXPECT_EQ(text_of(directory.bytes("record", 100).value()), "first");
  }
}

}  // namespace korvane::safes
