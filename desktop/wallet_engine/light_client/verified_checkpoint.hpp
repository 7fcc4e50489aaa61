#pragma once

#include "foundation/values/bytes/bytes.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::wallet_engine {

// A block that the network's signers have declared final, on the chain of the wallet that checked
// it.
struct VerifiedCheckpoint {
  // Genesis id, height, u64, little-endian, and block id.
  static constexpr std::size_t BYTES = 72;

  Id genesis_id;
  Id block_id;
  std::uint64_t height = 0;

  bool operator==(const VerifiedCheckpoint&) const = default;
  FixedBytes<BYTES> local_record() const;
};

// What a certificate says, for a wallet that doesn't have these blocks yet.
struct AnnouncedCheckpoint {
  std::uint64_t height = 0;
  Id block_id;
  std::uint64_t head_height = 0;  // the block at which its signers were in office
  Id head_block_id;

  bool operator==(const AnnouncedCheckpoint&) const = default;
};

}  // namespace korvane::wallet_engine
