#include "node/block_building/mempool/mempool.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "chain/ledger/blocks/block_rules.hpp"
#include "chain/ledger/execution/transaction_proof.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::block_building {
namespace {

using ledger::BorrowedTransaction;

constexpr std::uint64_t ENTRY_BYTES = 6670;  // bytes of an entry without its envelope

std::unexpected<AdmissionError> invalid(InvalidReason reason) {
  return std::unexpected<AdmissionError>(reason);
}
std::unexpected<AdmissionError> unavailable(ResourceReason reason) {
  return std::unexpected<AdmissionError>(reason);
}

bool within(std::uint64_t value, std::uint64_t most) { return value >= 1 && value <= most; }

std::optional<std::uint64_t> sum_within(std::uint64_t a, std::uint64_t b, std::uint64_t most) {
  const auto sum = checked_add(a, b);
  return sum && *sum <= most ? sum : std::nullopt;
}

bool has_snapshot(const ledger::TemplateState& chain, const ledger::PublicRecord& record) {
  return chain.snapshot_checked({record.anchor_tip, record.anchor_height}).has_value();
}

}  // namespace

std::string text(const AdmissionError& error) {
  constexpr std::array INVALID{"Envelope",  "MissingSidecar",    "Sidecar",         "Snapshot",
                               "Duplicate", "CanonicalConflict", "PendingConflict", "Proof"};
  constexpr std::array UNAVAILABLE{"Configuration", "GlobalBudget", "PeerBudget", "Verifier",
                                   "Selection"};
  if (const auto* reason = std::get_if<InvalidReason>(&error)) {
    return fmt::format("Invalid({})", INVALID.at(static_cast<std::size_t>(*reason)));
  }
  const auto reason = static_cast<std::size_t>(std::get<ResourceReason>(error));
  return fmt::format("Unavailable({})", UNAVAILABLE.at(reason));
}

bool AdmissionLimits::allowed() const {
  return within(most_bytes, 1 << 29) && within(most_entries, 2048) &&
         within(most_peer_bytes, 1 << 24) && within(most_peer_entries, 64) &&
         within(most_peers, 4096);
}

AdmissionResult<Mempool> Mempool::with_limits(const Id& network_id, const AdmissionLimits& limits) {
  if (!limits.allowed()) return unavailable(ResourceReason::configuration);
  return Mempool(network_id, limits);
}

std::optional<ResourceReason> Mempool::lacking_room(const Id& source, std::uint64_t cost) const {
  if (!sum_within(total_bytes_, cost, limits_.most_bytes) ||
      entries_.size() >= limits_.most_entries) {
    return ResourceReason::global_budget;
  }
  const auto found = peers_.find(source);
  if (found == peers_.end() && peers_.size() >= limits_.most_peers) {
    return ResourceReason::peer_budget;
  }
  const PeerUsage usage = found == peers_.end() ? PeerUsage() : found->second;
  if (!sum_within(usage.bytes, cost, limits_.most_peer_bytes) ||
      usage.entries >= limits_.most_peer_entries) {
    return ResourceReason::peer_budget;
  }
  return std::nullopt;
}

bool Mempool::has_room(const Id& source) const {
  return !lacking_room(source, BorrowedTransaction::LONGEST_ENVELOPE + ENTRY_BYTES);
}

AdmissionResult<TransactionKeys> Mempool::check_conflicts(
    const ledger::State& chain, const Id& statement_id, const ledger::EncodedDigest& fee_commitment,
    const proofs::PublicTransaction& shown) const {
  const TransactionKeys keys = TransactionKeys::of(shown);
  if (!keys.fit(chain)) return invalid(InvalidReason::canonical_conflict);
  if (contains(statement_id)) return invalid(InvalidReason::duplicate);
  const auto twins = std::ranges::count_if(entries_, [&](const auto& each) {
    return each.second.transaction.record.fee_commitment == fee_commitment;
  });
  if (pending_.touches(keys) || std::cmp_greater_equal(twins, AdmissionLimits::MOST_TWINS)) {
    return invalid(InvalidReason::pending_conflict);
  }
  return keys;
}

AdmissionResult<Id> Mempool::submit_encoded(const ledger::State& chain, const Id& source,
                                            ByteView envelope, std::optional<ByteView> sidecar,
                                            AdmissionVerifier& verifier) {
  // The cheapest checks come first, and the proof comes last.
  if (network_id_ != chain.rules().network_id) return unavailable(ResourceReason::configuration);
  if (envelope.size() <= BorrowedTransaction::HEAD_BYTES ||
      envelope.size() > BorrowedTransaction::LONGEST_ENVELOPE) {
    return invalid(InvalidReason::envelope);
  }
  const std::uint64_t cost = envelope.size() + ENTRY_BYTES;
  if (const auto lacking = lacking_room(source, cost)) return unavailable(*lacking);
  const auto transaction = KORVANE_TRY(or_error(ledger::borrowed_envelope(envelope, network_id_),
                                                AdmissionError(InvalidReason::envelope)));
  const ledger::PublicRecord& record = transaction.record;
  const auto snapshot =
      KORVANE_TRY(or_error(chain.snapshot_checked({record.anchor_tip, record.anchor_height}),
                           AdmissionError(InvalidReason::snapshot)));
  const auto root = proofs::Digest::from_bytes(snapshot.anchor_root.bytes);
  if (!root) return unavailable(ResourceReason::configuration);

  if (!sidecar) return invalid(InvalidReason::missing_sidecar);
  const auto opening = KORVANE_TRY(
      or_error(ledger::Sidecar::decode(*sidecar), AdmissionError(InvalidReason::sidecar)));
  // Refuses padding, which has no fee: only the miner of a block adds it.
  if (!opening.check_opening(record, network_id_) || opening.fee == 0) {
    return invalid(InvalidReason::sidecar);
  }
  const Id statement_id = record.statement_id(network_id_);
  const auto proof = ledger::transaction_proof(transaction, network_id_, *root);
  if (!proof) return invalid(InvalidReason::envelope);
  const TransactionKeys keys =
      KORVANE_TRY(check_conflicts(chain, statement_id, record.fee_commitment, proof->transaction));

  switch (verifier.verify(*proof)) {
    case Admission::invalid:
      return invalid(InvalidReason::proof);
    case Admission::late:
      return unavailable(ResourceReason::verifier);
    case Admission::valid:
      break;
  }
  Entry entry{.transaction = {record, Bytes(transaction.proof.begin(), transaction.proof.end())},
              .opening = opening,
              .source = source,
              .keys = keys,
              .cost = cost,
              .arrival = arrivals_ + 1};
  if (verifier.check_commit() != Admission::valid) return unavailable(ResourceReason::verifier);

  entries_.emplace(statement_id, std::move(entry));
  ++arrivals_;
  pending_.add(keys);
  PeerUsage& usage = peers_[source];
  usage.bytes += cost;
  ++usage.entries;
  total_bytes_ += cost;
  return statement_id;
}

std::vector<Id> Mempool::ids() const {
  std::vector<Id> ids;
  ids.reserve(entries_.size());
  for (const auto& [id, entry] : entries_) ids.push_back(id);
  return ids;
}

Result<std::optional<Bytes>> Mempool::packet(const Id& statement_id) const {
  const auto found = entries_.find(statement_id);
  if (found == entries_.end()) return std::nullopt;
  const Entry& entry = found->second;
  return ledger::encode_gossip(entry.transaction.borrow(), entry.opening, network_id_);
}

std::vector<const Mempool::Entries::value_type*> Mempool::ranked(
    std::size_t count, const std::function<bool(const Entry&)>& passes) const {
  // The entry that arrived first, for each fee commitment.
  std::map<FixedBytes<48>, const Entries::value_type*> first;
  for (const auto& each : entries_) {
    if (!passes(each.second)) continue;
    const Entries::value_type*& chosen = first[each.second.transaction.record.fee_commitment];
    if (chosen == nullptr || each.second.arrival < chosen->second.arrival) chosen = &each;
  }
  std::vector<const Entries::value_type*> best;
  for (const auto& [commitment, entry] : first) best.push_back(entry);
  std::ranges::sort(best, [](const auto* a, const auto* b) {
    const std::uint64_t left = a->second.opening.fee, right = b->second.opening.fee;
    return left != right ? left > right : a->first < b->first;
  });
  best.resize(std::min(count, best.size()));
  return best;
}

AdmissionResult<std::vector<Id>> Mempool::selected_ids(const ledger::State& chain,
                                                       std::size_t count) {
  if (count > ledger::MOST_SLOTS) return unavailable(ResourceReason::selection);
  KORVANE_TRY(prune(chain));
  std::vector<Id> ids;
  for (const auto* entry : ranked(count, [](const Entry&) { return true; })) {
    ids.push_back(entry->first);
  }
  return ids;
}

ReadyPosition Mempool::position_of(const Entry& entry) {
  return {entry.transaction, {.fee = entry.opening.fee, .blind = entry.opening.blind}};
}

CandidatePositions Mempool::positions(std::span<const Id> statement_ids) const {
  CandidatePositions positions;
  positions.reserve(statement_ids.size());
  for (const Id& id : statement_ids) {
    const auto found = entries_.find(id);
    KORVANE_REQUIRE(found != entries_.end(), "selected transactions wait in the mempool");
    positions.emplace_back(position_of(found->second));
  }
  return positions;
}

std::optional<Mempool::Preview> Mempool::preview_positions(const ledger::ChainPreview& chain,
                                                           std::size_t count,
                                                           std::uint64_t& bytes) const {
  if (count > ledger::MOST_SLOTS || chain.rules().network_id != network_id_) return std::nullopt;
  const auto best = ranked(count, [&](const Entry& entry) {
    return has_snapshot(chain, entry.transaction.record) && entry.keys.fit(chain);
  });
  Preview preview;
  preview.positions.reserve(best.size());
  for (const auto* entry : best) {
    const auto left = checked_sub(bytes, entry->second.cost);
    if (!left) return std::nullopt;
    bytes = *left;
    preview.statement_ids.push_back(entry->first);
    preview.positions.emplace_back(position_of(entry->second));
  }
  return preview;
}

AdmissionResult<std::size_t> Mempool::prune(const ledger::State& chain) {
  if (chain.rules().network_id != network_id_) return unavailable(ResourceReason::configuration);
  std::vector<Id> stale;
  for (const auto& [id, entry] : entries_) {
    if (!has_snapshot(chain, entry.transaction.record) || !entry.keys.fit(chain)) {
      stale.push_back(id);
    }
  }
  for (const Id& id : stale) remove(id);
  return stale.size();
}

bool Mempool::remove(const Id& statement_id) {
  const auto found = entries_.find(statement_id);
  if (found == entries_.end()) return false;
  const Entry& entry = found->second;
  pending_.remove(entry.keys);
  total_bytes_ -= entry.cost;
  const auto usage = peers_.find(entry.source);
  KORVANE_REQUIRE(usage != peers_.end(), "owned admission peer ledger");
  usage->second.bytes -= entry.cost;
  if (--usage->second.entries == 0) peers_.erase(usage);
  entries_.erase(found);
  ++selection_generation_;
  return true;
}

}  // namespace korvane::block_building
