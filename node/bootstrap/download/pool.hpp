#pragma once

#include <map>
#include <set>

#include "node/bootstrap/download/client.hpp"

namespace korvane::bootstrap {

// The sources of one attempt. Offers come from the first ones; the others may help out with headers
// and blocks.
struct SourcePool {
  std::span<const Source> offering;
  std::span<const Source> helping;

  std::size_t size() const { return offering.size() + helping.size(); }
  bool single() const { return size() <= 1; }
  // All but this one.
  std::vector<const Source*> without(const Source& source) const;
};

struct Downloaded {
  Client client;
  std::size_t source_index = 0;         // whose offer it is
  std::size_t object_source_index = 0;  // who has sent the blocks
};

struct DownloadFailure {
  // The offer is gone; others may be there by now.
  struct Gone {
    Failure failure;
    Id offer;
  };

  std::string text;  // for the operator
  std::optional<Gone> gone = {};

  static DownloadFailure of(const Failure& failure);
};
template <class T = void>
using DownloadResult = std::expected<T, DownloadFailure>;

// What sources have brought in this attempt, so that none of them brings more than its share, and
// nobody is believed twice.
class StagedOffers {
 public:
  // Bytes that a source may bring with this offer.
  std::uint64_t allowance(std::size_t source, const Id& offer, std::uint64_t each) const;
  void charge(std::size_t source, const Id& offer, std::uint64_t bytes);

  std::set<Id> failed;            // offers that were gone or false: they are not tried again
  std::set<std::size_t> refused;  // sources of false ones: they are not asked again

 private:
  struct Charge {
    Id offer;
    std::uint64_t bytes = 0;
  };
  std::map<std::size_t, Charge> charges_;
};

// One offer, ready to be downloaded, and who has it.
struct Selected {
  Client client;
  const Source* source = nullptr;     // whose offer it was
  const Source* objects = nullptr;    // who serves it at the moment
  std::vector<const Source*> others;  // who have the same offer
};

// Takes what older offers have left, and downloads the rest.
DownloadResult<Downloaded> download_objects(const Download& run, const SourcePool& pool,
                                            Selected selected, Operation& operation,
                                            StagedOffers& staged);

// Asks every source for its offer, verifies the headers of each, and downloads the one with the
// most work. If that is gone meanwhile, begins anew once. `unavailable`: who was of no use.
DownloadResult<Downloaded> download_from_pool(const Download& run, const SourcePool& pool,
                                              Operation& operation, StagedOffers& staged,
                                              std::vector<std::size_t>& unavailable);

}  // namespace korvane::bootstrap
