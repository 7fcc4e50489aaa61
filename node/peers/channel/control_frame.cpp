#include "node/peers/channel/control_frame.hpp"

#include <algorithm>
#include <array>

#include "chain/ledger/blocks/block.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::peers {

namespace {

constexpr std::array<std::uint8_t, 6> FRAME = {'P', 'M', 'P', 'F', 1, 0};
constexpr std::array<std::uint8_t, 6> HELLO = {'P', 'M', 'P', 'H', 1, 0};

template <std::size_t N>
FixedBytes<N> fixed(const ByteWriter& writer) {
  return fixed_bytes<N>(writer.view().first<N>());
}

}  // namespace

FixedBytes<ControlHeader::SIZE> ControlHeader::encode(const identity::PeerBinding& binding) const {
  ByteWriter writer(SIZE);
  writer.bytes(FRAME).u8(type).u64(id).bytes(ByteView(binding).first(32)).u32(length);
  return fixed<SIZE>(writer);
}

std::optional<ControlHeader> ControlHeader::decode(const FixedBytes<SIZE>& bytes,
                                                   const identity::PeerBinding& binding) {
  const ByteView view = bytes;
  if (!equal(view.first(6), FRAME) || !equal(view.subspan(15, 32), ByteView(binding).first(32))) {
    return std::nullopt;
  }
  const ControlHeader header{bytes.bytes[6], load_le<std::uint64_t>(bytes.data() + 7),
                             load_le<std::uint32_t>(bytes.data() + 47)};
  if (header.type < 1 || header.type > 11) return std::nullopt;
  return header;
}

std::uint32_t ControlHeader::most_payload(std::uint8_t type) {
  switch (type) {
    case 3:
      return 3'185'316;
    case BLOCK:
      return ledger::Block::MOST_BYTES;
    case 9:
      return 16'384;
    case 10:
      return 41;
    default:
      return 1'048'576;
  }
}

FixedBytes<SessionHello::SIZE> SessionHello::encode(const identity::PeerBinding& binding,
                                                    std::uint8_t role) {
  ByteWriter writer(SIZE);
  writer.bytes(HELLO).bytes(binding).u8(role);
  return fixed<SIZE>(writer);
}

std::optional<std::uint8_t> SessionHello::decode(const FixedBytes<SIZE>& bytes,
                                                 const identity::PeerBinding& binding) {
  const ByteView view = bytes;
  const std::uint8_t role = view.back();
  if (!equal(view.first(6), HELLO) || !equal(view.subspan(6, 96), binding) || role < 1 ||
      role > 4) {
    return std::nullopt;
  }
  return role;
}

}  // namespace korvane::peers
