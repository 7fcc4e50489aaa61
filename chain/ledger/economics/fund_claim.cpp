#include "chain/ledger/economics/fund_claim.hpp"

#include "chain/proofs/notes/hasher.hpp"
#include "foundation/values/bytes/reader.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::ledger {
namespace {

constexpr std::string_view MAGIC = "PM2F";
constexpr std::string_view SUBJECT = "fund";

ByteWriter begin(std::uint16_t version, const Id& network_id) {
  ByteWriter writer(PublicFundClaim::BYTES + 8);
  writer.text(MAGIC).u16(version).bytes(network_id);
  return writer;
}

}  // namespace

Bytes PublicFundClaim::signing_message() const {
  ByteWriter writer = begin(1, network_id);
  writer.u64(height).bytes(spend.encode_unsigned()).bytes(opening);
  return std::move(writer).take();
}

Bytes PublicFundClaim::encode() const {
  Bytes bytes = signing_message();
  append(bytes, spend.signature);
  return bytes;
}

Result<PublicFundClaim> PublicFundClaim::decode(ByteView bytes) {
  constexpr std::string_view UNSUPPORTED = "unsupported or noncanonical public fund claim";
  if (bytes.size() != BYTES) return fail(std::string(UNSUPPORTED));
  ByteReader reader(bytes, UNSUPPORTED);
  const ByteView magic = KORVANE_TRY(reader.take(MAGIC.size()));
  const std::uint16_t version = KORVANE_TRY(reader.u16());
  if (text_of(magic) != MAGIC || version != 1) return fail(std::string(UNSUPPORTED));
  PublicFundClaim claim;
  claim.network_id = KORVANE_TRY(reader.fixed<32>());
  claim.height = KORVANE_TRY(reader.u64());
  const ByteView unsigned_spend = KORVANE_TRY(reader.take(FundSpend::UNSIGNED_BYTES));
  claim.opening = KORVANE_TRY(reader.fixed<32>());
  const ByteView signature = KORVANE_TRY(reader.take(crypto::MlDsaSignature::size()));
  ByteWriter spend(FundSpend::BYTES);
  spend.bytes(unsigned_spend).bytes(signature);
  claim.spend = KORVANE_TRY(FundSpend::decode(spend.view()));
  if (claim.height == 0) return fail("public fund claim requires an inclusion height");
  return claim;
}

Result<Bytes> WindowedFundClaim::signing_message() const {
  KORVANE_TRY(window.validate(SUBJECT));
  ByteWriter writer = begin(2, network_id);
  writer.u64(window.start_height).u64(window.end_height);
  writer.bytes(spend.encode_unsigned()).bytes(opening);
  return std::move(writer).take();
}

Result<Bytes> WindowedFundClaim::encode() const {
  Bytes bytes = KORVANE_TRY(signing_message());
  append(bytes, spend.signature);
  return bytes;
}

Result<AuthorizedFundClaim> AuthorizedFundClaim::verify(const PublicFundClaim& claim,
                                                        const FundAuthority& authority,
                                                        const FundClaimContext& context,
                                                        std::uint64_t height) {
  if (height == 0 || height != context.height || height != claim.height ||
      claim.network_id != authority.network_id || context.network_id != authority.network_id) {
    return fail("public fund claim block context differs");
  }
  return verify_authenticated(claim.spend, claim.opening, authority, context,
                              claim.signing_message(), "pelmira zer2 public fund claim v1");
}

Result<AuthorizedFundClaim> AuthorizedFundClaim::verify_windowed(const WindowedFundClaim& claim,
                                                                 const FundAuthority& authority,
                                                                 const FundClaimContext& context,
                                                                 std::uint64_t height) {
  const Bytes message = KORVANE_TRY(claim.signing_message());
  if (height != context.height || !claim.window.contains(height) ||
      claim.network_id != authority.network_id || context.network_id != authority.network_id) {
    return fail("windowed fund claim block context differs");
  }
  return verify_authenticated(claim.spend, claim.opening, authority, context, message,
                              "pelmira zer2 public fund claim v2");
}

Result<AuthorizedFundClaim> AuthorizedFundClaim::verify_authenticated(
    const FundSpend& spend, const Id& opening, const FundAuthority& authority,
    const FundClaimContext& context, ByteView message, std::string_view signature_context) {
  if (spend.account >= authority.fund_keys.size()) {
    return fail("fund member has no immutable claim authority");
  }
  const proofs::Note note = KORVANE_TRY(spend.verify_signed_message(
      authority.network_id, authority.fund_keys[spend.account], message, signature_context));
  if (spend.account >= context.fund_destinations.size()) {
    return fail("unknown governance fund member");
  }
  const proofs::Digest commitment = proofs::Hasher::note_commitment(note);
  const proofs::PaymentEncryptionOpening randomness{SecretArray<32>(opening.bytes)};
  const auto recovered = randomness.verify_payment(
      context.fund_destinations[spend.account], commitment, spend.payment, {authority.network_id});
  if (!recovered) return fail("public fund claim payment relation failed");
  if (*recovered != note) return fail("public fund claim recovered note differs");

  AuthorizedFundClaim authorized;
  authorized.network_id_ = authority.network_id;
  authorized.height_ = context.height;
  authorized.account_ = spend.account;
  authorized.nonce_ = spend.nonce;
  authorized.amount_ = spend.amount;
  authorized.commitment_ = commitment;
  authorized.payment_ = spend.payment;
  return authorized;
}

Result<DebitedFundOutput> AuthorizedFundClaim::debit(FundLedger& ledger) const {
  if (ledger.network() != network_id_ || ledger.height() != height_) {
    return fail("fund debit ledger context differs from authorized claim");
  }
  KORVANE_TRY(ledger.spend(account_, amount_, nonce_));
  return DebitedFundOutput{network_id_, commitment_, height_, payment_};
}

}  // namespace korvane::ledger
