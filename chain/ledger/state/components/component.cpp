#include "chain/ledger/state/components/component.hpp"

#include <utility>

#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::ledger {
namespace {

const crypto::HashContext COMPONENT("pelmira zer2 execution component v1");
const crypto::HashContext STATE("pelmira zer2 execution state v1");

constexpr std::uint16_t COMMITMENT_VERSION = 1;

}  // namespace

std::optional<Component> Component::from_local_encoding(ComponentId id, ByteView bytes,
                                                        std::uint64_t bound) {
  if (bytes.size() > bound) return std::nullopt;
  ByteWriter head;
  head.u16(std::to_underlying(id)).u64(bytes.size());
  return Component{id, bytes.size(), COMPONENT.hash({head.view(), bytes})};
}

std::optional<Id> aggregate_descriptors(const Id& network, std::uint64_t height, const Id& parent,
                                        std::span<const Component> components) {
  if (components.size() != COMPONENTS) return std::nullopt;
  ByteWriter writer(76 + 42 * COMPONENTS);
  writer.u16(COMMITMENT_VERSION).bytes(network).u64(height).bytes(parent).u16(COMPONENTS);
  for (std::size_t i = 0; i < COMPONENTS; ++i) {
    const std::uint16_t id = std::to_underlying(components[i].id);
    if (id != i + 1) return std::nullopt;
    writer.u16(id).u64(components[i].length).bytes(components[i].digest);
  }
  return STATE.hash(writer.view());
}

}  // namespace korvane::ledger
