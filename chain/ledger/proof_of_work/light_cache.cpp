#include "chain/ledger/proof_of_work/light_cache.hpp"

#include "foundation/concurrency/threads/guarded.hpp"

namespace korvane::ledger {
namespace {

struct Held {
  Id key;
  std::shared_ptr<const randomx::Cache> cache;
};

}  // namespace

Result<std::shared_ptr<const randomx::Cache>> light_cache(const Id& key) {
  static Guarded<Held> held;
  const auto lock = KORVANE_TRY(held.lock("RandomX mining cache poisoned"));
  if (lock->cache && lock->key == key) return lock->cache;
  lock->cache.reset();  // two caches at once would take twice the memory
  auto cache = KORVANE_TRY(randomx::Cache::create(key, randomx::Mode::recommended));
  lock->cache = std::make_shared<const randomx::Cache>(std::move(cache));
  lock->key = key;
  return lock->cache;
}

}  // namespace korvane::ledger
