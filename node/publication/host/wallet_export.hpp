#pragma once

#include "node/publication/wallet_history/wallet_publisher.hpp"

namespace korvane::publication {

// The history for wallets, while the node runs: opened again when it could not be opened, and what
// the node's status says of it.
class WalletExport {
 public:
  // The disk that all of it may take.
  static constexpr std::uint64_t MOST_DISK_BYTES = std::uint64_t{1} << 40;

  void enable(PublicExport& files, const chain_store::Store& store, const Clock& clock,
              const Budget& budget);
  // Often, while the node is in step with others and its checkpoints fit its chain.
  void tick(PublicExport& files, const chain_store::Store& store, const Clock& clock,
            const Budget& budget);
  void await_authentication();
  // The chain may have changed its branch.
  void invalidate();

  struct Status {
    bool enabled = false;
    bool behind = false;
    std::string_view stage = "disabled";
    std::optional<std::string_view> detail;
  };
  const Status& status() const { return status_; }

 private:
  void open(PublicExport& files, const chain_store::Store& store, const Clock& clock,
            const Budget& budget);
  void failed(std::string_view stage, std::string_view text);

  std::optional<wallet_history::WalletPublisher> publisher_;
  Instant next_opening_;
  Status status_;
};

}  // namespace korvane::publication
