#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "chain/addresses/recipient_chain.hpp"

namespace korvane::addresses {

// Zero bits with which the hash of a registration begins. They cost its maker 8.4 million hashes,
// so that nobody fills the directory in passing.
inline constexpr unsigned WORK_ZERO_BITS = 23;

// What somebody sends to the directory to get a short address for his full one:
//   8     "PMDREG03"
//   32    network
//   32    genesis
//   8     when it was made, Unix seconds
//   32    random bytes, not all zero
//   2042  full address
//   8     nonce: the hash of everything must begin with zero bits
// The views point into the bytes that were decoded, which must outlive it.
struct Registration {
  static constexpr std::size_t BYTES = 2162;

  std::string_view full_address;
  ByteView bytes;
  Id network;
  Id genesis;
  std::uint64_t created_at = 0;
  std::uint64_t work_nonce = 0;

  // Whether the full address is genuine is left to the verifier.
  static DirectoryResult<Registration> decode(ByteView bytes);

  // Without work: its nonce is 0.
  static DirectoryResult<FixedBytes<BYTES>> new_bytes(const Chain& chain,
                                                      std::string_view full_address,
                                                      std::uint64_t created_at,
                                                      const Id& registration_id);

  // The first nonce that does among `tries` from `first` on, at most 65,536 of them: whoever
  // searches looks at his clock in between.
  static std::optional<std::uint64_t> find_work(std::span<const std::uint8_t, BYTES> registration,
                                                std::uint64_t first, std::uint32_t tries,
                                                unsigned zero_bits = WORK_ZERO_BITS);
  static void set_work(FixedBytes<BYTES>& registration, std::uint64_t nonce);
};

// Whether the hash begins with so many zero bits, at most 64.
bool meets_work(const Id& hash, unsigned zero_bits);

}  // namespace korvane::addresses
