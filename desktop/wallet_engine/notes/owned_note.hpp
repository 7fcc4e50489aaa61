#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "chain/ledger/state/sets/nullifier_set.hpp"

namespace korvane::wallet_engine {

// An output of a block that the wallet can spend. It is wiped when it goes.
struct OwnedNote {
  // Where in its block it was found: 0 a payment, 1 and 2 change; the others count on from here.
  static constexpr std::size_t FIRST_REWARD = 3;
  static constexpr std::size_t FIRST_FUND_CLAIM = 8;
  static constexpr std::size_t FIRST_ISSUED = 16;  // three for each new asset

  proofs::Note note;  // its value is never 0
  ledger::EncodedDigest commitment;
  ledger::Nullifier nullifier;
  std::uint64_t height = 0;  // of its block
  Id block_id;
  std::uint8_t origin_index = 0;
  bool spent = false;
  // Of the block from which on it may be spent. None while that block is still to come.
  std::optional<std::uint64_t> eligibility_timestamp;

  ~OwnedNote() {
    wipe_value(note);
    wipe_value(nullifier);
    wipe_value(eligibility_timestamp);
  }

  std::uint64_t ready_height() const { return std::max(height, note.unlock_height); }
  // Whoever issues an asset chooses what makes its notes unique, and with it their nullifiers. All
  // other notes have nullifiers that nobody can choose.
  bool issued() const { return origin_index >= FIRST_ISSUED; }
};

}  // namespace korvane::wallet_engine
