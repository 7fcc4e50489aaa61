#include "chain/ledger/state/components/execution_components.hpp"

#include <algorithm>

#include "chain/ledger/governance/governance_address.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::ledger {
namespace {

constexpr std::uint16_t CONTEXT_VERSION = 1;
constexpr std::uint16_t SUMMARY_VERSION = 2;

Result<Component> bounded(ComponentId id, ByteView encoding, const StateLimits& limits,
                          std::string_view text) {
  const auto component = Component::from_local_encoding(id, encoding, limits.component_bytes);
  if (!component) return fail(std::string(text), std::string(OUTGROWN));
  return *component;
}

bool has_context(const ExecutionView& view, const ChainBinding& binding) {
  const ChainHead& head = view.head;
  return binding.genesis_id != Id() && binding.rules_digest != Id() &&
         (binding.parent_id == Id()) == (head.tip.height == 0) && head.tree.size() == view.notes;
}

bool fits_its_height(const ExecutionView& view, const Id& genesis_id) {
  const HeaderTip& tip = view.head.tip;
  if (tip.timestamps.view().size() != std::min<std::uint64_t>(tip.height, 10) + 1) return false;
  if (tip.height > 0) return !tip.work.is_zero();
  return tip.id == genesis_id && tip.work.is_zero() &&
         tip.timestamps.newest() == view.rules.genesis_timestamp && view.notes == 0 &&
         view.head.nullifiers.count() == 0 && view.head.assets.size() == 0;
}

}  // namespace

Result<> LedgersView::check_context(const Id& network, std::uint64_t height,
                                    std::size_t allocations) const {
  if (economics.network() != network || fund.network() != network ||
      governance.network_id() != network || economics.height() != height ||
      fund.height() != height || governance.height() != height ||
      allocations > FundAllocation::MOST_MEMBERS ||
      governance.fund_destinations().size() != allocations) {
    return fail("snapshot component network, height or membership differs");
  }
  return economics.verify_fund_entitlement(fund.credited_total());
}

LedgersView::Encodings LedgersView::encodings() const {
  auto [pool, issued, locked] = economics.component_bytes();
  const GovernanceAddress destination = governance.canonical_fee_destination_bytes();
  return {std::move(pool),
          fund.canonical_component_bytes(),
          Bytes(destination.begin(), destination.end()),
          governance.canonical_component_bytes(),
          std::move(issued),
          std::move(locked)};
}

Result<std::array<Component, LedgersView::COUNT>> LedgersView::components(
    const Id& network, std::uint64_t height, std::size_t allocations,
    const StateLimits& limits) const {
  KORVANE_TRY(check_context(network, height, allocations));
  const Encodings bytes = encodings();
  std::array<Component, COUNT> components;
  for (std::size_t i = 0; i < COUNT; ++i) {
    const auto id = static_cast<ComponentId>(std::to_underlying(ComponentId::holder_pool) + i);
    components[i] =
        KORVANE_TRY(bounded(id, bytes[i], limits, "external snapshot component byte bound"));
  }
  return components;
}

Bytes encode_chain_context(const ExecutionView& view, const ChainBinding& binding) {
  const HeaderTip& tip = view.head.tip;
  const auto timestamps = tip.timestamps.view();
  ByteWriter writer(210 + 8 * timestamps.size());
  writer.u16(CONTEXT_VERSION)
      .bytes(view.rules.network_id)
      .bytes(binding.genesis_id)
      .bytes(binding.rules_digest)
      .u64(tip.height)
      .bytes(binding.parent_id)
      .bytes(tip.work.to_le())
      .u64(timestamps.size());
  for (const std::uint64_t timestamp : timestamps) writer.u64(timestamp);
  return std::move(writer).take();
}

Result<ExecutionComponents> ExecutionComponents::from_view(const ExecutionView& view,
                                                           const ChainBinding& binding,
                                                           const std::optional<Id>& tip,
                                                           const StateLimits& limits) {
  const ChainHead& head = view.head;
  constexpr std::string_view INVALID_CONTEXT = "invalid local incremental chain context";
  if (!has_context(view, binding)) return fail(std::string(INVALID_CONTEXT));
  if (head.nullifiers.count() > limits.nullifiers || view.notes > limits.leaves) {
    return fail(std::string(INVALID_CONTEXT), std::string(OUTGROWN));
  }
  if (tip && *tip != head.tip.id) return fail("local materialized tip differs");
  if (!tip && (head.tip.height == 0 || head.tip.id != Id())) {
    return fail("invalid local staged tip");
  }
  if (!fits_its_height(view, binding.genesis_id)) {
    return fail("invalid local chain work or timestamp context");
  }
  const CanonicalSnapshot& newest = head.snapshots.newest();
  const CanonicalSnapshot& oldest = head.snapshots.snapshots().front();
  if (newest.height != head.tip.height || newest.block_id != head.tip.id) {
    return fail("invalid local snapshot encoding");
  }
  if ((oldest.height == 0 && oldest.block_id != binding.genesis_id) ||
      newest.tree_root != head.tree.root().to_bytes()) {
    return fail("local latest snapshot differs from actual roots");
  }
  if (newest.anchor_root != head.snapshots.anchors().root().to_bytes()) {
    return fail("local recent root differs");
  }

  if (head.assets.encoded_len() > limits.component_bytes) {
    return fail("local asset component exceeds bound", std::string(OUTGROWN));
  }
  const Bytes tree = std::move(ByteWriter(58)
                                   .u16(SUMMARY_VERSION)
                                   .u64(head.tree.size())
                                   .bytes(head.tree.root().to_bytes()))
                         .take();
  const Bytes nullifiers = std::move(ByteWriter(42)
                                         .u16(SUMMARY_VERSION)
                                         .u64(head.nullifiers.count())
                                         .bytes(head.nullifiers.root()))
                               .take();
  const std::pair<ComponentId, Bytes> encodings[] = {
      {ComponentId::chain_context, encode_chain_context(view, binding)},
      {ComponentId::commitment_tree, tree},
      {ComponentId::nullifier_set, nullifiers},
      {ComponentId::canonical_snapshots, head.snapshots.encode()},
  };
  ExecutionComponents result{.network = view.rules.network_id,
                             .parent = binding.parent_id,
                             .height = head.tip.height,
                             .components = {}};
  for (std::size_t i = 0; i < std::size(encodings); ++i) {
    const auto& [id, bytes] = encodings[i];
    result.components[i] =
        KORVANE_TRY(bounded(id, bytes, limits, "local execution component byte bound"));
  }
  result.components.back() = head.assets.component();
  return result;
}

std::array<Component, COMPONENTS> ExecutionComponents::with(
    const std::array<Component, LedgersView::COUNT>& ledgers) const {
  std::array<Component, COMPONENTS> all;
  auto end = std::copy_n(components.begin(), 4, all.begin());
  end = std::ranges::copy(ledgers, end).out;
  *end = components[4];
  return all;
}

Result<Id> ExecutionComponents::assemble(
    const std::array<Component, LedgersView::COUNT>& ledgers) const {
  const auto commitment = aggregate_descriptors(network, height, parent, with(ledgers));
  if (!commitment) return fail("invalid external component order");
  return *commitment;
}

}  // namespace korvane::ledger
