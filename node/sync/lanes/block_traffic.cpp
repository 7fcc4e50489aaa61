#include "node/sync/lanes/block_traffic.hpp"

namespace korvane::sync {

namespace {

// The pinned peers, partners first.
std::vector<Id> destinations(const service_files::Configuration& configuration) {
  std::vector<Id> peers;
  for (const bool partner : {true, false}) {
    for (const auto& peer : configuration.destinations) {
      const Id& id = peer.expected.fingerprint();
      if (configuration.fixed_relays.contains(id) == partner) peers.push_back(id);
    }
  }
  return peers;
}

}  // namespace

Result<std::unique_ptr<BlockTraffic>> BlockTraffic::create(const Node& node) {
  std::unique_ptr<BlockTraffic> traffic(new BlockTraffic(node));
  traffic->transfers_ = KORVANE_TRY(Transfers::create(
      node.driver, node.hub, traffic->decoded_, node.registry, node.events,
      peers::BodyCodec::for_blocks(node.genesis.body_policy()), destinations(node.configuration)));
  traffic->relay_ = KORVANE_TRY(Relay::create(node.configuration, node.hub.bodies().budget()));
  traffic->piece_lists_reservation_ =
      KORVANE_TRY(or_text(node.hub.bodies().budget().reserve(peers::propagation::PieceLists::BYTES),
                          "piece list memory unavailable"));
  traffic->lanes_.emplace(
      LaneContext{.driver = node.driver,
                  .hub = node.hub,
                  .decoded = traffic->decoded_,
                  .registry = node.registry,
                  .transfers = *traffic->transfers_,
                  .relay = *traffic->relay_,
                  .events = node.events,
                  .piece_lists = std::make_shared<peers::propagation::PieceLists>(),
                  .role = static_cast<std::uint8_t>(node.configuration.role)});
  node.registry.uploads().set_newest_height(
      [hub = node.hub.shared_from_this()] { return hub->tip_height(); });
  return traffic;
}

Result<> BlockTraffic::admit_bodies() {
  return body_admission::run(
      {.driver = node_.driver,
       .hub = node_.hub,
       .queue = decoded_,
       .stop = node_.stop,
       .penalise = [this](const Id& peer) { node_.registry.invalid_mesh_data(peer); },
       .note_block_source = [this](const Id& peer) { node_.registry.note_block_source(peer); },
       .observe_mining_head = {}});
}

}  // namespace korvane::sync
