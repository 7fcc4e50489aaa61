#pragma once

#include <array>

#include "desktop/approval_device/protocol/credentials.hpp"

// Three of the words that an owner keeps protect his safe's key a second time. The record context
// is that of a recovery; every other one is refused.
namespace korvane::approval_device {

using RecoveryWords = std::array<std::string_view, 3>;

// Takes 256 MiB and some seconds, since three words are few. `limit` without that memory.
SafeResult<SecretArray<32>> recovery_candidate(const RecoveryWords& words,
                                               const RecordContext& record);

// `binding` is the value that the device gives out in a recovery.
SafeResult<WrappedKey> wrap_for_recovery(const RecordContext& record,
                                         const SecretArray<32>& candidate,
                                         const SecretArray<32>& binding,
                                         const SecretArray<32>& key);
SafeResult<SecretArray<32>> unwrap_after_recovery(const RecordContext& record,
                                                  const SecretArray<32>& candidate,
                                                  const SecretArray<32>& binding,
                                                  const WrappedKey& wrapped);

}  // namespace korvane::approval_device
