#pragma once

#include <functional>
#include <string_view>

#include "desktop/wallet/short_addresses/directory_services.hpp"

// No single source is believed: what stands behind a short address counts if two services hold the
// identical record, and if nobody has shown anything else.
namespace korvane::wallet {

inline constexpr std::size_t LEAST_SERVICES = 2;

// A short address whose recipient is sure.
struct VerifiedShortRecipient {
  std::string full_address;
  Id fingerprint;
  Id record_id;

  bool operator==(const VerifiedShortRecipient&) const = default;
};

// How many services hold the record.
DirectoryOutcome<std::size_t> corroborated(const ShortRecord& record, const Snapshots& snapshots);

// What the directory services alone say.
DirectoryOutcome<ShortRecord> remote_record(const addresses::Chain& chain, const Id& fingerprint,
                                            const Snapshots& snapshots);

// What the own node says. It never counts as a service.
DirectoryOutcome<ShortRecord> local_record(const addresses::Verifier& verifier,
                                           std::string_view short_address, ByteView reply);

// From the node's record, which the services must confirm, and which must still be the same after
// that.
DirectoryOutcome<VerifiedShortRecipient> resolve(
    const addresses::Verifier& verifier, std::string_view short_address,
    const std::function<DirectoryOutcome<Bytes>()>& ask_node,
    const std::function<DirectoryOutcome<std::size_t>(const ShortRecord&)>& count_services);

}  // namespace korvane::wallet
