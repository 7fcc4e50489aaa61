#include "chain/ledger/execution/transaction_proof.hpp"

#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::ledger {
namespace {

const crypto::HashContext RECEIPT("pelmira exact native transaction verification receipt v1");

}  // namespace

std::optional<proofs::TransactionProof> transaction_proof(const BorrowedTransaction& transaction,
                                                          const Id& network_id,
                                                          const proofs::Digest& root) {
  const PublicRecord& record = transaction.record;
  const auto shown = proofs::PublicTransaction::decode(record.public_);
  const auto fee = proofs::Digest::from_bytes(record.fee_commitment.bytes);
  if (!shown || !fee) return std::nullopt;
  return proofs::TransactionProof{
      .transaction = *shown,
      .context = {.network = network_id, .snapshot = {{record.anchor_height, record.anchor_tip}}},
      .fee = *fee,
      .root = root,
      .proof = transaction.proof};
}

Id proof_key(const proofs::TransactionProof& proof) {
  const proofs::ProofContext& context = proof.context;
  ByteWriter writer(2300);
  writer.bytes(context.network).u16(context.version);
  if (context.snapshot) {
    writer.u8(1).u64(context.snapshot->height).bytes(context.snapshot->block);
  } else {
    writer.u8(0);
  }
  writer.bytes(proof.transaction.encode())
      .bytes(proof.fee.to_bytes())
      .bytes(proof.root.to_bytes())
      .u64(proof.proof.size());
  return RECEIPT.hash({writer.view(), proof.proof});
}

}  // namespace korvane::ledger
