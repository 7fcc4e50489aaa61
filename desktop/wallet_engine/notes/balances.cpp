#include "desktop/wallet_engine/notes/wallet.hpp"

namespace korvane::wallet_engine {
namespace {

using proofs::AssetId;

template <class Key>
Result<> add(std::map<Key, U128>& amounts, const Key& key, std::uint64_t atoms,
             std::string_view overflow) {
  U128& amount = amounts[key];
  const auto sum = checked_add<U128>(amount, atoms);
  if (!sum) return fail(std::string(overflow));
  amount = *sum;
  return {};
}

}  // namespace

Result<Wallet::Amounts> Wallet::balances(std::uint64_t height) const {
  Amounts amounts;
  for (const OwnedNote& owned : notes()) {
    if (owned.spent || owned.note.unlock_height > height) continue;
    KORVANE_TRY(add(amounts, owned.note.asset_id, owned.note.value, "wallet balance overflow"));
  }
  return amounts;
}

Result<Wallet::BalanceDetails> Wallet::balance_details(const ChainState& state) const {
  KORVANE_TRY(require_state(state));
  const std::uint64_t height = state.tip.height;
  BalanceDetails details;
  details.spendable = KORVANE_TRY(balances(height));

  std::map<std::pair<std::uint64_t, AssetId>, U128> tranches;
  for (const OwnedNote& owned : notes()) {
    const auto& [asset, owner, value, unlock_height, rho, rseed] = owned.note;
    if (owned.spent || unlock_height <= height) continue;
    KORVANE_TRY(add(details.locked, asset, value, "wallet locked balance overflow"));
    KORVANE_TRY(add(tranches, {unlock_height, asset}, value, "wallet lock batch overflow"));
  }
  if (!tranches.empty()) details.next_unlock = tranches.begin()->first.first;
  for (const auto& [place, amount] : tranches) {
    const auto& [unlock_height, asset] = place;
    const auto wait = checked_mul<std::uint64_t>(unlock_height - height, state.rules.block_spacing);
    details.tranches.push_back(
        {asset, amount, unlock_height,
         wait ? checked_add<std::uint64_t>(state.tip.timestamps.newest(), *wait) : std::nullopt});
  }
  return details;
}

}  // namespace korvane::wallet_engine
