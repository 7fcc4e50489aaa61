#include "chain/ledger/state/components/component.hpp"

#include <gtest/gtest.h>

#include <vector>

#include "chain/ledger/testing/development_chain.hpp"

namespace korvane::ledger {

TEST(Component, AllOfThemMakeTheKnownCommitment) {
  const auto [network, parent] =
      std::pair(development_rules().chain_id, development_rules().genesis_id);
  std::vector<Component> components;
  for (std::uint16_t i = 1; i <= COMPONENTS; ++i) {
    const Bytes bytes(i, 'c');
    const auto id = static_cast<ComponentId>(i);
    EXPECT_FALSE(Component::from_local_encoding(id, bytes, i - 1u));
    components.push_back(Component::from_local_encoding(id, bytes, i).value());
  }
  EXPECT_EQ(to_hex(components[7].digest),
            "863e10570e72d10e64700f2643e480010386751dfe3b7027c6013588fdd5e518");
  EXPECT_EQ(to_hex(aggregate_descriptors(network, 7, parent, components).value()),
            "e8329f591a2af302c9ae55e10799c6415beb7eea6a3e9ea4921dc441ed1255d2");

  EXPECT_FALSE(aggregate_descriptors(network, 7, parent, std::span(components).first(10)));
  std::swap(components[3], components[4]);
  EXPECT_FALSE(aggregate_descriptors(network, 7, parent, components));
  std::swap(components[3], components[4]);
  components.push_back(components.back());
  EXPECT_FALSE(aggregate_descriptors(network, 7, parent, components));
}

}  // namespace korvane::ledger
