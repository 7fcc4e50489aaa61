#include "chain/ledger/economics/unlock_schedule.hpp"

#include <algorithm>

#include "foundation/values/bytes/endian.hpp"

namespace korvane::ledger {

UnlockSchedule::UnlockSchedule(std::uint64_t height, std::span<const Unlock> entries)
    : height_(height), size_(entries.size()) {
  while (!entries.empty()) {
    const std::uint64_t number = entries.front().height / PAGE;
    const auto end = std::ranges::find_if(
        entries, [number](const Unlock& entry) { return entry.height / PAGE != number; });
    const auto page = std::make_shared<Page>();
    for (const Unlock& entry : std::span(entries.begin(), end)) {
      (*page)[entry.height % PAGE] = entry.atoms;
    }
    page_of(entries.front().height) = page;
    entries = {end, entries.end()};
  }
}

UnlockSchedule::SharedPage& UnlockSchedule::page_of(std::uint64_t height) {
  KORVANE_REQUIRE(height > height_, "unlocks lie in the future");
  if (pages_.empty()) first_page_ = (height_ + 1) / PAGE;
  const std::uint64_t index = height / PAGE - first_page_;
  if (index >= pages_.size()) pages_.resize(index + 1);
  return pages_[index];
}

template <class Visitor>
void UnlockSchedule::visit(Visitor&& visitor) const {
  for (std::size_t i = 0; i < pages_.size(); ++i) {
    if (!pages_[i]) continue;
    const Page& page = *pages_[i];
    const std::uint64_t start = (first_page_ + i) * PAGE;
    for (std::uint64_t j = height_ < start ? 0 : height_ + 1 - start; j < PAGE; ++j) {
      if (page[j] != 0) visitor(start + j, page[j]);
    }
  }
}

std::vector<Unlock> UnlockSchedule::entries() const {
  std::vector<Unlock> entries;
  entries.reserve(size_);
  visit([&entries](std::uint64_t height, U128 atoms) { entries.push_back({height, atoms}); });
  return entries;
}

bool UnlockSchedule::operator==(const UnlockSchedule& other) const {
  return height_ == other.height_ && size_ == other.size_ && entries() == other.entries();
}

U128 UnlockSchedule::advance() {
  ++height_;
  U128 unlocked = 0;
  const std::uint64_t number = height_ / PAGE;
  if (!pages_.empty() && number == first_page_ && pages_.front()) {
    unlocked = (*pages_.front())[height_ % PAGE];
  }
  if (unlocked != 0) --size_;
  if (!pages_.empty() && height_ % PAGE == PAGE - 1) {
    pages_.erase(pages_.begin());
    ++first_page_;
  }
  return unlocked;
}

bool UnlockSchedule::add(std::uint64_t height, U128 atoms) {
  if (atoms == 0) return true;
  SharedPage& page = page_of(height);
  const auto changed = page ? std::make_shared<Page>(*page) : std::make_shared<Page>();
  U128& entry = (*changed)[height % PAGE];
  const auto sum = checked_add(entry, atoms);
  if (!sum) return false;
  if (entry == 0) ++size_;
  entry = *sum;
  page = changed;
  return true;
}

void UnlockSchedule::encode_to(std::uint8_t* out) const {
  visit([&out](std::uint64_t height, U128 atoms) {
    store_le(out, height);
    store_le(out + 8, static_cast<std::uint64_t>(atoms));
    store_le(out + 16, static_cast<std::uint64_t>(atoms >> 64));
    out += ENTRY_BYTES;
  });
}

}  // namespace korvane::ledger
