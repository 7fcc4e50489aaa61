#include "node/mining/search/nonce_search.hpp"

#include <algorithm>
#include <atomic>
#include <numeric>

#include "chain/ledger/proof_of_work/dataset_cache.hpp"
#include "chain/ledger/proof_of_work/header_work.hpp"
#include "chain/ledger/proof_of_work/light_cache.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::mining {

using block_building::Work;
using ledger::randomx::Vm;

// The means to hash: a RandomX dataset or cache, or neither on networks without RandomX.
struct NonceSearch::Hasher {
  std::uint64_t iterations = 0;
  ledger::fast::SharedDataset dataset;
  std::shared_ptr<const ledger::randomx::Cache> cache;

  // Returns a virtual machine for one thread. Empty without RandomX.
  Result<std::optional<Vm>> vm() const {
    if (!dataset && !cache) return std::nullopt;
    auto vm = KORVANE_TRY(dataset ? dataset->vm() : cache->vm());
    return std::optional(std::move(vm));
  }
};

// The state that the threads share during one batch.
struct NonceSearch::Scan {
  const Hasher& hasher;
  const std::function<SearchOrder()>& order;
  const Id seed;
  const ledger::WorkTarget target;
  const std::uint64_t nonce;  // the first nonce of the batch

  std::atomic<bool> found = false, stopped = false;
  std::uint64_t solution = 0;  // written by the thread that has set `found`
  std::mutex mutex;            // guards the members below
  Batch batch;
  std::optional<Error> error;
};

Result<std::optional<NonceSearch::Hasher>> NonceSearch::hasher(const Work& work) const {
  Hasher hasher{.iterations = work.iterations, .dataset = {}, .cache = {}};
  if (!work.keys) return hasher;
  if (mode_ == ledger::MiningMode::light) {
    hasher.cache = KORVANE_TRY(ledger::light_cache(work.keys->current));
    return hasher;
  }
  hasher.dataset = KORVANE_TRY(ledger::fast::get(*work.keys, threads_.count()));
  if (!hasher.dataset) return std::nullopt;
  return hasher;
}

void NonceSearch::scan_lane(Scan& scan, std::size_t lane) {
  if (scan.order() == SearchOrder::stop) {
    scan.stopped = true;
    return;
  }
  auto vm = scan.hasher.vm();
  if (!vm) {
    const std::lock_guard lock(scan.mutex);
    scan.error = std::move(vm).error();
    return;
  }
  const auto hash = [&](std::uint64_t nonce) {
    return *vm ? (*vm)->hash_header(scan.seed, nonce)
               : ledger::pow_hash(scan.seed, nonce, scan.hasher.iterations);
  };
  std::uint64_t hashes = 0;
  Instant first;
  for (std::uint16_t& done = done_[lane]; done < LANE && !scan.found; ++hashes) {
    const auto nonce = checked_add(scan.nonce, lane * LANE + done);
    if (!nonce) break;
    const SearchOrder order = scan.order();
    if (order == SearchOrder::stop) scan.stopped = true;
    if (order != SearchOrder::go_on) break;
    if (hashes == 0) first = std::chrono::steady_clock::now();
    ++done;
    if (hash(*nonce) < scan.target && !scan.found.exchange(true)) scan.solution = *nonce;
  }
  if (hashes == 0) return;
  const Instant last = std::chrono::steady_clock::now();
  const std::lock_guard lock(scan.mutex);
  Batch& batch = scan.batch;
  batch.hashes += hashes;
  batch.first = batch.first ? std::min(*batch.first, first) : first;
  batch.last = batch.last ? std::max(*batch.last, last) : last;
}

Result<Batch> NonceSearch::search_parallel(Work& work, const std::function<SearchOrder()>& order) {
  const SearchOrder before = order();
  if (before != SearchOrder::go_on) {
    return Batch{.end = before == SearchOrder::pause ? Batch::End::paused : Batch::End::stopped,
                 .first = {},
                 .last = {}};
  }
  const Id seed = KORVANE_TRY(or_text(work.header.seed(), "invalid production header"));
  const auto ready = KORVANE_TRY(hasher(work));
  if (!ready) return Batch{.end = Batch::End::dataset_pending, .first = {}, .last = {}};

  std::uint64_t& nonce = work.header.nonce;
  const std::uint64_t wanted = done_.size() * LANE;
  const std::uint64_t left = nonce == 0 ? wanted : ~nonce + 1;  // the nonces left before 2^64
  Scan scan{.hasher = *ready,
            .order = order,
            .seed = seed,
            .target = work.header.target,
            .nonce = nonce,
            .mutex = {},
            .batch = {},
            .error = {}};
  threads_.run([&](std::size_t lane) { scan_lane(scan, lane); });

  if (scan.error) return std::unexpected(*std::move(scan.error));
  Batch batch = scan.batch;
  const std::uint64_t done = std::accumulate(done_.begin(), done_.end(), std::uint64_t{0});
  if (scan.found) {
    nonce = scan.solution;
    batch.end = Batch::End::found;
  } else if (scan.stopped || order() == SearchOrder::stop) {
    batch.end = Batch::End::stopped;
  } else if (done < std::min(wanted, left)) {
    batch.end = Batch::End::paused;
  } else if (const auto next = checked_add(nonce, wanted)) {
    nonce = *next;
    restart();
    batch.end = Batch::End::exhausted;
  } else {
    batch.end = Batch::End::no_nonce_left;
  }
  return batch;
}

}  // namespace korvane::mining
