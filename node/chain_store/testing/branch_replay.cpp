#include "node/chain_store/testing/branch_replay.hpp"

namespace korvane::chain_store {
namespace {

const Budget BUDGET(std::uint64_t{1} << 30);

}  // namespace

Result<> copy_prefix(generations::ShadowPrefix& prefix, Store& target) {
  bool more = true;
  while (more) more = KORVANE_TRY(prefix.copy_next(target, BUDGET));
  return {};
}

Result<> replay_branch(StoredChain& chain, const generations::ShadowPrefix& prefix, Store& target,
                       std::uint64_t fork, std::uint64_t tip) {
  const auto reservation = KORVANE_TRY(prefix.start_replay(target, BUDGET));
  while (target.engine().height() < fork) {
    const StoredBlock block = KORVANE_TRY(prefix.canonical_block(target.engine().height() + 1));
    KORVANE_TRY(chain.append(target, block.header, block.body));
  }
  while (target.engine().height() < tip) KORVANE_TRY(chain.grow(target, {.variant = 1}));
  return {};
}

}  // namespace korvane::chain_store
