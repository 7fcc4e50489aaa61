#pragma once

#include "desktop/wallet_engine/payments/duv_payment.hpp"

namespace korvane::wallet_engine {

// Names the wallet on its chain that a batch belongs to.
Id duv_batch_scope(const LightState& state);

// Of everything that is stored about batches.
inline constexpr std::size_t MOST_BATCH_BYTES = std::size_t{256} << 20;

// What the user confirms, as he was shown it.
struct DuvBatchTerms {
  proofs::PaymentAddress recipient;
  U128 amount = 0;
  U128 fee_ceiling = 0;
  bool priority = false;

  bool operator==(const DuvBatchTerms&) const = default;
};

// A confirmed payment in several parts, and the coins that each of them spends.
struct DuvBatchReservation {
  Id id;
  Id scope;
  DuvBatchTerms terms;
  Id anchor_tip;  // the tip at which it was planned
  std::uint64_t anchor_height = 0;
  std::vector<DuvPaymentPart> parts;  // the place is the part's number

  bool operator==(const DuvBatchReservation&) const = default;

  // The recipient gets at least what was confirmed, and nobody pays more than amount and fee
  // ceiling together: fees that fall on the way may go to him.
  Result<> validate() const;
  DuvBatchQuote quote() const { return DuvBatchQuote::of(parts); }
  Bytes recipient_bytes() const;
  PaymentMark mark(const LightState& state) const;

  // "PM2DUV01"; id; scope; anchor height and tip; owner and key of the recipient as byte strings;
  // amount; fee ceiling; priority; the list of parts: amount, fee, first and optional second coin
  // as byte strings.
  Result<SecretBytes> local_record() const;
  static constexpr std::size_t most_bytes(std::size_t parts) { return 1400 + 120 * parts; }
  // `own` is the scope of the wallet that opens it.
  static Result<DuvBatchReservation> open(const Id& own, ByteView record);
};

// What the part's coins are worth. None if one of them is gone.
std::optional<U128> unspent_value(const LightState& state, const DuvPaymentPart& part);

// The same transaction for another fee, with the same coins. What that saves comes back as change;
// if there was none and it is too little for an output, the recipient gets it. None if the coins do
// not allow it.
std::optional<DuvPaymentPart> with_fee(const DuvPaymentPart& part, U128 inputs, std::uint64_t fee);

// What a packet says of itself.
struct DuvPacketTerms {
  Id statement_id;
  Id anchor_tip;
  std::uint64_t anchor_height = 0;
  std::uint64_t fee = 0;

  static Result<DuvPacketTerms> of(const Id& network, ByteView packet);
  // Refuses another fee.
  static Result<DuvPacketTerms> identity(const Id& network, ByteView packet,
                                         std::uint64_t reserved_fee);
};

}  // namespace korvane::wallet_engine
