#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <optional>
#include <string_view>

#include "chain/proofs/notes/encryption.hpp"
#include "chain/proofs/notes/public_inputs.hpp"
#include "chain/proofs/notes/slot_witness.hpp"
#include "foundation/values/bytes/bytes.hpp"

namespace korvane::proofs {

inline constexpr std::size_t PUBLIC_TRANSACTION_BYTES = 2027;
inline constexpr std::string_view SUITE_ID = "pelmira-native-d8-w24-12-v2";

// What a proof is bound to. The verifier chooses it; a proof says nothing about it.
struct ProofContext {
  struct Snapshot {
    std::uint64_t height = 0;
    Id block;
  };

  Id network;
  std::uint16_t version = FORMAT_VERSION;
  std::optional<Snapshot> snapshot;  // the state of the chain against which unlock heights count
};

enum class CodecError {
  length,
  noncanonical_digest,
  duplicate_nullifier,
  unsupported_version,  // for callers that choose by version
  witness_mismatch,
};
std::string_view text(CodecError error);

// What everybody sees of a transaction, beside its fee commitment and its proof.
struct PublicTransaction {
  std::array<Digest, 2> nf;
  std::array<Digest, 3> cm;
  PaymentCiphertext payment;               // of output 0
  std::array<ChangeCiphertext, 2> change;  // of outputs 1 and 2

  bool operator==(const PublicTransaction&) const = default;

  // The five digests; the KEM ciphertext; then of all three ciphertexts the bodies, the tags, the
  // nonces of the change and the view tags.
  FixedBytes<PUBLIC_TRANSACTION_BYTES> encode() const;

  // Takes only what `encode` gives: a second encoding of a nullifier would be a second spend. Says
  // nothing about whether anybody can decrypt the notes.
  static std::expected<PublicTransaction, CodecError> decode(ByteView bytes);

  // Of all bytes above and the context. It enters the statement, so a proof holds for these
  // ciphertexts alone.
  Id ciphertext_digest(const ProofContext& context) const;

  // Gives a witness the ciphertext digest, if it is the witness of this transaction.
  std::expected<void, CodecError> bind_witness(AccWitness& witness,
                                               const ProofContext& context) const;

  // `root` is that of the recent roots which this node has accepted.
  TransactionStatement statement(const ProofContext& context, const Digest& fee_commit,
                                 const Digest& root) const;
};

}  // namespace korvane::proofs
