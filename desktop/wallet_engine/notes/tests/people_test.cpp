#include <gtest/gtest.h>

#include "desktop/wallet_engine/testing/person.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::wallet_engine {
namespace {

U128 sum(const Wallet::Amounts& amounts) {
  U128 total = 0;
  for (const auto& [asset, amount] : amounts) total += amount;
  return total;
}

// Three people pay each other, mine in both reward modes, and two of them are paid by the fund.
TEST(People, FindTheirOwnCoinsAndNoOthers) {
  WorkerPool pool("people", 4);
  const Id network = ledger::FixtureNetwork().genesis.rules().network_id;
  ledger::MinedChain chain(pool, ledger::FixtureNetwork({Person::keys(network, 0).address(),
                                                         Person::keys(network, 1).address()}));
  std::vector<Person> people;
  for (std::uint8_t i = 0; i < 3; ++i) people.emplace_back(chain.genesis(), i);

  U128 claimed = 0;
  std::size_t payments = 0;
  for (std::uint64_t height = 1; height <= 200; ++height) {
    ledger::BlockMaker::Draft draft;
    draft.miner = people[height / 2 % 3].address();
    for (std::size_t i = 0; i < 3; ++i) {
      auto payment =
          people[i].pay(people[(i + height) % 3].address(), 10'000 + height, chain.prover);
      if (payment) draft.payments.push_back(*std::move(payment));
    }
    payments += draft.payments.size();
    if (height % 50 == 0) {
      for (std::uint8_t member = 0; member < 2; ++member) {
        draft.fund_claims.push_back(
            chain.network.fund.claim(member, height / 50 - 1, 500'000, height));
        claimed += 500'000;
      }
    }
    must(chain.try_block(std::move(draft), height));
    const ledger::ReceiptBlock receipt = receipt_of(chain.genesis(), chain.blocks.back());
    for (Person& person : people) must(person.follow(receipt));
  }
  EXPECT_GT(payments, 400u);

  const ledger::State& node = chain.engine.state().chain;
  U128 owned = 0;
  std::set<std::uint8_t> origins;
  for (Person& person : people) {
    const Wallet& wallet = person.coins.wallet;
    EXPECT_EQ(person.state.tree.root(), node.head().tree.root());
    EXPECT_EQ(person.state.snapshots.newest(), node.tip_snapshot());
    EXPECT_EQ(person.coins.paths.root(), node.head().tree.root());
    const auto details = wallet.balance_details(person.state).value();
    owned += sum(details.spendable) + sum(details.locked);
    EXPECT_FALSE(details.tranches.empty());
    EXPECT_GT(details.next_unlock, 200u);

    std::size_t unspent = 0;
    for (const OwnedNote& note : wallet.notes()) {
      origins.insert(note.origin_index);
      EXPECT_EQ(note.spent, node.is_spent(note.nullifier));
      EXPECT_TRUE(node.has_note(note.commitment));
      EXPECT_EQ(note.eligibility_timestamp.has_value(), note.ready_height() <= 200);
      const auto path = person.coins.paths.path(note.commitment);
      EXPECT_EQ(path.has_value(), !note.spent);
      if (note.spent) continue;
      ++unspent;
      EXPECT_EQ(proofs::Hasher::merkle_root(proofs::Hasher::note_commitment(note.note), *path),
                node.head().tree.root());
    }
    EXPECT_EQ(person.coins.paths.count(), unspent);
  }
  EXPECT_EQ(owned, chain.engine.state().economics.totals().subsidy_credit_atoms + claimed);
  // Payments, change, five rewards and the claims of both members.
  EXPECT_EQ(origins, (std::set<std::uint8_t>{0, 1, 3, 4, 5, 6, 7, 8, 9}));

  // A wallet that is closed and opened again is the same.
  Person& person = people[0];
  const Wallet& wallet = person.coins.wallet;
  const SecretBytes cache = wallet.local_receipt_cache();
  Person again(chain.genesis(), 0);
  again.state = person.state;
  EXPECT_EQ(refusal(again.coins.wallet.require_state(again.state)),
            "wallet must reconcile the exact accepted state before spending");
  must(again.coins.wallet.open_local_receipts(again.state, cache));
  EXPECT_EQ(again.coins.wallet.local_receipt_cache(), cache);
  EXPECT_EQ(again.coins.wallet.balances(200), wallet.balances(200));
  EXPECT_EQ(again.state.fingerprint(again.coins.wallet.spent_nullifiers(),
                                    again.coins.wallet.commitments()),
            person.state.fingerprint(wallet.spent_nullifiers(), wallet.commitments()));
}

}  // namespace
}  // namespace korvane::wallet_engine
