#pragma once

#include "chain/ledger/snapshots/admission_plan.hpp"
#include "foundation/concurrency/limits/deadline.hpp"
#include "node/chain_store/store/store.hpp"

// A new node need not execute the whole chain: it starts at a signed checkpoint.
namespace korvane::chain_store::generations {

// Where the blocks of an import lie. Both are asked twice for the same bytes.
class Source {
 public:
  virtual ~Source() = default;
  virtual Result<Bytes> body(std::uint64_t height, std::uint64_t most) = 0;
  virtual Result<Bytes> receipt(std::uint64_t height, std::uint64_t most) = 0;
};

struct ImportInput {
  ByteView genesis;
  const ledger::AdmissionPlan& plan;  // anchored at the checkpoint
  ByteView certificate, witness;
  ByteView snapshot;  // of the state at the checkpoint; not needed for `preflight`
  Id pinned_genesis_id;
};

struct ImportLimits {
  ledger::StateLimits state;
  std::uint64_t headers = 0;
  std::uint64_t verification_bytes = 0;  // of everything that is read
};

// What can be said of an import before its state and its blocks are there.
struct Preflight {
  ledger::Genesis genesis;
  ledger::Certificate certificate;
  ledger::AuthorizationWitness witness;
};
Result<Preflight> preflight(const ImportInput& input, const ImportLimits& limits);

// A chain whose receipts, state and newest blocks prove each other, ready to be stored.
class VerifiedImport {
 public:
  static Result<VerifiedImport> verify(const ImportInput& input, Source& source,
                                       const ImportLimits& limits, WorkerPool& pool,
                                       const proofs::BlockVerifier& verifier,
                                       const Deadline& deadline);

  // Makes it the chain of a folder that holds a genesis file and an identity, and no chain. Without
  // a failure and without a store, open the folder anew.
  Result<std::optional<Store>> install(const Path& directory, Source& source,
                                       const Deadline& deadline) &&;
};

}  // namespace korvane::chain_store::generations
