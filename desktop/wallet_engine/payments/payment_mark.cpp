#include "desktop/wallet_engine/payments/payment_mark.hpp"

#include "foundation/values/bytes/endian.hpp"

namespace korvane::wallet_engine {
namespace {

const crypto::HashContext PAYMENT("pelmira native wallet payment mark v1");
const crypto::HashContext RSEED("pelmira native wallet payment mark rseed v1");
const crypto::HashContext FILLER("pelmira native wallet payment mark filler v1");

template <class Number>
std::array<std::uint8_t, sizeof(Number)> bytes_of_number(Number number) {
  std::array<std::uint8_t, sizeof(Number)> bytes{};
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    bytes[i] = static_cast<std::uint8_t>(number >> (8 * i));
  }
  return bytes;
}

}  // namespace

PaymentMark::PaymentMark(const WalletKeys& keys, const Id& payment,
                         const proofs::PaymentAddress& recipient, U128 amount) {
  crypto::Hasher hasher = PAYMENT.start();
  hasher.update(keys.change_secret().bytes.view()).update(keys.network()).update(payment);
  hasher.update(recipient.owner().to_bytes()).update(recipient.encapsulation_key());
  hasher.update(bytes_of_number(amount)).finish_into(secret_.view());
}

proofs::Digest PaymentMark::rseed(const proofs::Digest& rho) const {
  crypto::Hasher stream = RSEED.start();
  return *secret_digest(stream.update(secret_.view()).update(rho.to_bytes()));
}

proofs::InputWitness PaymentMark::filler(std::uint32_t part, std::uint32_t turn) const {
  crypto::Hasher stream = FILLER.start();
  stream.update(secret_.view()).update(bytes_of_number(part)).update(bytes_of_number(turn));
  const auto field = [&](std::uint8_t number) {
    crypto::Hasher its_own = stream;
    return secret_digest(its_own.update({&number, 1}));
  };
  proofs::InputWitness input;
  input.nullifier_key = field(0);
  input.rho = *field(1);
  input.rseed = *field(2);
  input.dummy = true;
  input.path.resize(proofs::TREE_DEPTH);
  return input;
}

ledger::Nullifier PaymentMark::filler_nullifier(std::uint32_t part, std::uint32_t turn) const {
  const proofs::InputWitness input = filler(part, turn);
  return proofs::Hasher::nullifier(*input.nullifier_key, input.rho).to_bytes();
}

}  // namespace korvane::wallet_engine
