#include "node/mining/search/accounting.hpp"

#include <algorithm>
#include <cmath>

#include "foundation/values/numbers/decimal.hpp"
#include "node/chain_store/store/finality.hpp"

namespace korvane::mining {
namespace {

constexpr std::size_t MOST_TEMPLATES = 16;
constexpr std::size_t MOST_TRACKED = 256;

// Returns how many solutions the hashes should have found on average.
JsonValue in_hits(const U512& numerator) {
  double hits = 0;
  for (std::size_t i = numerator.limbs.size(); i-- > 0;) {
    hits = hits * 0x1p64 + static_cast<double>(numerator.limbs[i]);
  }
  hits *= 0x1p-256;
  return std::isfinite(hits) ? JsonValue(hits) : JsonValue();
}

}  // namespace

std::optional<SearchedTemplate> SearchedTemplate::of(const ledger::Header& header) {
  const auto seed = header.seed();
  if (!seed) return std::nullopt;
  return SearchedTemplate{*seed, header.parent_id, header.target, header.height};
}

void Accounting::record_batch(const SearchedTemplate& searched, std::uint64_t hashes) {
  if (hashes == 0) return;
  const U512 target = U256::from_be(searched.target).resized<8>().value();
  expected_hits_ =
      saturating_add(expected_hits_, checked_mul(target, hashes).value_or(U512::max()));
  std::uint64_t before = 0;
  const auto known = std::ranges::find(
      recent_, searched.template_id, [](const Recent& each) { return each.searched.template_id; });
  if (known != recent_.end()) {
    before = known->attempts;
    recent_.erase(known);
  }
  if (recent_.size() == MOST_TEMPLATES) recent_.pop_front();
  recent_.push_back({searched, saturating_add(before, hashes)});
}

void Accounting::committed(const peers::BlockPosition& block) {
  if (tracking_limit_reached_ || std::ranges::find(produced_, block) != produced_.end()) return;
  cache_.reset();
  if (produced_.size() == MOST_TRACKED) {
    tracking_limit_reached_ = true;
    produced_.clear();
  } else {
    produced_.push_back(block);
  }
}

std::optional<std::uint64_t> Accounting::canonical_accepted(const chain_store::Store& store) {
  if (tracking_limit_reached_) return std::nullopt;
  const auto checkpoint = finalized_checkpoint(store);
  const std::uint64_t finalized =
      checkpoint && *checkpoint ? (*checkpoint)->statement.anchor_height : 0;
  const Id& tip = store.engine().tip_id();
  if (cache_ && cache_->tip == tip && cache_->finalized == finalized) return cache_->accepted;
  std::uint64_t settled = settled_, accepted = settled_;
  for (const peers::BlockPosition& block : produced_) {
    if (block.height > store.engine().height()) continue;
    const auto canonical = store.block_id(block.height);
    if (!canonical) return std::nullopt;
    if (*canonical != block.block_id) continue;
    ++accepted;
    if (block.height <= finalized) ++settled;
  }
  settled_ = settled;
  std::erase_if(produced_, [&](const auto& block) { return block.height <= finalized; });
  cache_ = {tip, finalized, accepted};
  return accepted;
}

JsonObject Accounting::status(const chain_store::Store& store, std::uint64_t admitted) {
  return json(admitted, canonical_accepted(store));
}

JsonObject Accounting::json(std::uint64_t admitted, std::optional<std::uint64_t> canonical) const {
  JsonArray templates;
  for (const auto& [searched, attempts] : recent_) {
    templates.push_back(JsonObject{{"attempts", attempts},
                                   {"height", searched.height},
                                   {"parent_id", to_hex(searched.parent_id)},
                                   {"target", to_hex(searched.target)},
                                   {"template_id", to_hex(searched.template_id)}});
  }
  std::uint64_t pending = saturating_sub(local_produced_, admitted);
  pending = saturating_sub(saturating_sub(pending, discarded_), unresolved_);
  return {{"canonical_accepted", canonical},
          {"canonical_tracking_limit_reached", tracking_limit_reached_},
          {"discarded", discarded_},
          {"expected_hits", in_hits(expected_hits_)},
          {"expected_hits_numerator", to_decimal(expected_hits_)},
          {"local_produced", local_produced_},
          {"locally_admitted", admitted},
          {"pending", pending},
          {"recent_templates", std::move(templates)},
          {"unresolved", unresolved_}};
}

}  // namespace korvane::mining
