#include "desktop/wallet_engine/light_client/chain_state.hpp"

#include <string>

#include "chain/ledger/headers/light_client.hpp"
#include "chain/proofs/profile/profile_identity.hpp"
#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::wallet_engine {
namespace {

const crypto::HashContext FINGERPRINT("pelmira native engineering state v2");

Result<ledger::EconomicsLedger> economics_of(const ledger::Config& rules) {
  auto economics = ledger::EconomicsLedger::create(rules.economics);
  if (economics && rules.fund_allocation) {
    economics = std::move(*economics).with_fund_allocation(*rules.fund_allocation);
  }
  if (!economics) return fail(std::string(ledger::text(economics.error())));
  return *std::move(economics);
}

}  // namespace

Result<ChainState> ChainState::create(ledger::Config rules, const Id& genesis_id) {
  KORVANE_TRY(rules.validate());
  ledger::EconomicsLedger economics = KORVANE_TRY(economics_of(rules));
  const ledger::CommitmentTree tree;
  const ledger::TimestampWindow timestamps(rules.genesis_timestamp);
  return ChainState{.rules = std::move(rules),
                    .economics = std::move(economics),
                    .tip = {.height = 0, .id = genesis_id, .timestamps = timestamps, .work = {}},
                    .tree = tree,
                    .snapshots = ledger::SnapshotWindow(tree.root(), genesis_id),
                    .assets = {}};
}

Result<ChainState> ChainState::after(const ledger::ReceiptBlock& block,
                                     std::span<const proofs::Digest> outputs) const {
  ChainState next = *this;
  for (const ledger::IssuanceRecord& issuance : block.issuances) {
    KORVANE_TRY(next.assets.apply(issuance, block.header.height));
  }
  KORVANE_TRY(next.tree.append(outputs));
  KORVANE_TRY(ledger::advance_header(next.tip, block.header));
  next.snapshots.push(next.tree.root(), next.tip.id);
  return next;
}

Id ChainState::fingerprint(std::span<const ledger::Nullifier> spent,
                           std::span<const ledger::EncodedDigest> commitments) const {
  const std::span<const std::uint64_t> times = tip.timestamps.view();
  ByteWriter writer;
  writer.bytes(rules.genesis_id(proofs::protocol_profile_fingerprint()));
  writer.u64(tip.height).bytes(tip.id).bytes(tip.work.to_be()).u64(times.size());
  for (const std::uint64_t time : times) writer.u64(time);
  writer.bytes(tree.root().to_bytes()).u64(tree.size());

  crypto::Hasher hasher = FINGERPRINT.start();
  hasher.update(writer.view());
  for (const ledger::Nullifier& nullifier : spent) hasher.update(nullifier);
  for (const ledger::EncodedDigest& commitment : commitments) hasher.update(commitment);
  hasher.update(assets.encode_canonical_state()).update(economics.encode());
  for (const ledger::CanonicalSnapshot& snapshot : snapshots.snapshots()) {
    ByteWriter entry(136);
    entry.u64(snapshot.height).bytes(snapshot.block_id).bytes(snapshot.tree_root);
    hasher.update(entry.bytes(snapshot.anchor_root).view());
  }
  return hasher.finish();
}

}  // namespace korvane::wallet_engine
