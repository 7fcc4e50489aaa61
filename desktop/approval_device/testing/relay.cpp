#include "desktop/approval_device/testing/relay.hpp"

#include <sys/socket.h>

#include "desktop/approval_device/protocol/channel.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::approval_device {

namespace {

using namespace std::chrono_literals;

// The device's keys come without a length in front of them.
bool is_bare(const Relay::Seen& seen) { return !seen.from_client && seen.number == 0; }

}  // namespace

Relay::Relay(const system::SocketAddress& device, Decide decide)
    : device_(device),
      decide_(std::move(decide)),
      listener_(must(system::Listener::bind_tcp({device.ip, 0}))),
      address_(must(listener_.local_address())),
      acceptor_([this] { accept(); }) {}

Relay::~Relay() {
  stop_.cancel();
  acceptor_.join();
}

void Relay::accept() {
  for (std::size_t connection = 0; !stop_.is_cancelled(); ++connection) {
    auto client = listener_.accept(Deadline(1h, stop_));
    if (!client) break;
    auto device = system::connect_tcp(device_, Deadline(10s, stop_));
    if (!device) continue;
    const auto& to_client = streams_.emplace_back(*std::move(client));
    const auto& to_device = streams_.emplace_back(*std::move(device));
    pumps_.emplace_back([&, connection] { pump(to_client, to_device, {connection, true, 0}); });
    pumps_.emplace_back([&, connection] { pump(to_device, to_client, {connection, false, 0}); });
  }
  pumps_.clear();  // waits for their threads
}

void Relay::pump(const system::Stream& from, const system::Stream& to, Seen seen) {
  const Deadline deadline(1h, stop_);
  for (;; ++seen.number) {
    std::array<std::uint8_t, 4> length{};
    Bytes frame(ReleaserPins::SIZE);
    if (!is_bare(seen)) {
      if (!from.read_exactly(length, deadline)) break;
      frame.resize(load_be<std::uint32_t>(length.data()));
    }
    if (!from.read_exactly(frame, deadline)) break;
    std::optional<std::vector<Bytes>> next;
    {
      const std::lock_guard held(mutex_);
      next = decide_(seen, std::move(frame));
    }
    if (!next) break;
    bool written = true;
    for (const Bytes& out : *next) {
      store_be(length.data(), static_cast<std::uint32_t>(out.size()));
      if (!is_bare(seen)) written = written && to.write(length, deadline);
      written = written && to.write(out, deadline);
    }
    if (!written) break;
  }
  ::shutdown(from.descriptor(), SHUT_RDWR);
  ::shutdown(to.descriptor(), SHUT_RDWR);
}

}  // namespace korvane::approval_device
