#include "chain/ledger/proof_of_work/mining_keys.hpp"

namespace korvane::ledger {

Result<MiningKeys> MiningKeys::for_template(const Id& genesis_id, const Header& header,
                                            const ChainView& chain) {
  const ChainView::Block tip = chain.tip();
  if (header.parent_id != tip.id) return fail("RandomX template parent changed");
  const std::optional<Id> current = epoch_key_from_chain(genesis_id, header.height, chain);
  if (!current) return fail("RandomX template key ancestor unavailable");

  MiningKeys keys{*current, std::nullopt};
  const std::uint64_t newest_key_height = tip.height / EPOCH_LENGTH * EPOCH_LENGTH;
  if (epoch_key_height(header.height) >= newest_key_height) return keys;

  if (chain.recent_count() == 0) return fail("RandomX snapshots unavailable");
  const std::uint64_t oldest = chain.recent(0).height;
  if (newest_key_height < oldest) return fail("RandomX upcoming key too old");
  if (newest_key_height - oldest >= chain.recent_count())
    return fail("RandomX upcoming key missing");
  const ChainView::Block block = chain.recent(newest_key_height - oldest);
  if (block.height != newest_key_height) return fail("RandomX upcoming key height differs");
  keys.upcoming = randomx_epoch_key(genesis_id, newest_key_height + EPOCH_LAG,
                                    [&block](std::uint64_t) { return block.id; });
  if (!keys.upcoming) return fail("RandomX upcoming key invalid");
  return keys;
}

}  // namespace korvane::ledger
