#include "chain/ledger/blocks/transaction.hpp"

#include <cstring>

#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::ledger {
namespace {

const crypto::HashContext STATEMENT_ID("pelmira native transaction identity v1");

constexpr std::string_view ENVELOPE_MAGIC = "PMTX";
constexpr std::uint16_t ENVELOPE_VERSION = 2;

enum EnvelopeOffset : std::size_t {
  SUITE = 6,
  NETWORK = 33,
  ANCHOR_HEIGHT = 65,
  ANCHOR_TIP = 73,
  PUBLIC = 105,
  FEE_COMMITMENT = 2132,
  PROOF_LENGTH = 2180,
};
static_assert(SUITE + proofs::SUITE_ID.size() == NETWORK);
static_assert(PUBLIC + proofs::PUBLIC_TRANSACTION_BYTES == FEE_COMMITMENT);
static_assert(PROOF_LENGTH + 4 == BorrowedTransaction::HEAD_BYTES);

bool proof_length_allowed(std::size_t bytes) { return bytes != 0 && bytes <= LONGEST_PROOF; }

}  // namespace

Result<> PublicRecord::validate() const {
  if (!proofs::PublicTransaction::decode(public_)) {
    return fail("noncanonical transaction public fields");
  }
  if (!proofs::Digest::from_bytes(fee_commitment.bytes)) {
    return fail("noncanonical transaction fee commitment");
  }
  return {};
}

Id PublicRecord::statement_id(const Id& network_id) const {
  std::uint8_t suite_length[2], version[2], height[8];
  store_le(suite_length, static_cast<std::uint16_t>(proofs::SUITE_ID.size()));
  store_le(version, ENVELOPE_VERSION);
  store_le(height, anchor_height);
  return STATEMENT_ID.hash({suite_length, bytes_of(proofs::SUITE_ID), version, network_id, height,
                            anchor_tip, public_, fee_commitment});
}

EnvelopeHead encode_envelope_head(const PublicRecord& record, std::size_t proof_bytes,
                                  const Id& network_id) {
  EnvelopeHead head;
  std::uint8_t* const to = head.data();
  const auto put = [to](std::size_t offset, ByteView bytes) {
    std::memcpy(to + offset, bytes.data(), bytes.size());
  };
  put(0, bytes_of(ENVELOPE_MAGIC));
  store_le(to + ENVELOPE_MAGIC.size(), ENVELOPE_VERSION);
  put(SUITE, bytes_of(proofs::SUITE_ID));
  put(NETWORK, network_id);
  store_le(to + ANCHOR_HEIGHT, record.anchor_height);
  put(ANCHOR_TIP, record.anchor_tip);
  put(PUBLIC, record.public_);
  put(FEE_COMMITMENT, record.fee_commitment);
  store_le(to + PROOF_LENGTH, static_cast<std::uint32_t>(proof_bytes));
  return head;
}

Result<PublicRecord> decode_envelope_head(
    std::span<const std::uint8_t, BorrowedTransaction::HEAD_BYTES> head, std::size_t proof_bytes,
    const Id& network_id) {
  if (!equal(head.first<ENVELOPE_MAGIC.size()>(), bytes_of(ENVELOPE_MAGIC))) {
    return fail("transaction envelope magic");
  }
  if (load_le<std::uint16_t>(head.data() + ENVELOPE_MAGIC.size()) != ENVELOPE_VERSION) {
    return fail("unsupported transaction envelope version");
  }
  if (!equal(head.subspan<SUITE, NETWORK - SUITE>(), bytes_of(proofs::SUITE_ID))) {
    return fail("unsupported transaction envelope suite");
  }
  if (fixed_bytes(head.subspan<NETWORK, 32>()) != network_id) {
    return fail("transaction envelope network mismatch");
  }
  PublicRecord record;
  record.anchor_height = load_le<std::uint64_t>(head.data() + ANCHOR_HEIGHT);
  record.anchor_tip = fixed_bytes(head.subspan<ANCHOR_TIP, 32>());
  record.public_ = fixed_bytes(head.subspan<PUBLIC, proofs::PUBLIC_TRANSACTION_BYTES>());
  record.fee_commitment = fixed_bytes(head.subspan<FEE_COMMITMENT, 48>());
  KORVANE_TRY(record.validate());
  const std::size_t stated = load_le<std::uint32_t>(head.data() + PROOF_LENGTH);
  if (!proof_length_allowed(stated)) return fail("transaction proof byte limit");
  if (stated != proof_bytes) return fail("transaction proof length mismatch");
  return record;
}

Result<BorrowedTransaction> borrowed_envelope(ByteView bytes, const Id& network_id) {
  constexpr std::size_t head = BorrowedTransaction::HEAD_BYTES;
  if (bytes.size() < head || bytes.size() - head > LONGEST_PROOF) {
    return fail("transaction envelope byte limit");
  }
  const ByteView proof = bytes.subspan(head);
  BorrowedTransaction transaction;
  transaction.record =
      KORVANE_TRY(decode_envelope_head(bytes.first<head>(), proof.size(), network_id));
  transaction.proof = proof;
  return transaction;
}

Result<Bytes> BorrowedTransaction::encode_envelope(const Id& network_id) const {
  KORVANE_TRY(record.validate());
  if (!proof_length_allowed(proof.size())) return fail("transaction proof byte limit");
  ByteWriter writer(HEAD_BYTES + proof.size());
  writer.bytes(encode_envelope_head(record, proof.size(), network_id)).bytes(proof);
  return std::move(writer).take();
}

Result<Transaction> Transaction::decode_envelope(ByteView bytes, const Id& network_id) {
  const BorrowedTransaction borrowed = KORVANE_TRY(borrowed_envelope(bytes, network_id));
  return Transaction{borrowed.record, Bytes(borrowed.proof.begin(), borrowed.proof.end())};
}

}  // namespace korvane::ledger
