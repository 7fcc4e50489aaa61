#include "desktop/wallet/payments/summary.hpp"

#include <gtest/gtest.h>

#include "desktop/wallet/payments/tests/paying_wallet.hpp"
#include "desktop/wallet/records/activity.hpp"
#include "desktop/wallet/records/local_view.hpp"
#include "foundation/values/numbers/decimal.hpp"

namespace korvane::wallet {

TEST(WalletSummary, ShowsWhatTheWalletHasAndIsThereAtTheNextOpening) {
  PayingWallet wallet(27);
  const Summary summary = wallet.refresh();
  EXPECT_EQ(summary.height, 28u);
  EXPECT_EQ(summary.service, (WalletService{1, 3}));
  EXPECT_EQ(summary.available_atoms, to_decimal(U128{27 * 5} * PayingWallet::COIN));
  EXPECT_EQ(summary.locked_atoms, "0");
  EXPECT_EQ(summary.reserved_atoms, "0");
  EXPECT_EQ(summary.history.size(), 128u);
  EXPECT_EQ(summary.history.front().height, 28u);
  EXPECT_EQ(summary.history.front().kind, "mining");
  EXPECT_TRUE(summary.history.front().timestamp);
  EXPECT_TRUE(summary.max_single_atoms);
  EXPECT_FALSE(summary.payments_paused);

  const auto records = wallet.records();
  const Summary saved = must(load_local_view(records));
  EXPECT_EQ(saved.activity_snapshot, summary.activity_snapshot);
  EXPECT_EQ(saved.available_atoms, summary.available_atoms);
  const auto snapshot = from_hex<16>(*summary.activity_snapshot);
  const auto rest = must(load_history_page(records, *from_hex<32>(summary.tip), *snapshot, 128));
  EXPECT_EQ(rest.rows.size(), 7u);

  // A network that nobody reaches changes nothing of it.
  for (std::size_t i = 0; i < ChainServices::COUNT; ++i) {
    wallet.services.disturb(i, ChainServices::Fault::dead);
  }
  EXPECT_EQ(refusal(wallet.engine().summarize(wallet.open(), false)),
            "Wallet service unavailable.");
  EXPECT_EQ(must(load_local_view(records)), saved);
}

}  // namespace korvane::wallet
