#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "foundation/concurrency/time/instant.hpp"
#include "foundation/values/bytes/bytes.hpp"
#include "foundation/values/errors/io_error.hpp"

namespace korvane::peers {

class TlsConnection;

// What one direction of a connection has carried.
struct Traffic {
  std::uint64_t bytes = 0;
  std::uint64_t records = 0;
};

// The connection under a session. Nothing here waits longer than 100 ms: callers look at their
// deadlines between two calls.
class NativeTlsChannel {
 public:
  static constexpr std::chrono::seconds LIFE{3000};

  struct Negotiated {
    std::string group;
    std::string suite;
    bool checkpoint = false;  // both sides can exchange checkpoints
  };

  NativeTlsChannel(std::unique_ptr<TlsConnection> connection, Negotiated negotiated);
  NativeTlsChannel(NativeTlsChannel&&) noexcept;
  NativeTlsChannel& operator=(NativeTlsChannel&&) noexcept;
  ~NativeTlsChannel();

  // Ends the connection in both directions once its life is over or it has been cancelled.
  IoResult<> check(Instant now = std::chrono::steady_clock::now()) const;
  // The part of its life that is left.
  std::chrono::nanoseconds remaining_at(Instant now) const;

  // How many bytes were moved; 0 if none could be.
  IoResult<std::size_t> read_slice(std::span<std::uint8_t> out);
  IoResult<std::size_t> write_slice(ByteView bytes);  // they may wait for `flush_slice`
  IoResult<bool> flush_slice();                       // whether all is on its way
  // Bytes that were written, and that the peer's machine has not confirmed.
  std::uint64_t undelivered() const;

  // Both sides have shown that they mean it: the bytes on the wire are counted no longer.
  void lift_wire_budget();

  const Negotiated& negotiated() const { return negotiated_; }
  Traffic received() const;
  Traffic sent() const;

 private:
  std::unique_ptr<TlsConnection> connection_;
  Negotiated negotiated_;
  Instant established_;
};

}  // namespace korvane::peers
