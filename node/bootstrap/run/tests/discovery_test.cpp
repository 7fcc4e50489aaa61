#include "node/bootstrap/run/discovery.hpp"

#include <gtest/gtest.h>

#include "foundation/system/testing/temporary_directory.hpp"
#include "foundation/values/testing/results.hpp"
#include "node/identity/testing/known_identities.hpp"
#include "node/mesh/testing/mesh_node.hpp"

namespace korvane::bootstrap {
namespace {

// A running node tries one unknown address a minute. A start has only half a minute, so it must not
// wait.
TEST(DiscoverSources, FindsAChoiceWithoutWaiting) {
  const system::TemporaryDirectory directory;
  const auto folder = [&](std::uint8_t number) {
    const std::string path = directory.path(std::to_string(number));
    EXPECT_TRUE(system::PrivateDirectory::create(path));
    return path;
  };
  mesh::Internet internet;
  SettableClock clock;
  const mesh::MeshNode newcomer(internet, clock, {1, folder(1), {}, service_files::Role::miner});
  const mesh::MeshNode second(internet, clock, {2, folder(2), {}}),
      third(internet, clock, {3, folder(3), {}});

  mesh::AddressBook heard_of = must(mesh::AddressBook::create());
  for (const std::uint8_t number : {std::uint8_t{2}, std::uint8_t{3}}) {
    const auto identity = identity::test_identity(number);
    heard_of.learn_from(must(identity::SignedEndpoint::create(identity, must(identity.descriptor()),
                                                              mesh::MeshNode::address_of(number),
                                                              clock.unix_seconds())),
                        system::IpAddress::v4(60, 1, 1, 1));
  }
  must(heard_of.save(directory.path()));

  Operation operation({.work_floor = {}, .max_rounds = 100, .max_seconds = 30}, {});
  const auto found =
      discover_sources(directory.path(), {},
                       std::make_shared<const identity::NativeIdentity>(identity::test_identity(1)),
                       newcomer.connector(), operation, clock);
  EXPECT_EQ(found.size(), 2);
}

}  // namespace
}  // namespace korvane::bootstrap
