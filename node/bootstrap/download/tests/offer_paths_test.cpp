#include "node/bootstrap/download/offer_paths.hpp"

#include <gtest/gtest.h>

#include "foundation/system/testing/temporary_directory.hpp"

namespace korvane::bootstrap {

TEST(OfferPaths, FindsTheNewestOffersOfAllCheckpoints) {
  const system::TemporaryDirectory folder;
  const Path home = folder.path();
  const auto checkpoint = [&](std::uint8_t id) {
    return home / ("signed-bootstrap-offers-" + to_hex(Id{{id}}));
  };
  const auto age = std::filesystem::file_time_type::clock::now();
  std::vector<Path> offers;
  for (std::uint8_t i = 0; i < 15; ++i) {
    offers.push_back(checkpoint(i % 3) / to_hex(Id{{i}}));
    std::filesystem::create_directories(offers.back());
    std::filesystem::last_write_time(offers.back(), age - std::chrono::hours(i));
  }
  std::filesystem::create_directories(checkpoint(1) / "something else");
  std::filesystem::create_directories(home / "signed-bootstrap-offers-no-id" / to_hex(Id{{77}}));

  const auto found = retained_offer_paths(home, offers[1]);
  std::vector<Path> expected{offers[0]};
  expected.insert(expected.end(), offers.begin() + 2, offers.begin() + 13);
  EXPECT_EQ(found, expected);
  EXPECT_TRUE(retained_offer_paths(home / "missing", {}).empty());

  Manifest offer;
  offer.checkpoint.certificate.statement.anchor_block_id = Id{{2}};
  offer.binding = Id{{9}};
  EXPECT_EQ(offer_quarantine_path(home, offer), checkpoint(2) / to_hex(Id{{9}}));
}

}  // namespace korvane::bootstrap
