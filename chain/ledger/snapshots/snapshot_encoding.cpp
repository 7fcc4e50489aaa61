#include "chain/ledger/snapshots/snapshot_encoding.hpp"

#include <algorithm>

#include "foundation/values/bytes/reader.hpp"
#include "foundation/values/bytes/writer.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::ledger {
namespace {

constexpr std::string_view MAGIC = "PM2S";
constexpr std::uint16_t VERSION = 1;
constexpr std::size_t HEAD = 8;
constexpr std::size_t COMPONENT_HEAD = 10;

}  // namespace

Result<SnapshotFrame> SnapshotFrame::create(const std::array<std::uint64_t, COMPONENTS>& lengths,
                                            const StateLimits& limits) {
  std::uint64_t total = HEAD;
  for (const std::uint64_t length : lengths) {
    if (length > limits.component_bytes) return fail("snapshot component exceeds byte bound");
    const auto longer = checked_add(saturating_add(length, COMPONENT_HEAD), total);
    if (!longer) return fail("snapshot length overflow");
    total = *longer;
  }
  if (total > limits.snapshot_bytes) return fail("snapshot total exceeds byte bound");

  SnapshotFrame frame;
  frame.bytes.resize(total);
  const auto write = [&](std::size_t at, const ByteWriter& writer) {
    std::ranges::copy(writer.view(), frame.bytes.begin() + static_cast<std::ptrdiff_t>(at));
  };
  write(0, ByteWriter().text(MAGIC).u16(VERSION).u16(COMPONENTS));
  std::size_t position = HEAD;
  for (std::size_t i = 0; i < COMPONENTS; ++i) {
    write(position, ByteWriter().u16(static_cast<std::uint16_t>(i + 1)).u64(lengths[i]));
    position += COMPONENT_HEAD;
    frame.components[i] = std::span(frame.bytes).subspan(position, lengths[i]);
    position += lengths[i];
  }
  return frame;
}

Result<Bytes> encode_components(const SnapshotComponents& components, const StateLimits& limits) {
  std::array<std::uint64_t, COMPONENTS> lengths;
  std::ranges::transform(components, lengths.begin(), &ByteView::size);
  SnapshotFrame frame = KORVANE_TRY(SnapshotFrame::create(lengths, limits));
  for (std::size_t i = 0; i < COMPONENTS; ++i) {
    std::copy(components[i].begin(), components[i].end(), frame.components[i].begin());
  }
  return std::move(frame.bytes);
}

Result<SnapshotComponents> decode_components(ByteView bytes, const StateLimits& limits) {
  const ByteWriter head = std::move(ByteWriter().text(MAGIC).u16(VERSION).u16(COMPONENTS));
  if (bytes.size() < HEAD || bytes.size() > limits.snapshot_bytes ||
      !equal(bytes.first(HEAD), head.view())) {
    return fail("invalid snapshot version, component count or total bound");
  }
  ByteReader reader(bytes.subspan(HEAD), "truncated snapshot component body");
  SnapshotComponents components;
  for (std::size_t i = 0; i < COMPONENTS; ++i) {
    if (reader.remaining() < COMPONENT_HEAD) return fail("truncated snapshot component header");
    const std::uint16_t id = KORVANE_TRY(reader.u16());
    if (id != i + 1) return fail("snapshot component order or identifier differs");
    const std::uint64_t length = KORVANE_TRY(reader.u64());
    if (length > limits.component_bytes) return fail("snapshot component exceeds byte bound");
    components[i] = KORVANE_TRY(reader.take(length));
  }
  KORVANE_TRY(reader.finish("snapshot has trailing bytes"));
  return components;
}

}  // namespace korvane::ledger
