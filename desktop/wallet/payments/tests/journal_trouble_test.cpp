#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "desktop/wallet/testing/paying_wallet.hpp"
#include "foundation/system/testing/disturbed_process.hpp"

namespace korvane::wallet {

// The user reads the same sentence each time.
TEST(JournalTrouble, ItsCauseStandsInTheLog) {
  PayingWallet wallet(4);
  must(wallet.pay(1'000'000));
  must(wallet.pay_batch({{7}}, 1'000'000));
  const auto folder = wallet.custody_file.parent_path();
  const auto new_lines = [&] {
    const auto log = folder / "wallet-diagnostics.log";
    std::stringstream text;
    text << std::ifstream(log).rdbuf();
    std::filesystem::remove(log);
    return text.str();
  };
  const auto expect_cause = [&](const Word& said, const std::string& cause,
                                const Word& word = "payment_journal") {
    EXPECT_EQ(said, word);
    const std::string lines = new_lines();
    EXPECT_NE(lines.find("payment_journal: " + cause), std::string::npos) << lines;
  };
  const auto pay = [&] {
    const auto paid = wallet.pay(1'000'000);
    return paid ? Word() : paid.error();
  };
  const auto pay_batch = [&] {
    const auto queued = wallet.pay_batch({{8}}, 1'000'000);
    return queued ? Word() : queued.error();
  };
  const auto look_up = [&] {
    const auto found = wallet.engine().lookup_batch(wallet.open(), to_hex(Id{{7}}));
    return found ? Word() : found.error();
  };

  const std::string DAMAGED = "The password is incorrect or the safe is damaged.";
  const Word UNREADABLE = "payment_journal_damaged";
  for (const std::string book : {"wallet.payment", "wallet.payment-batches"}) {
    const auto kept = wallet.home.path("kept");
    std::filesystem::rename(folder / book, kept);
    std::ofstream(folder / book) << std::string(100, 'x');
    expect_cause(pay(), DAMAGED, UNREADABLE);
    expect_cause(pay_batch(), DAMAGED, UNREADABLE);
    if (book != "wallet.payment") expect_cause(look_up(), DAMAGED, UNREADABLE);
    std::filesystem::resize_file(folder / book, std::uintmax_t{1} << 30);
    expect_cause(pay(), "Wallet record size rejected.", UNREADABLE);
    std::filesystem::rename(kept, folder / book);
  }
  std::filesystem::remove(folder / "wallet.payment-lock");
  std::filesystem::create_directory(folder / "wallet.payment-lock");
  expect_cause(pay(), "");
  std::filesystem::remove(folder / "wallet.payment-lock");
  EXPECT_EQ(pay(), "");

  // Each write in turn finds the disk full.
  for (const auto& [step, least] :
       {std::pair<std::function<Word()>, int>{pay, 2}, {pay_batch, 1}}) {
    const auto refused = [&] { return step() == "payment_journal" ? 1 : 0; };
    const std::uint64_t changes = system::run_disturbed(refused).changes;
    int refusals = 0;
    for (std::uint64_t at = 0; at < changes; ++at) {
      new_lines();
      if (system::run_disturbed(refused, {{.at = at, .error = ENOSPC}}).exit_status != 1) continue;
      ++refusals;
      expect_cause("payment_journal", "No space left on device");
    }
    EXPECT_GE(refusals, least);
  }
}

}  // namespace korvane::wallet
