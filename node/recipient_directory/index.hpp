#pragma once

#include <map>
#include <set>
#include <vector>

#include "node/recipient_directory/journal.hpp"

namespace korvane::recipient_directory {

// The records in memory, in their order.
class Index {
 public:
  Position end() const { return position(records_.size()); }
  Position position(std::size_t count) const;
  bool holds(const Position& position) const {
    return position.count <= records_.size() && this->position(position.count) == position;
  }

  // How a page fits to what is here. It may repeat some of it.
  enum class Fit : std::uint8_t {
    fits,
    elsewhere,  // it does not go on from a position that is here
    conflict,   // the first record that the directory has signed for a position that had another
    duplicate,  // a fingerprint stands at another position, too
  };
  struct Place {
    Fit fit = Fit::fits;
    std::size_t record = 0;  // of the page, with `conflict` and `duplicate`
  };
  Place place(const addresses::PageContents& page) const;

  // A page that fits.
  void add(const addresses::PageContents& page, const std::optional<Id>& source);
  void add_source(std::uint64_t record, const Id& source);

  struct Found {
    std::uint64_t record = 0;
    ByteView bytes;
    std::size_t sources = 0;
  };
  std::optional<Found> find(const Id& fingerprint) const;
  ByteView record(std::uint64_t position) const { return records_.at(position - 1).bytes; }
  // The first position from `from` on, `end` at most, behind which there is a record that this peer
  // is not known to have, and that too few are known to have.
  Position without_source(std::uint64_t from, std::uint64_t end, const Id& peer) const;

 private:
  struct Record {
    Bytes bytes;
    Id hash;
    std::set<Id> sources;
  };

  std::vector<Record> records_;
  std::map<Id, std::uint64_t> positions_;  // by fingerprint
};

}  // namespace korvane::recipient_directory
