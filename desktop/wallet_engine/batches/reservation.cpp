#include "desktop/wallet_engine/batches/reservation.hpp"

#include "desktop/wallet_engine/batches/compact_record.hpp"
#include "foundation/crypto/hashing/blake3.hpp"

namespace korvane::wallet_engine {
namespace {

using ledger::EncodedDigest;

const crypto::HashContext SCOPE("pelmira zer2 DUV batch scope v1");
constexpr std::string_view RESERVATION_MAGIC = "PM2DUV01";
constexpr std::string_view RESERVATION_TOO_LONG =
    "zer2 payment reservation exceeds its storage bound";

}  // namespace

Id duv_batch_scope(const LightState& state) {
  const proofs::PaymentAddress& address = state.wallet().keys().address();
  return SCOPE.hash({state.chain().network(), state.history().context().genesis_id,
                     address.owner().to_bytes(), address.encapsulation_key()});
}

Result<> DuvBatchReservation::validate() const {
  if (id == Id{} || anchor_height == 0 || parts.empty()) {
    return fail("zer2 payment reservation requires an ID, anchor and inputs");
  }
  HeldCoins seen;
  for (const DuvPaymentPart& part : parts) {
    bool valid = part.amount != 0 && checked_add(part.amount, part.fee).has_value();
    for (const EncodedDigest& input : part.inputs()) valid &= seen.insert(input).second;
    if (!valid) return fail("zer2 payment reservation contains invalid or repeated inputs");
  }
  const DuvBatchQuote all = quote();
  const auto most = checked_add(terms.amount, terms.fee_ceiling);
  if (all.amount < terms.amount || !most || all.amount + all.fee > *most) {
    return fail("zer2 payment reservation differs from the confirmed amount or fee ceiling");
  }
  return {};
}

Bytes DuvBatchReservation::recipient_bytes() const {
  ByteWriter writer(1232);
  writer.bytes(terms.recipient.owner().to_bytes()).bytes(terms.recipient.encapsulation_key());
  return std::move(writer).take();
}

PaymentMark DuvBatchReservation::mark(const LightState& state) const {
  return PaymentMark(state.wallet().keys(), id, terms.recipient, terms.amount);
}

Result<SecretBytes> DuvBatchReservation::local_record() const {
  CompactWriter writer(most_bytes(parts.size()));
  writer.text(RESERVATION_MAGIC).bytes(id).bytes(scope).number(anchor_height).bytes(anchor_tip);
  writer.string(terms.recipient.owner().to_bytes());
  writer.string(terms.recipient.encapsulation_key());
  writer.number(terms.amount).number(terms.fee_ceiling).boolean(terms.priority);
  writer.number(parts.size());
  for (const DuvPaymentPart& part : parts) {
    writer.number(part.amount).number(part.fee).string(part.input);
    writer.boolean(part.second_input.has_value());
    if (part.second_input) writer.string(*part.second_input);
  }
  SecretBytes record = std::move(writer).take();
  if (record.size() > MOST_BATCH_BYTES) return fail(std::string(RESERVATION_TOO_LONG));
  return record;
}

Result<DuvBatchReservation> DuvBatchReservation::open(const Id& own, ByteView record) {
  if (record.size() > MOST_BATCH_BYTES) return fail(std::string(RESERVATION_TOO_LONG));
  CompactReader reader(record);
  FixedBytes<8> magic;
  Id id, scope, anchor_tip;
  std::uint64_t anchor_height = 0;
  ByteView owner, key;
  U128 amount = 0, fee_ceiling = 0;
  bool priority = false;
  struct Part {
    std::uint64_t amount, fee;
    ByteView input;
    std::optional<ByteView> second_input;
  };
  std::vector<Part> read_parts;
  const auto read = [&]() -> Result<> {
    magic = KORVANE_TRY(reader.fixed<8>());
    id = KORVANE_TRY(reader.fixed<32>());
    scope = KORVANE_TRY(reader.fixed<32>());
    anchor_height = KORVANE_TRY(reader.number<std::uint64_t>());
    anchor_tip = KORVANE_TRY(reader.fixed<32>());
    owner = KORVANE_TRY(reader.string());
    key = KORVANE_TRY(reader.string());
    amount = KORVANE_TRY(reader.number<U128>());
    fee_ceiling = KORVANE_TRY(reader.number<U128>());
    priority = KORVANE_TRY(reader.boolean());
    return reader.list([&]() -> Result<> {
      Part part{};
      part.amount = KORVANE_TRY(reader.number<std::uint64_t>());
      part.fee = KORVANE_TRY(reader.number<std::uint64_t>());
      part.input = KORVANE_TRY(reader.string());
      const bool has_second = KORVANE_TRY(reader.boolean());
      if (has_second) part.second_input = KORVANE_TRY(reader.string());
      read_parts.push_back(part);
      return {};
    });
  };
  KORVANE_TRY(or_text(read(), "zer2 payment reservation decoding failed"));
  if (text_of(magic) != RESERVATION_MAGIC || scope != own || !reader.at_end()) {
    return fail("zer2 payment reservation format or wallet scope differs");
  }
  if (owner.size() != 48 || !proofs::Digest::from_bytes(owner.first<48>())) {
    return fail("invalid batch recipient owner");
  }
  Bytes address(owner.begin(), owner.end());
  append(address, key);
  const proofs::PaymentAddress recipient =
      KORVANE_TRY(or_text(decode_duv_recipient(address), "invalid batch recipient key"));
  DuvBatchReservation reservation{
      id, scope, {recipient, amount, fee_ceiling, priority}, anchor_tip, anchor_height, {}};
  for (const Part& part : read_parts) {
    if (part.input.size() != 48 || (part.second_input && part.second_input->size() != 48)) {
      return fail("invalid batch input width");
    }
    DuvPaymentPart next{part.amount, part.fee, fixed_bytes(part.input.first<48>()), std::nullopt};
    if (part.second_input) next.second_input = fixed_bytes(part.second_input->first<48>());
    reservation.parts.push_back(next);
  }
  KORVANE_TRY(reservation.validate());
  return reservation;
}

std::optional<U128> unspent_value(const LightState& state, const DuvPaymentPart& part) {
  U128 value = 0;
  for (const EncodedDigest& input : part.inputs()) {
    const OwnedNote* const owned = state.wallet().find(input);
    if (owned == nullptr || owned->spent) return std::nullopt;
    value += owned->note.value;
  }
  return value;
}

std::optional<DuvPaymentPart> with_fee(const DuvPaymentPart& part, U128 inputs, std::uint64_t fee) {
  DuvPaymentPart changed = part;
  changed.fee = fee;
  const U128 before = U128{part.amount} + part.fee;
  if (inputs < before) return std::nullopt;
  if (inputs == before && fee < part.fee && part.fee - fee < MINIMUM_OUTPUT) {
    changed.amount += part.fee - fee;
  }
  if (!duv_spend::valid_outputs(inputs, changed.amount, {fee, MINIMUM_OUTPUT})) return std::nullopt;
  return changed;
}

Result<DuvPacketTerms> DuvPacketTerms::of(const Id& network, ByteView packet) {
  if (packet.size() < ledger::Sidecar::BYTES) return fail("zer2 batch packet size");
  const std::size_t envelope = packet.size() - ledger::Sidecar::BYTES;
  const auto transaction = KORVANE_TRY(ledger::borrowed_envelope(packet.first(envelope), network));
  const auto fee = KORVANE_TRY(ledger::Sidecar::decode(packet.subspan(envelope)));
  KORVANE_TRY(fee.check_opening(transaction.record, network));
  return DuvPacketTerms{fee.statement_id, transaction.record.anchor_tip,
                        transaction.record.anchor_height, fee.fee};
}

Result<DuvPacketTerms> DuvPacketTerms::with_reserved_fee(const Id& network, ByteView packet,
                                                         std::uint64_t reserved_fee) {
  const DuvPacketTerms terms = KORVANE_TRY(of(network, packet));
  if (terms.fee != reserved_fee) return fail("zer2 batch packet fee differs from the reserved fee");
  return terms;
}

}  // namespace korvane::wallet_engine
