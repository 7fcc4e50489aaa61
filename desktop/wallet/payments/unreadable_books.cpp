#include "desktop/wallet/payments/unreadable_books.hpp"

#include "desktop/wallet/records/batch_record.hpp"
#include "desktop/wallet/records/payment_journal.hpp"
#include "desktop/wallet_engine/batches/batch_index.hpp"

namespace korvane::wallet {
namespace {

Result<> read_batches(const ReleaseChain& chain, const SealedRecords& records) {
  const auto file = KORVANE_TRY(records.load(BATCH_INDEX));
  if (!file) return {};
  const auto& material = records.material();
  const auto state = KORVANE_TRY(wallet_engine::LightState::create(
      chain.origins.genesis(), chain.scope.genesis, material.secret, material.account));
  KORVANE_TRY(wallet_engine::DuvBatchIndex::open(state, *file));
  return {};
}

}  // namespace

std::vector<std::string> unreadable_books(const ReleaseChain& chain, const SealedRecords& records) {
  std::vector<std::string> unreadable;
  if (!load_journal(records)) unreadable.emplace_back(PAYMENT_JOURNAL_NAME);
  if (!read_batches(chain, records)) unreadable.emplace_back(BATCH_INDEX.name);
  return unreadable;
}

}  // namespace korvane::wallet
