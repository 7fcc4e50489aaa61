#pragma once

#include <string>
#include <string_view>

#include "desktop/approval_device/ledger/releaser.hpp"
#include "desktop/approval_device/ledger/slot_material.hpp"

// The directory of an enrolled safe: its journal and the sealed files with its secrets.
namespace korvane::approval_device {

struct OpenSlot {
  Releaser releaser;
  SlotMaterial material;
};

// Makes a slot where there is none. It appears whole or not at all, and lasting.
AuthorityResult<Releaser> provision(const std::string& slot_directory,
                                    const PlatformMarker& markers, const SlotMaterial& material,
                                    std::uint64_t allowance, std::string_view password);

// Opens the slot of a device that starts again. `invalid`: wrong password, damaged or older files,
// or a slot that was revoked; of the latter the secrets are gone afterwards, whatever had stopped
// their deletion before.
AuthorityResult<OpenSlot> resume(const std::string& slot_directory, const PlatformMarker& markers,
                                 std::string_view password);

// For whoever starts a device, before anything else: a slot whose secrets were deleted opens
// nothing any more. It gets another name, so that the device can take another safe.
AuthorityResult<> set_aside_revoked(const std::string& slot_directory);

// Gives the safe another password after a recovery. `material` is the new one on success; after an
// error the old one holds, unless the slot says otherwise when it is opened again.
AuthorityResult<> commit_authenticated_replacement(Releaser& releaser, SlotMaterial& material,
                                                   std::string_view password,
                                                   const Replacement& replacement);

// Deletes what a revoked slot still holds and notes it in the ledger; nothing while it is active.
// What tells its owner of a recovery stays until he has seen it.
std::expected<void, ApplyError> finish_revocation(Releaser& releaser);

}  // namespace korvane::approval_device
