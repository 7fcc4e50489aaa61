#include "foundation/system/machine/machine_id.hpp"

#include <gtest/gtest.h>

namespace korvane::system {

TEST(MachineId, IsThereOnlyOnceTheSystemHasGivenOne) {
  const std::string id = "0123456789abcdef0123456789abcdef";
  EXPECT_EQ(machine_id_from(id + "\n"), id);
  EXPECT_EQ(machine_id_from(id), id);
  for (const auto& none : {"", "\n", "uninitialized\n", "00000000000000000000000000000000\n"}) {
    EXPECT_EQ(machine_id_from(none), std::nullopt) << none;
  }
}

}  // namespace korvane::system
