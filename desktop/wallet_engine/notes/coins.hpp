#pragma once

#include "desktop/wallet_engine/notes/owned_paths.hpp"
#include "desktop/wallet_engine/notes/wallet.hpp"

namespace korvane::wallet_engine {

// The wallet's notes, and of each that is not spent the way to the root of the tree of all notes.
//
// Strangers can fill it up. Then the least valuable coins go: a wallet that is restored once others
// were spent finds them again.
struct Coins {
  Wallet wallet;
  OwnedPaths paths;
  std::size_t most = OwnedPaths::MOST;  // coins

  // What a block changes: the notes found in it, the nullifiers that it publishes, and all its new
  // notes in the order of the tree. It is made without changing anything, and taking it over cannot
  // fail. `state` is the one after the block.
  struct Update {
    Wallet::Update notes;
    OwnedPaths::Growth paths;
  };
  Result<Update> prepare(std::vector<OwnedNote> found,
                         std::span<const ledger::Nullifier> nullifiers,
                         std::span<const proofs::Digest> outputs) const;
  void commit(Update update, const ChainState& state) noexcept;
};

}  // namespace korvane::wallet_engine
