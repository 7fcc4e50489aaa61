#include "chain/ledger/testing/many_assets.hpp"

#include <bit>

#include "foundation/values/bytes/endian.hpp"

namespace korvane::ledger {

Bytes many_assets(std::uint32_t count) {
  const std::size_t size = count;
  Bytes bytes(8 + 2088 * size);
  store_le<std::uint64_t>(bytes.data(), count);
  for (std::uint32_t i = 0; i < count; ++i) {
    std::uint8_t* const asset = bytes.data() + 8 + std::size_t{80} * i;
    store_le(asset, std::byteswap(i));
    asset[32] = 1;
    store_le<std::uint64_t>(bytes.data() + 8 + 80 * size + std::size_t{1960} * i + 1952, i);
    // The fields' elements are below 2^31 − 2^24 + 1, so the number begins in the second byte.
    store_le(bytes.data() + 8 + 2040 * size + std::size_t{48} * i,
             std::byteswap(i << 8) & 0x00ffffffu);
  }
  return bytes;
}

}  // namespace korvane::ledger
