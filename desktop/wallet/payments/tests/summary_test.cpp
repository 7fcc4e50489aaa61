#include "desktop/wallet/payments/summary.hpp"

#include <gtest/gtest.h>

#include "desktop/platform/testing/fake_keychain.hpp"
#include "desktop/wallet/records/activity.hpp"
#include "desktop/wallet/records/local_view.hpp"
#include "desktop/wallet/testing/chain_service.hpp"
#include "desktop/wallet_engine/testing/payment_network.hpp"
#include "foundation/system/testing/temporary_directory.hpp"
#include "foundation/values/numbers/decimal.hpp"

namespace korvane::wallet {

TEST(WalletSummary, ShowsWhatTheWalletHasAndIsThereAtTheNextOpening) {
  constexpr std::uint64_t COIN = 10'000'000'000;
  WorkerPool pool("summary", 2);
  wallet_engine::PaymentNetwork network(pool);
  ChainServices services(network.genesis());
  const system::TemporaryDirectory home;
  const WalletScope& scope = services.release().scope;
  const auto custody_file = CustodyScope::of(scope).custody_file(home.path());
  std::filesystem::create_directories(custody_file.parent_path());
  const SessionMaterial material{scope.network, 0, {}};
  const auto keys = must(wallet_engine::WalletKeys::from_seed(scope.network, material.secret, 0));

  network.add_blocks(2);
  for (int i = 0; i < 27; ++i) network.add_block(keys.address(), COIN);  // five coins each
  ChainForWallets chain;
  for (std::uint64_t i = 1; i <= network.height(); ++i) chain.blocks.push_back(network.block(i));
  services.serve(chain);

  platform::FakeKeychain keychain;
  std::vector<Progress> reports;
  const auto summarize_now = [&] {
    return summarize(services.release(), custody_file, material, keychain,
                     [&](const Progress& progress) { reports.push_back(progress); });
  };
  const Summary summary = must(summarize_now());
  EXPECT_EQ(summary.height, 29u);
  EXPECT_EQ(summary.service, (WalletService{1, 3}));
  EXPECT_EQ(summary.available_atoms, to_decimal(U128{27 * 5} * COIN));
  EXPECT_EQ(summary.locked_atoms, "0");
  EXPECT_EQ(summary.history.size(), 128u);
  EXPECT_EQ(summary.history.front().height, 29u);
  EXPECT_EQ(summary.history.front().kind, "mining");
  EXPECT_TRUE(summary.history.front().timestamp);
  EXPECT_TRUE(summary.max_single_atoms);
  EXPECT_EQ(reports.back().done, 29u);

  const auto records = must(SealedRecords::open(custody_file, scope, material));
  const Summary saved = must(load_local_view(records));
  EXPECT_EQ(saved.activity_snapshot, summary.activity_snapshot);
  EXPECT_EQ(saved.available_atoms, summary.available_atoms);
  const auto snapshot = from_hex<16>(*summary.activity_snapshot);
  const auto rest = must(load_history_page(records, *from_hex<32>(summary.tip), *snapshot, 128));
  EXPECT_EQ(rest.rows.size(), 7u);

  // A network that nobody reaches changes nothing of it.
  for (std::size_t i = 0; i < ChainServices::COUNT; ++i) {
    services.disturb(i, ChainServices::Fault::dead);
  }
  EXPECT_EQ(refusal(summarize_now()), "Wallet service unavailable.");
  EXPECT_EQ(must(load_local_view(records)), saved);
}

}  // namespace korvane::wallet
