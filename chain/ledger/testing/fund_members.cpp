#include "chain/ledger/testing/fund_members.hpp"

#include "chain/proofs/notes/hasher.hpp"
#include "chain/proofs/testing/witnesses.hpp"

namespace korvane::ledger {

FundMembers::FundMembers(const Id& network_id, std::vector<proofs::PaymentAddress> destinations)
    : FundMembers(network_id, destinations.size()) {
  destinations_ = std::move(destinations);
  recipients_.clear();
}

FundMembers::FundMembers(const Id& network_id, std::size_t count) : network_id_(network_id) {
  for (std::size_t i = 0; i < count; ++i) {
    const auto number = static_cast<std::uint8_t>(i + 1);
    FixedBytes<32> seed;
    seed.bytes.fill(number);
    fund_keys_.push_back(signers_.emplace_back(seed.bytes).public_key());
    proofs::RecipientViewKey::Seed view_seed;
    std::ranges::fill(view_seed, number);
    recipients_.push_back(
        proofs::RecipientViewKey::from_seed(proofs::digest_from(number), view_seed).value());
    destinations_.push_back(recipients_.back().address());
  }
}

FundSpend FundMembers::spend(std::uint8_t account, std::uint64_t nonce, std::uint64_t amount,
                             Id& opening) const {
  FundSpend spend;
  spend.account = account;
  spend.nonce = nonce;
  spend.amount = amount;
  spend.owner = destinations_[account].owner();
  spend.rho = canonical_rho(network_id_, account, nonce);
  spend.rseed = proofs::digest_from(7);
  const proofs::Note note = spend.note().value();
  spend.commitment = proofs::Hasher::note_commitment(note).to_bytes();
  const auto encrypted =
      proofs::encrypt_payment_with_opening(destinations_[account], note, {network_id_}).value();
  spend.payment = encrypted.ciphertext;
  opening = fixed_bytes<32>(encrypted.opening.randomness.view());
  spend.public_key = fund_keys_[account];
  return spend;
}

PublicFundClaim FundMembers::claim(std::uint8_t account, std::uint64_t nonce, std::uint64_t amount,
                                   std::uint64_t height) const {
  PublicFundClaim claim{network_id_, height};
  claim.spend = spend(account, nonce, amount, claim.opening);
  sign(claim);
  return claim;
}

WindowedFundClaim FundMembers::claim(std::uint8_t account, std::uint64_t nonce,
                                     std::uint64_t amount,
                                     const AuthorizationWindow& window) const {
  WindowedFundClaim claim{network_id_, window};
  claim.spend = spend(account, nonce, amount, claim.opening);
  sign(claim);
  return claim;
}

void FundMembers::sign(PublicFundClaim& claim) const {
  claim.spend.signature = signers_[claim.spend.account].sign(
      "pelmira zer2 public fund claim v1", claim.signing_message(), FixedBytes<32>{}.bytes);
}

void FundMembers::sign(WindowedFundClaim& claim) const {
  claim.spend.signature = signers_[claim.spend.account].sign(
      "pelmira zer2 public fund claim v2", claim.signing_message().value(), FixedBytes<32>{}.bytes);
}

}  // namespace korvane::ledger
