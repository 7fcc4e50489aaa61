#pragma once

#include <span>
#include <vector>

#include "chain/ledger/headers/run_verification.hpp"
#include "chain/ledger/snapshots/admission_plan.hpp"
#include "node/bootstrap/download/download.hpp"
#include "node/bootstrap/quarantine/quarantine.hpp"
#include "node/sync/rounds/bootstrap_pull.hpp"

namespace korvane::bootstrap {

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

// An offer while its headers are fetched. If nothing is known they come from the genesis upwards,
// so that a later offer can use them too; otherwise from the head down to what is known.
class Candidate {
 public:
  // `prepared`: the offers that are ready already; the caller keeps them in place. `older`:
  // directories of other offers.
  static Result<Candidate> create(const Download& run, Quarantine quarantine,
                                  std::span<const std::unique_ptr<Prepared>> prepared,
                                  std::span<const Path> older, const Deadline& deadline);

  // Whether all headers are there.
  bool complete() const;
  // How far they have come, for the operator: the next height, up to the head.
  std::uint64_t next_height() const;
  const Manifest& offer() const { return quarantine_.manifest(); }
  std::optional<std::uint64_t> durable_height() const;  // the highest, when they come upwards
  std::optional<std::uint64_t> durable_suffix() const;  // how many, when they come from the head

  // As many as one round carries, or `most`.
  sync::RoundResult<> pull(sync::BootstrapPull& pull, std::uint64_t most);
  // Notices that what is known has been reached.
  Result<> find_known(const Deadline& deadline);

  // Verifies them: what costs little first, then the newest, then all others. What is verified is
  // remembered for the next start, also if the time is over before the end.
  Result<std::unique_ptr<Prepared>> prepare(const Deadline& deadline) &&;

 private:
  struct Known {
    ledger::VerifiedHeaders run;
    Budget::Reservation memory;
  };

  Candidate(const Download& run, Quarantine quarantine,
            std::span<const std::unique_ptr<Prepared>> prepared)
      : run_(run),
        quarantine_(std::move(quarantine)),
        prepared_(prepared),
        cursor_{offer().head_height, offer().head_id},
        cache_(run.headers) {}

  Result<> begin(std::span<const Path> older, const Deadline& deadline);
  sync::RoundResult<> pull_upwards(sync::BootstrapPull& pull, std::uint64_t most);
  sync::RoundResult<> pull_downwards(sync::BootstrapPull& pull, std::uint64_t most);
  bool may_be_known(const BlockPosition& block) const;
  const RetainedPrefix* prefix_to(const BlockPosition& block) const;
  // Headers behind `base`, from height 1 if there is none.
  Result<std::vector<ledger::Header>> gather(const Deadline& deadline) const;
  // As much of the run as an earlier start has verified.
  ledger::VerifiedHeaders verified_before(std::span<const ledger::Header> headers,
                                          const Deadline& deadline) const;
  Result<> verify(ledger::RunVerification& run, const Deadline& deadline) const;
  void remember(const ledger::RunVerification& run, std::uint64_t known,
                const Deadline& deadline) const;

  const Download& run_;
  Quarantine quarantine_;
  std::span<const std::unique_ptr<Prepared>> prepared_;
  bool downwards_ = false;
  BlockPosition cursor_;           // downwards: the block whose header comes next
  std::uint64_t next_height_ = 1;  // upwards
  std::vector<RetainedPrefix> prefixes_;
  std::optional<Known> known_;  // ends at the cursor
  mutable HeaderCache* cache_;  // null once it has failed
};

}  // namespace korvane::bootstrap
