#include "chain/ledger/proof_of_work/epoch_key.hpp"

#include "chain/ledger/proof_of_work/randomx.hpp"
#include "foundation/values/bytes/endian.hpp"

namespace korvane::ledger {

namespace {

constexpr std::string_view KEY_CONTEXT_TEXT = "pelmira zer2 randomx epoch key v1";
const crypto::HashContext KEY_CONTEXT(KEY_CONTEXT_TEXT);

// The salt with which the RandomX library is built.
constexpr std::string_view SALT = KORVANE_RANDOMX_SALT;
static_assert(SALT.size() == 28);

}  // namespace

std::optional<Id> randomx_epoch_key(const Id& genesis_id, std::uint64_t height,
                                    const KeyBlockLookup& key_block) {
  if (height == 0 || genesis_id == Id{}) return std::nullopt;
  const std::uint64_t key_height = epoch_key_height(height);
  const std::optional<Id> key_id = key_height == 0 ? genesis_id : key_block(key_height);
  if (!key_id || *key_id == Id{}) return std::nullopt;
  std::uint8_t number[8];
  store_le(number, key_height);
  return KEY_CONTEXT.hash({genesis_id, number, *key_id});
}

std::optional<Id> epoch_key_in_run(const Id& genesis_id, std::uint64_t height,
                                   std::span<const Header> run) {
  return randomx_epoch_key(genesis_id, height,
                           [run](std::uint64_t key_height) -> std::optional<Id> {
                             if (key_height > run.size()) return std::nullopt;
                             const Header& header = run[key_height - 1];
                             if (header.height != key_height) return std::nullopt;
                             const auto id = header.id();
                             if (!id) return std::nullopt;
                             return *id;
                           });
}

std::optional<Id> epoch_key_from_chain(const Id& genesis_id, std::uint64_t height,
                                       const ChainView& chain) {
  if (height != chain.tip().height + 1) return std::nullopt;
  return randomx_epoch_key(genesis_id, height,
                           [&chain](std::uint64_t key_height) -> std::optional<Id> {
                             if (chain.recent_count() == 0) return std::nullopt;
                             const std::uint64_t oldest = chain.recent(0).height;
                             if (key_height < oldest || key_height - oldest >= chain.recent_count())
                               return std::nullopt;
                             const ChainView::Block block = chain.recent(key_height - oldest);
                             if (block.height != key_height) return std::nullopt;
                             return block.id;
                           });
}

void bind_randomx(crypto::Hasher& hasher) {
  const auto number = [&hasher](std::uint64_t value) {
    std::uint8_t bytes[8];
    store_le(bytes, value);
    hasher.update(bytes);
  };
  hasher.update(bytes_of("randomx-v1.2.1-pelmira-v1"));
  hasher.update(bytes_of(SALT));
  number(EPOCH_LENGTH);
  number(EPOCH_LAG);
  hasher.update(bytes_of(KEY_CONTEXT_TEXT));
  hasher.update(bytes_of(randomx::MESSAGE_START));
}

}  // namespace korvane::ledger
