#include "desktop/wallet/scan/earlier_chain.hpp"

#include <algorithm>

#include "foundation/values/bytes/reader.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::wallet {
namespace {

constexpr std::size_t HEAD_BYTES = 72;

// Work, 64 bytes, and height, u64, both little-endian; the block ids.
constexpr RecordKind VERIFIED_WORK{"verified-work", "pelmira desktop verified wallet work v1",
                                   HEAD_BYTES + EarlierChain::MOST_BLOCKS* Id::size()};

}  // namespace

std::optional<EarlierChain> EarlierChain::of(const wallet_engine::LightState& state) {
  if (state.height() == 0) return std::nullopt;
  EarlierChain chain{state.chain().tip.work, state.height(), {}};
  const std::uint64_t count = std::min(state.height(), MOST_BLOCKS);
  for (std::uint64_t i = state.height() - count + 1; i <= state.height(); ++i) {
    chain.newest.push_back(state.id_at(i).value());
  }
  return chain;
}

std::optional<EarlierChain> EarlierChain::load(const SealedRecords& records) {
  const auto bytes = records.load(VERIFIED_WORK);
  if (!bytes || !*bytes) return std::nullopt;
  ByteReader reader(**bytes, "truncated");
  EarlierChain chain;
  const auto work = reader.fixed<64>();
  const auto height = reader.u64();
  const bool has_blocks = reader.remaining() != 0 && reader.remaining() % Id::size() == 0;
  if (!work || !height || !has_blocks) return std::nullopt;
  chain.work = U512::from_le(*work);
  chain.height = *height;
  while (reader.remaining() != 0) chain.newest.push_back(reader.fixed<32>().value());
  return chain;
}

Result<> EarlierChain::save(const SealedRecords& records) const {
  ByteWriter writer(HEAD_BYTES + newest.size() * Id::size());
  writer.bytes(work.to_le()).u64(height);
  for (const Id& block_id : newest) writer.bytes(block_id);
  return records.save(VERIFIED_WORK, {writer.view()});
}

std::optional<Id> EarlierChain::id_at(std::uint64_t block_height) const {
  if (block_height > height || height - block_height >= newest.size()) return std::nullopt;
  return newest[newest.size() - 1 - (height - block_height)];
}

bool EarlierChain::lacks(std::uint64_t block_height, const Id& block_id) const {
  return block_height > height || id_at(block_height).value_or(block_id) != block_id;
}

}  // namespace korvane::wallet
