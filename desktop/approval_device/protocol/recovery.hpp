#pragma once

#include "desktop/approval_device/protocol/credentials.hpp"
#include "desktop/approval_device/protocol/enrollment.hpp"

// A safe can be opened by a second credential, and then gets a new password. The device takes part
// in three ways: it gives out its value, checks what replaces the old password, and tells the
// owner.
namespace korvane::approval_device {

// What the device keeps, and the value that it will give out for it.
struct NewService {
  ServiceEnrollment enrollment;
  SecretArray<32> wrap_input;
};
SafeResult<NewService> generate_service(const SlotIdentity& slot, const RecoveryOffer& offer);

// The value again, for a recovery of this slot that presents the right input. Else nothing.
std::optional<SecretArray<32>> evaluate_recovery(const ServiceEnrollment& service,
                                                 const SlotIdentity& slot, const Attempt& attempt,
                                                 const Id& input);

// What the recovery opening gave, to which a replacement is tied.
struct VerifiedRecovery {
  Id binding;  // of the channel
  Domain domain;
  Id result_digest;
};

// What takes the place of the old password, as the client sends it: the fields one after the other.
struct ReplacementRequest {
  static constexpr std::size_t SIZE = 232;

  Id next_record_id;
  Id next_salt;
  ReleaserVerifier verifier;
  WrappedKey wrapped;
  Id commitment;

  SecretBytes encode() const;
  static SafeResult<ReplacementRequest> decode(ByteView bytes);
};

class Proposal {
 public:
  static SafeResult<Proposal> create(const OpeningRecord& current, std::uint64_t version,
                                     const ReplacementRequest& request);

  std::uint64_t replaced_version() const { return replaced_version_; }
  const Id& pending_wrap_digest() const { return pending_wrap_digest_; }
  // Ties it to the present record and to the recovery.
  SafeResult<Id> commitment(const OpeningRecord& current, const VerifiedRecovery& recovery) const;

 private:
  Id next_record_id_;
  Id next_salt_;
  Id verifier_digest_;
  Id pending_wrap_digest_;
  std::uint64_t replaced_version_ = 0;
};

// What the holder of the folder signs to ask whether his password was replaced.
Id replacement_status_transcript(const OpeningRecord& record, const Id& binding);

// What the owner signs to hear of recoveries, by the kind of the record, and to confirm one.
Id recovery_alert_transcript(const SlotIdentity& slot, const Id& binding, std::uint8_t kind,
                             ByteView payload);

}  // namespace korvane::approval_device
