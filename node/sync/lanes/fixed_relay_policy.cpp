#include "node/sync/lanes/fixed_relay_policy.hpp"

#include <algorithm>
#include <atomic>

#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::sync::fixed_relay {

namespace {

constexpr std::size_t PERMITS_FOR_A_BLOCK = 4;

std::atomic<std::uint64_t> next_policy = 1;

std::unexpected<Refusal> refuse(Refusal refusal) { return std::unexpected(refusal); }

}  // namespace

bool Limits::valid() const {
  return body >= 1 && body <= (std::uint64_t{1} << 30) && wire >= body && lifetime >= 1 &&
         lifetime <= LONGEST_LIFETIME && slots >= 1 && slots <= Policy::SLOTS && slots_each >= 1 &&
         slots_each <= slots && peer_credit >= wire && total_credit >= peer_credit;
}

std::optional<Policy> Policy::create(std::span<const Id> known, std::span<const Id> selected,
                                     const Limits& limits, std::uint64_t start) {
  if (selected.empty() || selected.size() > MOST_PEERS || !limits.valid()) return std::nullopt;
  for (const Id& peer : selected) {
    if (peer == Id{} || std::ranges::count(known, peer) == 0 ||
        std::ranges::count(selected, peer) != 1) {
      return std::nullopt;
    }
  }
  return Policy(next_policy++, selected, limits, start);
}

Outcome<> Policy::time(std::uint64_t now) {
  if (clock_failed_ || now < clock_) {
    clock_failed_ = true;
    return refuse(Refusal::clock);
  }
  clock_ = now;
  for (auto& slot : slots_) {
    if (slot && slot->retain_until <= now) slot.reset();
  }
  return {};
}

Outcome<Permit> Policy::open_offer(const Offer& offer, std::uint64_t now) {
  KORVANE_TRY(time(now));
  if (std::ranges::count(selected_, offer.peer) == 0) return refuse(Refusal::not_selected);
  if (offer.session == 0 || offer.block_id == Id{} || offer.height == 0 || offer.request == 0) {
    return refuse(Refusal::invalid);
  }
  if (offer.body_length == 0 || offer.body_length > limits_.body) {
    return refuse(Refusal::over_limit);
  }
  if (offer.expiry <= now || offer.expiry - now > Limits::LONGEST_LIFETIME) {
    return refuse(Refusal::not_live);
  }

  std::size_t recent = 0, recent_of_peer = 0, of_block = 0;
  for (const auto& slot : slots_) {
    if (!slot) continue;
    const Offer& other = slot->offer;
    const bool same_peer = other.peer == offer.peer;
    if (now < other.expiry) {
      if (same_peer && other.session == offer.session && other.request == offer.request) {
        return refuse(Refusal::duplicate);
      }
      if (other.block_id == offer.block_id) {
        if (other.expiry != offer.expiry) return refuse(Refusal::invalid);
        if (same_peer) return refuse(Refusal::duplicate);
        ++of_block;
      }
    }
    if (now - slot->opened < limits_.lifetime) {
      ++recent;
      if (same_peer) ++recent_of_peer;
    }
  }
  const auto free = std::ranges::find_if(slots_, [](const auto& slot) { return !slot; });
  if (recent >= limits_.slots || of_block >= PERMITS_FOR_A_BLOCK ||
      recent_of_peer >= limits_.slots_each || free == slots_.end()) {
    return refuse(Refusal::capacity);
  }
  const auto serial = checked_add(last_serial_, 1);
  if (!serial) return refuse(Refusal::capacity);
  const auto retain_until = checked_add(offer.expiry, limits_.lifetime);
  if (!retain_until) return refuse(Refusal::clock);
  last_serial_ = *serial;
  *free = Slot{offer, *serial, now, *retain_until, {}, 0, false};
  return Permit{id_, static_cast<std::size_t>(free - slots_.begin()), *serial};
}

Outcome<Policy::Slot*> Policy::record(const Permit& permit, std::uint64_t now) {
  KORVANE_TRY(time(now));
  if (permit.policy != id_) return refuse(Refusal::invalid);
  if (permit.slot >= SLOTS || !slots_[permit.slot]) return refuse(Refusal::not_live);
  Slot& slot = *slots_[permit.slot];
  if (slot.serial != permit.serial) return refuse(Refusal::invalid);
  if (slot.closed || now >= slot.offer.expiry) return refuse(Refusal::not_live);
  return &slot;
}

Outcome<> Policy::credit(const Permit& permit, std::uint64_t bytes, std::uint64_t now) {
  Slot* const slot = KORVANE_TRY(record(permit, now));
  if (bytes == 0 || bytes > limits_.wire) return refuse(Refusal::invalid);
  std::uint64_t total = bytes, of_peer = bytes;
  for (const auto& other : slots_) {
    if (!other) continue;
    const std::uint64_t allowance = other->allowance.value_or(0);
    total = saturating_add(total, allowance);
    if (other->offer.peer == slot->offer.peer) of_peer = saturating_add(of_peer, allowance);
  }
  if (total > limits_.total_credit || of_peer > limits_.peer_credit) {
    return refuse(Refusal::capacity);
  }
  if (slot->allowance) return refuse(Refusal::duplicate);
  slot->allowance = bytes;
  return {};
}

Outcome<Policy::Slot*> Policy::record_with_room(const Permit& permit, std::uint64_t bytes,
                                                std::uint64_t now) {
  Slot* const slot = KORVANE_TRY(record(permit, now));
  if (!slot->allowance || saturating_add(slot->used, bytes) > *slot->allowance) {
    slot->closed = true;
    return refuse(Refusal::over_limit);
  }
  return slot;
}

Outcome<> Policy::check_wire(const Permit& permit, std::uint64_t bytes, std::uint64_t now) {
  KORVANE_TRY(record_with_room(permit, bytes, now));
  return {};
}

Outcome<> Policy::account_wire(const Permit& permit, std::uint64_t bytes, std::uint64_t now) {
  Slot* const slot = KORVANE_TRY(record_with_room(permit, bytes, now));
  slot->used += bytes;
  return {};
}

Outcome<> Policy::close(const Permit& permit, std::uint64_t now) {
  Slot* const slot = KORVANE_TRY(record(permit, now));
  slot->closed = true;
  return {};
}

}  // namespace korvane::sync::fixed_relay
