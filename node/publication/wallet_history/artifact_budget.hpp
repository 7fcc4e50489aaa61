#pragma once

#include "chain/ledger/receipts/history_context.hpp"
#include "node/publication/export_directory/public_export.hpp"

namespace korvane::publication::wallet_history {

// How much of the disk the export directory may take, without the states of checkpoints: others see
// to it that these stay few. What is counted is never less than what lies there, also after a kill:
// it stands in "wallet-export-budget.json" before a file is written.
class ArtifactBudget {
 public:
  // Counts the files. `unit` is what the disk hands out at least.
  static Result<ArtifactBudget> open(const PublicExport& files,
                                     const ledger::HistoryContext& context, std::uint64_t limit,
                                     std::uint64_t unit);

  // Before a new file of this length.
  Result<> charge(PublicExport& files, std::uint64_t length);
  // After a file of this length is gone.
  void release(std::uint64_t length);
  // Writes down what is really counted. To be called when a run of charges has ended: they write
  // more than that, so as not to write each time.
  Result<> settle(PublicExport& files);

  std::uint64_t reserved() const { return reserved_; }

 private:
  ArtifactBudget(std::string binding, std::uint64_t limit, std::uint64_t unit)
      : binding_(std::move(binding)), limit_(limit), unit_(unit) {}
  std::uint64_t cost(std::uint64_t length) const;
  Result<std::uint64_t> count(const PublicExport& files) const;
  Result<std::uint64_t> read_journal(const PublicExport& files) const;
  Result<> persist_reservation(PublicExport& files, std::uint64_t bytes);

  std::string binding_;  // in hex
  std::uint64_t limit_, unit_;
  std::uint64_t reserved_ = 0;
  std::uint64_t written_ = 0;  // what the journal says; 0 if nobody knows
};

}  // namespace korvane::publication::wallet_history
