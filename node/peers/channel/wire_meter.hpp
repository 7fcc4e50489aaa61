#pragma once

#include <array>
#include <cstdint>

#include "foundation/values/bytes/bytes.hpp"
#include "foundation/values/errors/io_error.hpp"
#include "node/peers/channel/native_tls_channel.hpp"

namespace korvane::peers {

// Counts the bytes and the records of a TLS connection and says when it has carried enough. Until
// both sides have shown who they are, they may move few bytes, both directions together.
class WireMeter {
 public:
  static constexpr std::uint64_t HANDSHAKE_BYTES = 8192;
  static constexpr std::uint64_t IDENTITY_BYTES = 32768;  // those of the handshake among them
  // In one direction. The keys are worn out then: the nodes connect again.
  static constexpr std::uint64_t MOST_BYTES = 536'870'912;
  static constexpr std::uint64_t MOST_RECORDS = 1'048'575;  // the next one may not begin

  // One direction.
  class Lane {
   public:
    const Traffic& traffic() const { return traffic_; }

   private:
    friend class WireMeter;
    std::uint64_t left() const;
    void passed(ByteView bytes);

    Traffic traffic_;
    std::array<std::uint8_t, 5> header_{};
    std::uint64_t header_bytes_ = 0;
    std::uint64_t body_left_ = 0;
  };

  // Of `wanted` bytes, how many may pass in one go: never beyond a record's header or its body.
  IoResult<std::size_t> allow(const Lane& lane, std::size_t wanted) const;
  // Bytes that were allowed before.
  void passed(Lane& lane, ByteView bytes);

  void allow_identities() { limit_ = IDENTITY_BYTES; }
  void lift() { unbounded_ = true; }

  Lane received;
  Lane sent;

 private:
  std::uint64_t used_ = 0;
  std::uint64_t limit_ = HANDSHAKE_BYTES;
  bool unbounded_ = false;
};

}  // namespace korvane::peers
