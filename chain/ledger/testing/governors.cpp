#include "chain/ledger/testing/governors.hpp"

#include <utility>

#include "chain/ledger/testing/development_chain.hpp"
#include "chain/proofs/testing/witnesses.hpp"
#include "foundation/values/bytes/endian.hpp"

namespace korvane::ledger {
namespace {

constexpr std::size_t KEYS = 10;

crypto::MlDsaPublicKey no_key(std::uint8_t mark) {
  crypto::MlDsaPublicKey key;
  key.bytes.fill(mark);
  return key;
}

// Signs for these roles. `numbers` are the numbers of their keys.
void sign_for(auto& action, std::span<const SignerRole> roles, std::span<const std::size_t> numbers,
              const std::vector<crypto::MlDsaKey>& keys) {
  for (std::size_t i = 0; i < roles.size(); ++i) {
    const Bytes message = action.signing_bytes(roles[i]).value();
    action.authorizations.push_back(
        {roles[i],
         keys[numbers[i]].sign(std::remove_reference_t<decltype(action)>::SIGNATURE_CONTEXT,
                               message, Id{}.bytes)});
  }
}

std::vector<std::size_t> numbers_of(std::span<const SignerRole> roles) {
  std::vector<std::size_t> numbers;
  for (const SignerRole role : roles) numbers.push_back(std::to_underlying(role));
  return numbers;
}

}  // namespace

Governors::Governors() {
  for (std::size_t i = 0; i < KEYS; ++i) {
    Id seed;
    seed.bytes.fill(static_cast<std::uint8_t>(i + 1));
    keys_.emplace_back(seed.bytes);
  }
}

GovernanceGenesis Governors::genesis(const Id& network_id,
                                     std::vector<proofs::PaymentAddress> fund_members,
                                     const IssuanceFeeParameters& fee) const {
  return {network_id,        {key(0), key(1)},        {key(2), key(3), key(4)},
          unread_address(7), std::move(fund_members), fee};
}

SignedAction Governors::sign(const Action& action) const {
  return sign(action, action.required_signers(), numbers_of(action.required_signers()));
}

SignedAction Governors::sign(const Action& action, std::span<const SignerRole> roles,
                             std::span<const std::size_t> numbers) const {
  SignedAction result{action, {}};
  sign_for(result, roles, numbers, keys_);
  return result;
}

WindowedSignedAction Governors::sign(const Action& action,
                                     const AuthorizationWindow& window) const {
  WindowedSignedAction result{action, {}, window};
  sign_for(result, action.required_signers(), numbers_of(action.required_signers()), keys_);
  return result;
}

Vote Governors::vote(const Statement& statement, std::uint8_t slot, std::size_t number) const {
  return {slot,
          keys_[number].sign(Vote::SIGNATURE_CONTEXT, statement.encode().value(), Id{}.bytes)};
}

proofs::PaymentAddress unread_address(std::uint8_t mark) {
  proofs::Digest owner;
  for (std::uint32_t i = 0; i < proofs::Digest::ELEMENTS; ++i) {
    owner.elements[i] = stark::Field(i + 1);
  }
  crypto::MlKemPublicKey key;
  std::fill_n(key.end() - 32, 32, mark);
  return proofs::PaymentAddress::create(owner, key).value();
}

GovernanceGenesis known_governance() {
  return {development_rules().chain_id,
          {no_key(1), no_key(2)},
          {no_key(3), no_key(4), no_key(5)},
          unread_address(7),
          {unread_address(8), unread_address(9)}};
}

Action known_fee_proposal() {
  return {development_rules().chain_id, 1, IssuanceFeeProposal{7000000000}};
}

Bytes with_known_proposal(Bytes genesis_component) {
  store_le<std::uint64_t>(genesis_component.data() + 40, 1);  // height
  store_le<std::uint64_t>(genesis_component.data() + 48, 1);  // sequence
  genesis_component.back() = 1;                               // number of pending changes
  ByteWriter pending;
  pending.u64(1).u64(1).u64(1 + 4032).u8(3).u64(7000000000);
  append(genesis_component, pending.view());
  return genesis_component;
}

}  // namespace korvane::ledger
