#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "desktop/approval_device/protocol/owner_identity.hpp"
#include "desktop/platform/dialogs.hpp"
#include "foundation/values/errors/command_error.hpp"
#include "foundation/values/json/value.hpp"

// Alerts that tell an owner of a recovery of one of his safes. Somebody else puts them into
// "owner-recovery-inbox/IDENTIFIER" of the application's data, a file "alert-ID" for each; here
// they are listed and marked as read. Files of an older form are sealed when they are listed.
namespace korvane::application {

struct RecoveryAlert {
  std::string id;                 // 64 hexadecimal digits
  std::uint64_t received_at = 0;  // seconds since 1970
  bool unread = false;

  JsonValue to_json() const;
  bool operator==(const RecoveryAlert&) const = default;
};

// The newest first.
CommandResult<std::vector<RecoveryAlert>> list_alerts(const platform::Path& data,
                                                      const approval_device::OwnerIdentity& owner);
CommandResult<> acknowledge_alert(const platform::Path& data,
                                  const approval_device::OwnerIdentity& owner, std::string_view id);

}  // namespace korvane::application
