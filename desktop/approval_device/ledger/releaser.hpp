#pragma once

#include <optional>
#include <string>
#include <variant>

#include "desktop/approval_device/ledger/journal.hpp"

namespace korvane::approval_device {

// The ledger refuses the event, or the change cannot be stored.
using ApplyError = std::variant<TransitionError, AuthorityError>;

// The ledger of one slot for those who change it. What they are told counts already: every change
// is in the journal first. After a failure the next call opens the journal anew, to see how far the
// failed change came.
//
// For one thread at a time. The marker store outlives it.
class Releaser {
 public:
  static AuthorityResult<Releaser> open(std::string slot_directory, const PlatformMarker& markers,
                                        const SlotIdentity& slot);

  std::expected<Outcome, ApplyError> apply(const Event& event);

  // The ledger as it counts now. The pointer is good until the next call of either function; null
  // while the disk or the keychain fails.
  const Ledger* ledger();

  const SlotIdentity& slot() const { return slot_; }
  const std::string& slot_directory() const { return slot_directory_; }
  // Both only while `ledger()` gives one.
  const Id& journal_head() const { return journal_->head(); }
  const std::optional<Id>& material() const { return journal_->material(); }

 private:
  Releaser(std::string slot_directory, const PlatformMarker& markers, const SlotIdentity& slot)
      : slot_directory_(std::move(slot_directory)), markers_(&markers), slot_(slot) {}
  AuthorityResult<> recover();

  std::string slot_directory_;
  const PlatformMarker* markers_;
  SlotIdentity slot_;
  std::optional<Journal> journal_;
};

}  // namespace korvane::approval_device
