#pragma once

#include "chain/ledger/proof_of_work/mining_mode.hpp"
#include "foundation/concurrency/time/instant.hpp"
#include "node/block_building/templates/prepared_block.hpp"
#include "node/mining/search/search_threads.hpp"

namespace korvane::mining {

// Whether a search may go on. It is asked before each hash, by every thread.
enum class SearchOrder : std::uint8_t { go_on, pause, stop };

// What came of searching a template for a moment.
struct Batch {
  enum class End : std::uint8_t {
    found,            // the template has its nonce
    exhausted,        // not among these nonces
    dataset_pending,  // RandomX is not ready yet; nothing was hashed
    paused,
    stopped,
    no_nonce_left,
  };

  End end = End::stopped;
  std::uint64_t hashes = 0;
  std::optional<Instant> first, last;  // begin of the first hash, end of the last one
};

// Searches the nonce of a template, 256 hashes on each thread at a time, so that whoever mines can
// look around in between.
class NonceSearch {
 public:
  static constexpr std::uint64_t LANE = 256;

  // The mode counts on networks with RandomX only.
  NonceSearch(SearchThreads& threads, ledger::MiningMode mode)
      : threads_(threads), mode_(mode), done_(threads.count()) {}

  // For a new template.
  void restart() { std::ranges::fill(done_, std::uint16_t{0}); }

  // Goes on where the last call has stopped. Each thread has 256 nonces in a row; the next call
  // after these goes on behind them all.
  Result<Batch> search_parallel(block_building::Work& work,
                                const std::function<SearchOrder()>& order);

 private:
  struct Hasher;
  struct Scan;
  Result<std::optional<Hasher>> hasher(const block_building::Work& work) const;
  void scan_lane(Scan& scan, std::size_t lane);

  SearchThreads& threads_;
  const ledger::MiningMode mode_;
  std::vector<std::uint16_t> done_;  // nonces of each thread
};

}  // namespace korvane::mining
