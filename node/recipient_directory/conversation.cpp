#include "node/recipient_directory/conversation.hpp"

namespace korvane::recipient_directory {

using namespace std::chrono_literals;

Conversation::Conversation(peers::Peer& peer, const Cancellation& end)
    : peer_(peer), deadline_(30s, end) {}

Deadline Conversation::next() const {
  return deadline_.capped_at(std::chrono::steady_clock::now() + 5s);
}

Step<> Conversation::send_bytes(std::uint64_t stream, ByteView bytes) {
  return or_error(peer_.send_before(stream, bytes, next()), End{});
}

Step<peers::Message> Conversation::receive_bytes() {
  return or_error(peer_.receive_before(next(), LONGEST_FRAME), End{});
}

Step<Conversation::Received> Conversation::receive() {
  auto message = KORVANE_TRY(receive_bytes());
  const auto frame = decode(message.payload);
  if (!frame) return at_fault();
  // A move leaves the bytes in place, so the frame stays valid.
  return Received{std::move(message), *frame};
}

Step<Conversation::Received> Conversation::receive_on(std::uint64_t stream) {
  auto received = KORVANE_TRY(receive());
  if (received.message.id != stream) return at_fault();
  return received;
}

}  // namespace korvane::recipient_directory
