#pragma once

#include "desktop/approval_device/ledger/releaser.hpp"
#include "desktop/approval_device/protocol/recovery.hpp"
#include "desktop/approval_device/protocol/session.hpp"
#include "foundation/concurrency/time/clock.hpp"

namespace korvane::approval_device {

// Ends a connection. The other side learns nothing more.
inline std::unexpected<crypto::SafeError> close() {
  return std::unexpected(crypto::SafeError::authentication);
}

// What a recovery opening needs beside the slot's own material.
struct RecoveryParty {
  const ServiceEnrollment& service;
  const ReleaserIdentity& identity;  // signs the receipt
};

// The device's side of one opening, from the request on. Nobody is told why it refuses. An error
// means that nothing was released; the session is of no more use then.
//
// The order matters: an attempt is on the disk before its challenge leaves, and charged before its
// proof is looked at, so that no kill and no cut connection gives a free guess.
SafeResult<VerifiedRecovery> serve_opening(Session& session, Releaser& releaser,
                                           const ReleaseMaterial& material, ByteView request,
                                           const Clock& clock,
                                           const std::optional<RecoveryParty>& recovery = {});

}  // namespace korvane::approval_device
