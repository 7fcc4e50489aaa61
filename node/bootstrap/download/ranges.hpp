#pragma once

#include <memory>

#include "node/bootstrap/download/client.hpp"

namespace korvane::bootstrap {

inline constexpr std::size_t MOST_SIDE_BY_SIDE = 8;  // sources

// Fetches parts of the snapshot or receipts from several sources at the same time, each on a thread
// of its own. Who has failed leaves the list; the first one that remains is `sources[0]`. False:
// nothing has come, and the caller asks one source alone.
Acquired<bool> acquire_parallel_ranges(std::vector<std::unique_ptr<Acquisition>>& sources,
                                       Operation& operation, Client& client);

}  // namespace korvane::bootstrap
