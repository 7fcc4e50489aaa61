#include "desktop/wallet/payments/review_record.hpp"

#include "chain/addresses/identifiers.hpp"
#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/values/bytes/writer.hpp"
#include "foundation/values/numbers/decimal.hpp"

namespace korvane::wallet {
namespace {

struct Place {
  std::string record;
  RecordKey key;
};

Result<Place> place_of(const SealedRecords& records, const JournalEntry& payment) {
  const PaymentStatus& status = payment.status;
  const Id statement = KORVANE_TRY(addresses::hex_array<32>(status.statement_id));
  const auto amount = u64_from_decimal(status.amount_atoms);
  const auto fee = u64_from_decimal(status.fee_atoms);
  if (!amount || !fee) return fail("Invalid payment amount.");

  std::string name_label = "pelmira desktop wallet payment retry review name v1";
  name_label += text_of(statement);
  const RecordKey name = records.key(name_label);
  ByteWriter payment_bytes;
  payment_bytes.bytes(statement).bytes(crypto::sha256(payment.packet)).u64(*amount).u64(*fee);
  return Place{"payment-review-" + to_hex(name.key.view()),
               records.key("pelmira desktop wallet payment retry review v1")
                   .bound_to(std::move(payment_bytes).take())};
}

}  // namespace

Result<> save_review(const SealedRecords& records, const JournalEntry& payment,
                     const addresses::AddressBytes& recipient) {
  const Place place = KORVANE_TRY(place_of(records, payment));
  const Bytes sealed = KORVANE_TRY(seal_record(place.key, {recipient}));
  return records.folder().replace(place.record, sealed);
}

Result<addresses::AddressBytes> load_review(const SealedRecords& records,
                                            const JournalEntry& payment) {
  constexpr std::size_t BYTES = addresses::AddressBytes::size();
  const Place place = KORVANE_TRY(place_of(records, payment));
  auto sealed = KORVANE_TRY(records.folder().read(place.record, BYTES + SEALED_OVERHEAD));
  if (!sealed) return fail("Missing payment review.");
  const SecretBytes recipient = KORVANE_TRY(open_record(place.key, *std::move(sealed)));
  if (recipient.size() != BYTES) return fail("Invalid payment review.");
  return fixed_bytes(ByteView(recipient).first<BYTES>());
}

}  // namespace korvane::wallet
