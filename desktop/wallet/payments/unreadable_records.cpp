#include "desktop/wallet/payments/unreadable_records.hpp"

#include "desktop/wallet/payments/batch_store.hpp"
#include "desktop/wallet/payments/journal_trouble.hpp"
#include "desktop/wallet/records/payment_journal.hpp"

namespace korvane::wallet {
namespace {

// An index without room for this many parts counts as full, because a user with many coins may have
// been told that it is.
constexpr std::size_t MANY_PARTS = 10'000;

Result<> read_batches(const ReleaseChain& chain, const SealedRecords& records) {
  const auto file = KORVANE_TRY(records.load(BATCH_INDEX));
  if (!file) return {};
  const auto& material = records.material();
  const auto state = KORVANE_TRY(wallet_engine::LightState::create(
      chain.origins.genesis(), chain.scope.genesis, material.secret, material.account));
  const auto index = KORVANE_TRY(wallet_engine::DuvBatchIndex::open(state, *file));
  if (index.has_room(MANY_PARTS) || index.has_unsent()) return {};
  return awaits_finality(records, index).value_or(true) ? Result<>() : fail("It is full.");
}

}  // namespace

WordResult<std::vector<std::string>> unreadable_records(const ReleaseChain& chain,
                                                        const SealedRecords& records) {
  std::vector<std::string> unreadable;
  const auto look = [&](const auto& book, std::string_view name) -> WordResult<> {
    if (book) return {};
    if (!book.error().cause.empty()) {
      return std::unexpected(journal_trouble(records.folder(), book.error()));
    }
    unreadable.emplace_back(name);
    return {};
  };
  KORVANE_TRY(look(load_journal(records), PAYMENT_JOURNAL_NAME));
  KORVANE_TRY(look(read_batches(chain, records), BATCH_INDEX.name));
  return unreadable;
}

}  // namespace korvane::wallet
