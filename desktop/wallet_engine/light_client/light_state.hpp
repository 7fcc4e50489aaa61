#pragma once

#include <functional>
#include <limits>
#include <optional>
#include <string>

#include "chain/ledger/governance/governance_state.hpp"
#include "chain/ledger/receipts/header_page.hpp"
#include "desktop/wallet_engine/light_client/header_history.hpp"
#include "desktop/wallet_engine/light_client/verified_checkpoint.hpp"
#include "desktop/wallet_engine/notes/coins.hpp"
#include "foundation/values/json/value.hpp"

namespace korvane::wallet_engine {

// All that a wallet knows: the headers, what follows from the blocks behind them, its own coins,
// and who may declare blocks final. It trusts the genesis and nobody else.
//
// What it shows is backed by work, and its depth alone makes no payment safe: a branch that leaves
// the chain a day below the tip is cheap. Only a checkpoint makes a payment final.
//
// It moves on block by block and never goes back.
class LightState {
 public:
  static Result<LightState> create(ByteView genesis, const Id& pinned_id,
                                   const SecretArray<32>& seed, std::uint32_t account);

  const HeaderHistory& history() const { return history_; }
  const ChainState& chain() const { return chain_; }
  const Coins& coins() const { return coins_; }
  const Wallet& wallet() const { return coins_.wallet; }
  // After the tip. None if a block held actions that are not valid.
  const std::optional<ledger::GovernanceState>& governance() const { return governance_; }

  std::uint64_t height() const { return chain_.tip.height; }
  const ledger::CanonicalSnapshot& tip_snapshot() const { return chain_.snapshots.newest(); }
  Result<Id> id_at(std::uint64_t height) const { return history_.id_at(height); }
  // Over the chain and the coins: equal for wallets of one owner that know the same.
  Id fingerprint() const;

  // Runs what it is given. Callers measure with it how long the search for own coins takes.
  using ScanTimer = std::function<void(const std::function<void()>& scan)>;
  // The next block, of which `receipt` shows what wallets need. `attested_work` comes from
  // `HeaderHistory::attest_work`, or from a `PublicReceiptChain` of this machine. A failure changes
  // nothing.
  Result<> append_receipt(ByteView header, ByteView receipt, std::uint64_t local_time,
                          const std::optional<Id>& attested_work = std::nullopt,
                          const ScanTimer& timer = {});

  // Whether this state, which is to replace `previous`, has reached the head that it was to reach,
  // and is the same chain or one with more work.
  Result<> check_head(std::uint64_t pinned_height, const Id& pinned_id,
                      const LightState* previous) const;

  // Nothing, for both: the certificate was signed by an earlier roster. Go on as if there were
  // none.
  Result<std::optional<VerifiedCheckpoint>> verify_checkpoint(ByteView certificate) const;
  // Before the blocks are there. Of signers who are still to come into office it checks nothing but
  // what they say, so only `verify_checkpoint` can tell whether it is true.
  Result<std::optional<AnnouncedCheckpoint>> preflight_checkpoint(ByteView certificate) const;

  Result<VerifiedCheckpoint> restore_local_checkpoint(ByteView record) const;
  // Whether the checkpoint is part of this chain.
  bool preserves_checkpoint(const VerifiedCheckpoint& checkpoint) const;
  // Up to which height the wallet's own coins are final: they all lie on this chain.
  std::uint64_t final_height(const std::optional<VerifiedCheckpoint>& checkpoint) const {
    return checkpoint && preserves_checkpoint(*checkpoint) ? checkpoint->height : 0;
  }
  // Whether the block is final with it.
  bool checkpoint_covers_inclusion(const VerifiedCheckpoint& checkpoint, std::uint64_t height,
                                   const Id& block_id) const;

  // For the user interface, as JSON.
  Result<std::string> balance_json() const;
  // In the order in which it was received. Of an asset alone, if there is one, and no more than the
  // newest so many.
  JsonArray checkpoint_history(const std::optional<VerifiedCheckpoint>& checkpoint,
                               const std::optional<proofs::AssetId>& asset = {},
                               std::size_t most = std::numeric_limits<std::size_t>::max()) const;

  // Everything but the keys, so that the wallet need not begin anew. It holds the notes in the
  // clear. Whoever stores it keeps an older one too, at least 24 blocks below the tip: when blocks
  // are replaced, that one goes on.
  static constexpr std::size_t MOST_CACHE_BYTES = std::size_t{3} << 29;
  Result<SecretBytes> local_cache() const;
  // Shown (headers read, headers) now and then.
  using Progress = std::function<void(std::size_t done, std::size_t all)>;
  // The block at which a cache was made, without opening it.
  static Result<ledger::HeaderPage::Head> cached_head(const Id& network, ByteView cache);
  // `fresh` knows no block yet. Proofs of work are not checked again: whoever could write the cache
  // could write any coins into it. With a pool a large wallet is there sooner.
  static Result<LightState> open_local(LightState fresh, ByteView cache,
                                       const Progress& progress = {}, WorkerPool* pool = nullptr);

  // What sums up the work behind the tip, numbers little-endian: height, u64; block id; work of the
  // chain, 64 bytes; RandomX keys of the tip and of the next block, zeros on networks without.
  static constexpr std::size_t WORK_BINDING_BYTES = 168;
  Result<FixedBytes<WORK_BINDING_BYTES>> local_work_binding() const;
  // Only if the cache is from the same moment as the binding.
  static Result<LightState> open_locally_attested_work(LightState fresh, ByteView cache,
                                                       ByteView binding);

 private:
  LightState(const ledger::Genesis& genesis, ChainState chain, Wallet wallet);

  std::optional<ledger::GovernanceState> governance_after(const ledger::ReceiptBlock& block) const;
  bool reaches(std::uint64_t height, const Id& block_id) const;

  HeaderHistory history_;
  ChainState chain_;
  Coins coins_;
  std::optional<ledger::GovernanceState> governance_;
};

}  // namespace korvane::wallet_engine
