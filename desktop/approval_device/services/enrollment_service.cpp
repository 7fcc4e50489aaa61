#include "desktop/approval_device/services/enrollment_service.hpp"

#include "desktop/approval_device/protocol/administration.hpp"
#include "foundation/system/machine/entropy.hpp"
#include "foundation/values/bytes/writer.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::approval_device {

SafeResult<EnrollmentReceipt> submit_enrollment(Session& session, const OwnerIdentity& owner,
                                                const EnrollmentRequest& request) {
  if (session.pins().identifier() != request.releaser) return refuse(SafeError::authentication);
  const SecretBytes enrollment = KORVANE_TRY(sign_enrollment(owner, request, session.binding()));
  const ByteView signed_part = split_signature(enrollment)->message;
  KORVANE_TRY(session.send(Enrollment::KIND, enrollment));

  const SecretBytes answer = KORVANE_TRY(session.receive(EnrollmentAck::KIND));
  const auto parts = split_signature(answer);
  if (!parts) return refuse(SafeError::invalid_format);
  KORVANE_TRY(verify_receipt(session.pins().signing_key,
                             enrollment_receipt_transcript(session.binding(), parts->message),
                             parts->signature));
  EnrollmentReceipt receipt{.digest = enrollment_hash("enrollment-ack", answer)};
  ByteView message = parts->message;
  if (request.offer) {
    if (message.size() < 32) return refuse(SafeError::invalid_format);
    receipt.wrap_input = SecretArray<32>(message.last<32>());
    message = message.first(message.size() - 32);
  }
  const auto decoded = Message::decode(message);
  const auto* ack = decoded ? std::get_if<EnrollmentAck>(&decoded->body) : nullptr;
  if (ack == nullptr || decoded->domain != request.domain() ||
      ack->enrollment != enrollment_hash("enrollment", signed_part) ||
      ack->releaser != request.releaser || ack->ledger != request.material.record.slot.ledger ||
      ack->acknowledgement == Id() || ack->status != Status::accepted) {
    return refuse(SafeError::authentication);
  }
  return receipt;
}

SafeResult<> acknowledge_enrollment(Session& session, const ReleaserIdentity& identity,
                                    const AcceptedEnrollment& accepted) {
  EnrollmentAck ack{.enrollment = accepted.digest,
                    .releaser = identity.pins().identifier(),
                    .ledger = accepted.ledger,
                    .status = Status::accepted};
  if (!system::fill_random(ack.acknowledgement.bytes)) return refuse(SafeError::random);
  const Bytes message =
      KORVANE_TRY(or_error(Message{ack, accepted.domain}.encode(), SafeError::invalid_format));
  SecretWriter out;
  out.bytes(message);
  if (accepted.wrap_input) out.bytes(accepted.wrap_input->view());
  const auto signature = KORVANE_TRY(
      identity.sign_receipt(enrollment_receipt_transcript(session.binding(), out.view())));
  out.bytes(signature);
  return session.send(EnrollmentAck::KIND, out.view());
}

}  // namespace korvane::approval_device
