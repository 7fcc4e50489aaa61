#pragma once

#include <span>
#include <vector>

#include "chain/ledger/headers/run_verification.hpp"
#include "chain/ledger/snapshots/admission_plan.hpp"
#include "node/bootstrap/download/download.hpp"
#include "node/bootstrap/quarantine/quarantine.hpp"
#include "node/sync/rounds/bootstrap_pull.hpp"

namespace korvane::bootstrap {

// The operator can do something about a full disk. The round only learns that it is over.
sync::RoundError storage_trouble(const Error& error);

// An offer whose headers are all there and verified.
struct Prepared {
  Quarantine quarantine;
  ledger::AdmissionPlan plan;  // anchored at its checkpoint
  Budget::Reservation memory;  // of the headers

  // The run that leads to this block.
  bool holds(const BlockPosition& block) const;
};

// What the import is told of an offer. The encodings must be kept as long as it is used.
struct ImportEncodings {
  Bytes genesis, certificate, witness;

  static Result<ImportEncodings> of(const Manifest& offer, const ledger::Genesis& genesis);
  chain_store::generations::ImportInput input(const ledger::AdmissionPlan& plan,
                                              ByteView snapshot) const;
  Id genesis_id;
};
chain_store::generations::ImportLimits import_limits(const Download& run);

// An offer while its headers are fetched: from the head down, until they reach what is known. So
// each of them is the one that the offer means, whoever has sent it.
class Candidate {
 public:
  // `prepared`: the offers that are ready already; the caller keeps them in place. `older`:
  // directories of other offers.
  static Result<Candidate> create(const Download& run, Quarantine quarantine,
                                  std::span<const std::unique_ptr<Prepared>> prepared,
                                  std::span<const Path> older, const Deadline& deadline);

  // Whether all headers are there.
  bool complete() const { return known_ || cursor_.height == 0; }
  std::uint64_t fetched() const { return offer().head_height - cursor_.height; }
  const Manifest& offer() const { return quarantine_.manifest(); }

  // As many as one round carries, or `most`.
  sync::RoundResult<> pull(sync::BootstrapPull& pull, std::uint64_t most);
  // Goes on with what is known already.
  Result<> find_known(const Deadline& deadline);

  // Verifies them: what costs little first, then the newest, then all others. What is verified is
  // remembered for the next start, also if the time is over before the end.
  Result<std::unique_ptr<Prepared>> prepare(const Deadline& deadline) &&;

 private:
  struct Known {
    ledger::VerifiedHeaders run;
    Budget::Reservation memory;
  };
  // What another offer has fetched, by rising height.
  struct Older {
    std::vector<ledger::Header> headers;
    Budget::Reservation memory;
  };

  Candidate(const Download& run, Quarantine quarantine,
            std::span<const std::unique_ptr<Prepared>> prepared)
      : run_(run), quarantine_(std::move(quarantine)), prepared_(prepared), cache_(run.headers) {}

  Result<> begin(std::span<const Path> older, const Deadline& deadline);
  Result<Older> read_older(const Path& directory, const Deadline& deadline) const;
  Result<> take_older();
  bool may_be_known(const BlockPosition& block) const;
  // As much of the run as an earlier start has verified.
  ledger::VerifiedHeaders verified_before(std::span<const ledger::Header> headers,
                                          const Deadline& deadline) const;
  Result<> verify(ledger::RunVerification& run, const Deadline& deadline) const;
  void remember(const ledger::RunVerification& run, std::uint64_t known,
                const Deadline& deadline) const;

  const Download& run_;
  Quarantine quarantine_;
  std::span<const std::unique_ptr<Prepared>> prepared_;
  BlockPosition cursor_;  // the block whose header comes next
  std::vector<Older> older_;
  std::optional<Known> known_;  // ends at the cursor
  mutable HeaderCache* cache_;  // null once it has failed
};

}  // namespace korvane::bootstrap
