#include "tests/harness/relay.hpp"

#include <poll.h>

#include <vector>

namespace korvane::harness {

using namespace std::chrono_literals;
using system::Stream;

Result<std::unique_ptr<Relay>> Relay::start(const system::SocketAddress& target,
                                            const system::SocketAddress& address) {
  auto listener = KORVANE_TRY(system::Listener::bind_tcp(address));
  const system::SocketAddress own = KORVANE_TRY(listener.local_address());
  std::unique_ptr<Relay> relay(new Relay(std::move(listener), own, target));
  relay->thread_ =
      KORVANE_TRY(start_thread("relay", 0, [all = relay.get()] { all->accept_all(); }));
  return relay;
}

Relay::~Relay() {
  stop_.cancel();
  thread_.reset();
}

void Relay::accept_all() {
  std::vector<Thread> connections;
  while (!stop_.is_cancelled()) {
    auto incoming = listener_.accept(Deadline(100ms, stop_));
    std::erase_if(connections, [](const Thread& thread) { return thread.is_finished(); });
    if (!incoming || cut_) continue;
    auto outgoing = system::connect_tcp(target_, Deadline(5s, stop_));
    if (!outgoing) continue;
    auto thread =
        start_thread("relay-wire", 0,
                     [this, a = *std::move(incoming), b = *std::move(outgoing)] { forward(a, b); });
    if (thread) connections.push_back(*std::move(thread));
  }
}

void Relay::forward(const Stream& a, const Stream& b) const {
  std::vector<std::uint8_t> part(1 << 16);
  const Deadline patience(std::chrono::hours(24), stop_);
  while (!stop_.is_cancelled() && !cut_) {
    pollfd ends[] = {{a.descriptor(), POLLIN, 0}, {b.descriptor(), POLLIN, 0}};
    if (poll(ends, 2, 50) <= 0) continue;
    for (const bool back : {false, true}) {
      if (ends[back ? 1 : 0].revents == 0) continue;
      const auto count = (back ? b : a).read_some(part, patience);
      if (!count || *count == 0) return;
      if (!(back ? a : b).write(ByteView(part).first(*count), patience)) return;
    }
  }
}

}  // namespace korvane::harness
