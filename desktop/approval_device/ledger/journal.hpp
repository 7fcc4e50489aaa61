#pragma once

#include <optional>
#include <string>

#include "desktop/approval_device/ledger/ledger.hpp"
#include "desktop/approval_device/ledger/marker.hpp"
#include "foundation/system/files/lock_file.hpp"
#include "foundation/system/files/private_file.hpp"

namespace korvane::approval_device {

// A slot's ledger on the disk: what it began with, and every event since, each chained to those
// before it by a hash. A marker in the keychain names the last record in force. So an older copy of
// the file is refused, and what stands behind that record, half a record of a killed process for
// example, was never in force and is cut off.
//
// After a recovery each change writes the whole journal anew, in turns into two other files.
//
// For one thread at a time. The marker store outlives it.
class Journal {
 public:
  static constexpr std::uint64_t SIZE_MOST = 256 << 20;

  // The slot's directory must exist and have no journal. `material` is the digest of the file with
  // the slot's secrets.
  static AuthorityResult<Journal> provision(const std::string& slot_directory,
                                            const PlatformMarker& markers, const SlotIdentity& slot,
                                            std::uint64_t allowance, const Record& record,
                                            const Id& material);
  // Fails with `busy` while somebody else has it open.
  static AuthorityResult<Journal> open(const std::string& slot_directory,
                                       const PlatformMarker& markers, const SlotIdentity& slot);

  const Ledger& ledger() const { return ledger_; }
  const Id& head() const { return marker_.head; }
  const std::optional<Id>& material() const { return material_; }

  // Makes a change count that `ledger()` has allowed for this event. After any error this journal
  // refuses everything: open it anew to learn whether the change counts.
  AuthorityResult<> commit(const Event& event, Transition transition);
  bool in_doubt() const { return in_doubt_; }

 private:
  Journal(system::PrivateDirectory directory, system::PrivateFile primary, system::FileLock lock,
          const PlatformMarker& markers, const SlotIdentity& slot);
  static AuthorityResult<Journal> locked(const std::string& slot_directory,
                                         const PlatformMarker& markers, const SlotIdentity& slot,
                                         bool create);

  AuthorityResult<> find_current(const Marker& marker);
  AuthorityResult<> replay(const system::PrivateFile& file, const Marker& marker);
  AuthorityResult<> check_current() const;
  AuthorityResult<> append(ByteView frame) const;
  AuthorityResult<system::PrivateFile> write_alternative(std::string_view name,
                                                         ByteView frame) const;
  AuthorityResult<> flush_file_system() const;
  const system::PrivateFile& active() const { return alternative_ ? *alternative_ : primary_; }

  system::PrivateDirectory directory_;
  system::PrivateFile primary_;
  system::FileLock lock_;  // of the primary file, whichever is active
  const PlatformMarker* markers_;
  SlotIdentity slot_;

  Ledger ledger_;
  Marker marker_;
  std::uint64_t length_ = 0;  // of the active file
  std::optional<Id> material_;
  std::optional<system::PrivateFile> alternative_;  // the active file, after a recovery
  std::size_t alternative_number_ = 1;              // the other one is written next
  bool in_doubt_ = false;
};

}  // namespace korvane::approval_device
