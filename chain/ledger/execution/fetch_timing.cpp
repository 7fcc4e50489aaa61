#include "chain/ledger/execution/fetch_timing.hpp"

#include <array>
#include <string_view>

#include "foundation/values/bytes/endian.hpp"

namespace korvane::ledger {

namespace {

const crypto::HashContext FRAME_CONTEXT("pelmira native admission frame observation v1");

constexpr std::array<std::string_view, 5> TRANSPORT_ERRORS = {"", "invalid_protocol", "unavailable",
                                                              "resource_exhausted", "unconfigured"};

}  // namespace

std::optional<std::string> monotonic_ns(std::optional<Instant> instant, Instant base) {
  if (!instant || *instant < base) return std::nullopt;
  return std::to_string(std::chrono::nanoseconds(*instant - base).count());
}

JsonValue FetchTiming::json(Instant base) const {
  JsonValue error;
  if (transport_error > 0 && transport_error < TRANSPORT_ERRORS.size()) {
    error = TRANSPORT_ERRORS[transport_error];
  }
  return JsonObject{
      {"announced_bytes", announced_bytes},
      {"attempt", attempt},
      {"block", to_hex(block)},
      {"body_start", monotonic_ns(body_start, base)},
      {"chunks_end", monotonic_ns(chunks_end, base)},
      {"connection", connection},
      {"decoded", monotonic_ns(decoded, base)},
      {"end", monotonic_ns(end, base)},
      {"height", height},
      {"ordinal_available", connection != 0 && attempt != 0},
      {"outcome", outcome},
      {"received_bytes", received_bytes},
      {"start", monotonic_ns(start, base)},
      {"transport_error", std::move(error)},
  };
}

std::optional<FrameIdentity> FrameIdentity::after_authenticated_decode(
    const Id& peer_id, const Header& header, ByteView body, std::uint64_t maximum_length) {
  const auto encoding = header.encode();
  const auto block_id = header.id();
  if (!encoding || !block_id || !header.verify_body(body, maximum_length)) return std::nullopt;
  std::array<std::uint8_t, 8> length;
  store_le(length.data(), std::uint64_t{body.size()});
  FrameIdentity identity;
  identity.peer_id = peer_id;
  identity.network_id = header.chain_id;
  identity.height = header.height;
  identity.block_id = *block_id;
  identity.body_commitment = header.body_commitment;
  identity.body_bytes = body.size();
  identity.frame_digest = FRAME_CONTEXT.hash({*encoding, length, body});
  return identity;
}

}  // namespace korvane::ledger
