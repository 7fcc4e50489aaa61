#include "node/peers/channel/wire_meter.hpp"

#include <algorithm>

#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::peers {

// To the end of the header or body that is passing.
std::uint64_t WireMeter::Lane::left() const {
  return body_left_ > 0 ? body_left_ : header_.size() - header_bytes_;
}

void WireMeter::Lane::passed(ByteView bytes) {
  traffic_.bytes += bytes.size();
  if (body_left_ > 0) {
    body_left_ -= bytes.size();
    return;
  }
  std::ranges::copy(bytes, header_.begin() + static_cast<std::ptrdiff_t>(header_bytes_));
  header_bytes_ += bytes.size();
  if (header_bytes_ == header_.size()) {
    header_bytes_ = 0;
    body_left_ = load_be<std::uint16_t>(header_.data() + 3);
    ++traffic_.records;
  }
}

IoResult<std::size_t> WireMeter::allow(const Lane& lane, std::size_t wanted) const {
  std::uint64_t most = std::min<std::uint64_t>(wanted, lane.left());
  if (!unbounded_) {
    if (used_ >= limit_) return io_fail(IoError::Kind::other, "hybrid wire budget exhausted");
    most = std::min(most, limit_ - used_);
  }
  const bool between_records = lane.body_left_ == 0 && lane.header_bytes_ == 0;
  if (lane.traffic_.bytes >= MOST_BYTES ||
      (between_records && lane.traffic_.records >= MOST_RECORDS)) {
    return io_fail(IoError::Kind::other, "hybrid connection reauthentication required");
  }
  return std::min(most, MOST_BYTES - lane.traffic_.bytes);
}

void WireMeter::passed(Lane& lane, ByteView bytes) {
  used_ = saturating_add(used_, std::uint64_t{bytes.size()});
  lane.passed(bytes);
}

}  // namespace korvane::peers
