#include "chain/proofs/proving/verification_failure.hpp"

#include <string_view>

namespace korvane::proofs {
namespace {

std::string_view rejection(Relation relation) {
  switch (relation) {
    case Relation::transaction:
      return "native transaction proof verification failed";
    case Relation::settlement:
      return "native settlement proof verification failed";
    case Relation::issuance:
      return "native issuance proof verification failed";
    case Relation::complete_fee:
      break;
  }
  return "";
}

}  // namespace

std::string text(const VerificationFailure& failure) {
  if (const auto* preparation = std::get_if<NotChecked>(&failure)) return preparation->message;
  return std::string(rejection(std::get<Rejected>(failure).relation));
}

Failure Failure::from(Error error) {
  const bool judged = error.cause.empty();
  return {.message = std::move(error.text),
          .cause = std::move(error.cause),
          .withheld = !judged,
          .category = judged ? Class::engine : Class::not_judged};
}

Failure Failure::from_native_verifier(Relation rejected) {
  return {.message = std::string(rejection(rejected)),
          .proof_kind = static_cast<std::uint8_t>(static_cast<unsigned>(rejected) - 1),
          .detail = Detail::proof_rejected,
          .category = Class::proof_rejected};
}

Failure Failure::from(const VerificationFailure& failure) {
  if (const auto* rejected = std::get_if<Rejected>(&failure)) {
    return from_native_verifier(rejected->relation);
  }
  const NotChecked& preparation = std::get<NotChecked>(failure);
  return {.message = preparation.message,
          .detail =
              preparation.kind == NotCheckedReason::structure ? Detail::malformed : Detail::context,
          .category = Class::not_checked};
}

}  // namespace korvane::proofs
