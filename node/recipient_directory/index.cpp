#include "node/recipient_directory/index.hpp"

namespace korvane::recipient_directory {

Position Index::position(std::size_t count) const {
  return count == 0 ? Position() : Position{count, records_.at(count - 1).hash};
}

Index::Place Index::place(const addresses::PageContents& page) const {
  if (!holds(page.start)) return {Fit::elsewhere, 0};
  for (std::size_t i = 0; i < page.records.size(); ++i) {
    const auto& record = page.records[i];
    if (record.position > records_.size()) break;
    if (records_[record.position - 1].hash != record.hash) return {Fit::conflict, i};
  }
  for (std::size_t i = 0; i < page.records.size(); ++i) {
    const auto& record = page.records[i];
    const auto known = positions_.find(record.fingerprint);
    if (known != positions_.end() && known->second != record.position) return {Fit::duplicate, i};
  }
  return {};
}

void Index::add(const addresses::PageContents& page, const std::optional<Id>& source) {
  for (const auto& record : page.records) {
    if (record.position > records_.size()) {
      records_.push_back({Bytes(record.bytes.begin(), record.bytes.end()), record.hash, {}});
      positions_.emplace(record.fingerprint, record.position);
    }
    if (source) add_source(record.position, *source);
  }
}

void Index::add_source(std::uint64_t record, const Id& source) {
  if (record < 1 || record > records_.size()) return;
  std::set<Id>& sources = records_[record - 1].sources;
  if (sources.size() < MOST_SOURCES) sources.insert(source);
}

std::optional<Index::Found> Index::find(const Id& fingerprint) const {
  const auto known = positions_.find(fingerprint);
  if (known == positions_.end()) return std::nullopt;
  const Record& record = records_[known->second - 1];
  return Found{known->second, record.bytes, record.sources.size()};
}

Position Index::without_source(std::uint64_t from, std::uint64_t end, const Id& peer) const {
  const std::size_t last = std::min<std::size_t>(end, records_.size());
  std::size_t count = from;
  while (count < last && (records_[count].sources.size() >= MOST_SOURCES ||
                          records_[count].sources.contains(peer))) {
    ++count;
  }
  return position(std::min(count, last));
}

}  // namespace korvane::recipient_directory
