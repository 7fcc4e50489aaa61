#pragma once

#include <span>

#include "chain/proofs/notes/note.hpp"
#include "foundation/concurrency/threads/worker_pool.hpp"

namespace korvane::ledger {

// By their bytes, on all threads of the pool.
void sort_digests(std::span<FixedBytes<proofs::Digest::BYTES>> digests, WorkerPool& pool);

}  // namespace korvane::ledger
