#include "chain/ledger/assets/asset_registry.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "chain/ledger/testing/issuer.hpp"
#include "chain/ledger/testing/many_assets.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::ledger {
namespace {

const Id NETWORK{{1, 2, 3}};

}  // namespace

TEST(AssetRegistry, TakesAssetSequenceAndFeeOnce) {
  const Issuer issuer;
  AssetRegistry registry;
  EXPECT_EQ(registry.encode_canonical_state(), Bytes(8));
  EXPECT_EQ(AssetRegistry::decode_canonical_state(Bytes(8), 0), registry);

  // Sequence numbers whose little-endian bytes sort differently from their values.
  const IssuanceRecord first = issuer.issue(NETWORK, 256, {}).record;
  const IssuanceRecord second = issuer.issue(NETWORK, 3, {}).record;
  ASSERT_EQ(refusal(registry.apply(first, 5)), "");
  const AssetRegistry before = registry;
  ASSERT_EQ(refusal(registry.apply(second, 6)), "");
  EXPECT_EQ(before.size(), 1u);
  EXPECT_EQ(registry.find(second.declaration.asset_id)->height, 6u);
  EXPECT_EQ(registry.find({}), nullptr);

  IssuanceRecord other_fee = issuer.issue(NETWORK, 7, {}).record;
  other_fee.fee_commitment = first.fee_commitment;
  IssuanceRecord other_asset = issuer.issue(NETWORK, 8, {}).record;
  other_asset.declaration.sequence = 256;
  IssuanceRecord other_sequence = issuer.issue(NETWORK, 9, {}).record;
  other_sequence.declaration.asset_id = first.declaration.asset_id;
  const AssetRegistry both = registry;
  for (const IssuanceRecord& reused : {other_fee, other_asset, other_sequence}) {
    EXPECT_EQ(refusal(registry.apply(reused, 7)), "issuance asset, sequence or fee output reused");
  }
  EXPECT_EQ(registry, both);

  const Bytes bytes = registry.encode_canonical_state();
  EXPECT_EQ(bytes.size(), 8u + 2 * 2088);
  EXPECT_EQ(registry.encoded_len(), bytes.size());
  EXPECT_EQ(load_le<std::uint64_t>(bytes.data() + 8 + 160 + 1952), 3u);
  EXPECT_EQ(AssetRegistry::decode_canonical_state(bytes, 6), registry);

  constexpr std::size_t ISSUERS = 8 + 2 * 80, FEES = ISSUERS + 2 * 1960;
  const struct {
    std::string error;
    std::function<void(Bytes&)> apply;
  } cases[] = {
      {"truncated issuance", [](Bytes& b) { b.resize(7); }},
      {"Local asset cache size differs.", [](Bytes& b) { b.pop_back(); }},
      {"Local asset cache size differs.", [](Bytes& b) { b[0] = 1; }},
      {"Local asset cache size differs.",  // 2088 * 2^61 overflows to 0
       [](Bytes& b) { b.resize(8), store_le(b.data(), std::uint64_t{1} << 61); }},
      {"Local asset cache entry differs.", [](Bytes& b) { b[8 + 32] = 0; }},
      {"Local asset cache entry differs.", [](Bytes& b) { b[8 + 32] = 7; }},
      {"Local asset cache entry differs.",
       [](Bytes& b) { std::copy_n(b.begin() + 8, 32, b.begin() + 88); }},
      {"Local asset cache is not canonical.",
       [](Bytes& b) { std::swap_ranges(b.begin() + 8, b.begin() + 88, b.begin() + 88); }},
      {"Local issuer sequence reused.",
       [](Bytes& b) { std::copy_n(b.begin() + ISSUERS, 1960, b.begin() + ISSUERS + 1960); }},
      {"Invalid cached issuance field.",
       [](Bytes& b) { std::fill_n(b.begin() + FEES, 4, std::uint8_t{0xff}); }},
      {"Local issuance fee reused.",
       [](Bytes& b) { std::copy_n(b.begin() + FEES, 48, b.begin() + FEES + 48); }},
  };
  for (const auto& [error, apply] : cases) {
    Bytes damaged = bytes;
    apply(damaged);
    EXPECT_EQ(refusal(AssetRegistry::decode_canonical_state(damaged, 6)), error);
  }
}

// The number of assets has no limit, and nodes must be able to start with any.
TEST(AssetRegistry, ReadsBackMoreThanTenThousandAssets) {
  const Bytes bytes = many_assets(10'001);
  const auto registry = AssetRegistry::decode_canonical_state(bytes, 1);
  ASSERT_EQ(refusal(registry), "");
  EXPECT_EQ(registry->encode_canonical_state(), bytes);
}

}  // namespace korvane::ledger
