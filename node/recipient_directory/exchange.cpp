#include "node/recipient_directory/exchange.hpp"

#include "node/peers/exchanges/header_exchange.hpp"
#include "node/peers/messages/control_messages.hpp"
#include "node/recipient_directory/fetch.hpp"
#include "node/recipient_directory/serve.hpp"

namespace korvane::recipient_directory {

namespace {

constexpr std::size_t MOST_SERVED = 4;

bool blameless(const Step<>& conversation) {
  return conversation || !conversation.error().peer_at_fault;
}

}  // namespace

bool Exchange::fetch(peers::Peer& peer, const Cancellation& end) {
  return blameless(Fetch(*this, peer, end).run());
}

bool Exchange::serve(peers::Peer& peer, std::uint64_t request, const Cancellation& end) {
  {
    const std::lock_guard lock(mutex_);
    const bool place = serving_.size() < MOST_SERVED && serving_.insert(peer.fingerprint()).second;
    if (!place) {
      std::ignore = peers::send_header_absent(peer, request, peers::OPEN_DIRECTORY);
      return true;
    }
  }
  struct Place {
    ~Place() {
      const std::lock_guard lock(exchange.mutex_);
      exchange.serving_.erase(peer);
    }
    Exchange& exchange;
    const Id peer;
  } const place{*this, peer.fingerprint()};
  return blameless(Serve(*this, peer, request, end).run());
}

}  // namespace korvane::recipient_directory
