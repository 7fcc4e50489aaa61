#pragma once

#include "chain/proofs/notes/issuance_declaration.hpp"
#include "chain/proofs/profile/keys/verifying_keys.hpp"
#include "chain/proofs/proving/unsalted_relation.hpp"

namespace korvane::proofs {

// Verifies issuance proofs without salts. The checks of its key have error texts of their own.
class IssuanceVerifier {
 public:
  static Result<IssuanceVerifier> create(WorkerPool& pool, const BuiltInKeys& keys = BUILT_IN_KEYS);

  // The caller has checked the record that holds declaration and proof.
  VerificationResult verify(const IssuanceDeclaration& declaration, ByteView proof) const {
    return relation_.verify(proof, declaration.public_inputs());
  }

 private:
  explicit IssuanceVerifier(UnsaltedRelation relation) : relation_(std::move(relation)) {}

  UnsaltedRelation relation_;
};

}  // namespace korvane::proofs
