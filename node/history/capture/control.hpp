#pragma once

#include <memory>
#include <optional>

#include "node/chain_driver/acceptance/driver.hpp"
#include "node/history/capture/capture.hpp"
#include "node/history/capture/materials.hpp"

namespace korvane::history {

// The service of a running node that hands out its past, a capture at a time. One thread uses it.
class Control {
 public:
  static const Limits GREATEST_LIMITS;

  struct Settings {
    Identity identity;
    Bytes genesis;  // the encoded record
    Limits limits = GREATEST_LIMITS;
    Budget budget;
    Cancellation stop;  // ends a capture, also one that is still being prepared
  };

  // The driver must outlive this.
  static HistoryResult<Control> create(Guarded<chain_driver::Driver>& driver, Settings settings);

  // A header of our chain, or of a branch that is kept.
  HistoryResult<HeaderObservation> original_header(std::uint64_t height, const Id& block_id) const;

  // Looks through headers and blocks, which takes as long as the request's `wall` at most. The
  // materials are those of its anchor, if that is no genesis.
  HistoryResult<Capture> begin(const Request& request, std::optional<Materials> materials);

 private:
  Control(Guarded<chain_driver::Driver>& driver, Settings settings, const Context& context,
          const ledger::HeaderRules& rules);

  HistoryResult<> check_limits(const Request& request) const;
  HistoryResult<> check_anchor(const Request& request,
                               const std::optional<Materials>& materials) const;
  HistoryResult<chain_driver::Driver::History> capture_history() const;

  Guarded<chain_driver::Driver>* driver_;
  Settings settings_;
  Context context_;
  ledger::HeaderRules rules_;
  std::shared_ptr<const Bytes> genesis_;
  Budget turns_{1};  // one capture at a time
};

}  // namespace korvane::history
