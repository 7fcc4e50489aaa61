#pragma once

#include <cstdint>
#include <span>

#include "chain/ledger/blocks/stream_reader.hpp"
#include "foundation/concurrency/limits/deadline.hpp"
#include "node/peers/channel/native_tls_channel.hpp"
#include "node/peers/channel/wire_watch.hpp"

namespace korvane::peers {

// Who wants to know of bytes that are moved. Any of them may be absent.
struct WireWatch {
  WireFence* fence = nullptr;
  WireAccount* account = nullptr;
  std::uint64_t* counter = nullptr;  // counts both directions
};

// Reads from and writes to a channel under a deadline. Whoever watches the bytes on the wire is
// asked before and told after each of them. All that it is given must outlive it.
class Timed final : public ledger::StreamReader {
 public:
  Timed(NativeTlsChannel& channel, Deadline deadline, const WireWatch& watch = {});

  // At least one byte. `out` must not be empty.
  IoResult<std::size_t> read_some(std::span<std::uint8_t> out);
  IoResult<> read(std::span<std::uint8_t> out) override;
  IoResult<> write(ByteView bytes);  // they may wait for `flush`
  IoResult<> flush();

  const Deadline& deadline() const { return deadline_; }

 private:
  // Does `step` with all checks; it answers how many of the at most `bytes` bytes it moved.
  template <class Step>
  IoResult<std::size_t> slice(std::uint64_t bytes, Step step);

  NativeTlsChannel& channel_;
  Deadline deadline_;
  WireWatch watch_;
};

}  // namespace korvane::peers
