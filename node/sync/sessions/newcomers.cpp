#include "node/sync/sessions/newcomers.hpp"

#include <algorithm>

#include "node/mesh/discovery/network_group.hpp"

namespace korvane::sync {

using system::IpAddress;

namespace {

// Whoever has one IPv6 address has 2^64 of them.
IpAddress owner_of(const IpAddress& address) {
  IpAddress owner = mesh::without_mapping(address);
  if (owner.family == IpAddress::Family::v6) std::fill_n(owner.bytes.begin() + 8, 8, 0);
  return owner;
}

// Providers give a whole home or server up to 2^16 such networks.
bool same_site(const IpAddress& a, const IpAddress& b) {
  return a.family == b.family && std::equal(a.bytes.begin(), a.bytes.begin() + 6, b.bytes.begin());
}

}  // namespace

std::shared_ptr<Newcomers::Place> Newcomers::enter(const IpAddress& address) {
  const IpAddress owner = owner_of(address);
  const auto places = places_.lock_always();
  const auto same = places->by_address.find(owner);
  // This machine's own programs are no strangers.
  const bool known = same != places->by_address.end() && same->second >= MOST_EACH_ADDRESS &&
                     !address.is_loopback();
  std::size_t of_site = 0;
  for (const auto& [other, count] : places->by_address) {
    if (same_site(other, owner)) of_site += count;
  }
  const bool crowded = of_site >= MOST_EACH_SITE && !address.is_loopback();
  if (places->taken >= MOST || known || crowded) return nullptr;
  auto place = std::make_shared<Place>(*this, owner);
  ++places->by_address[owner];
  ++places->taken;
  return place;
}

bool Newcomers::full() { return places_.lock_always()->taken >= MOST; }

void Newcomers::Place::known() {
  if (!address_) return;
  const auto places = all_.places_.lock_always();
  const auto same = places->by_address.find(*address_);
  if (--same->second == 0) places->by_address.erase(same);
  address_.reset();
}

Newcomers::Place::~Place() {
  known();
  --all_.places_.lock_always()->taken;
}

}  // namespace korvane::sync
