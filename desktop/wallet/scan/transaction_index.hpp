#pragma once

#include <map>
#include <span>

#include "desktop/wallet/records/payment_journal.hpp"
#include "desktop/wallet_engine/payments/own_spends.hpp"

namespace korvane::wallet {

// Where the transactions of a wallet were found. It goes through the chain together with a
// `LightState` and is saved with it.
class TransactionIndex {
 public:
  struct Block {
    std::uint64_t height = 0;
    Id block_id;

    bool operator==(const Block&) const = default;
  };
  struct Receipt {
    Block block;
    Id transaction;  // that made the coin

    bool operator==(const Receipt&) const = default;
  };

  static TransactionIndex of_payment(const Id& statement, const std::optional<Block>& block);

  // What was sent, by statement id: the block, or nothing as long as none has it.
  const std::map<Id, std::optional<Block>>& outgoing() const { return outgoing_; }
  const std::map<ledger::EncodedDigest, Receipt>& incoming() const { return incoming_; }
  // What has spent coins of the wallet, sent from here or elsewhere.
  const wallet_engine::OwnSpends& spends() const { return spends_; }

  // Whether a payment was looked for in every block and is in none.
  bool checked_absent(const Id& statement) const;
  // Nothing: none has it. Finds also what another copy of the wallet has sent.
  std::optional<Block> block_of(const Id& statement) const;

  // Whether it can go on with these payments to look for. A new one may not have been missed in a
  // block that was already read.
  Result<> resume(const wallet_engine::LightState& state, std::span<const TrackedPayment> tracked);

  // Of the block that the state has just taken. Gives the payments that were found in it.
  Result<std::vector<Id>> record(const wallet_engine::LightState& state, ByteView header,
                                 ByteView receipt);

  static constexpr std::size_t MOST_BYTES = std::size_t{512} << 20;
  Result<SecretBytes> encode() const;  // JSON
  static Result<TransactionIndex> decode(ByteView json);

  bool operator==(const TransactionIndex&) const = default;

 private:
  std::map<Id, std::optional<Block>> outgoing_;
  std::map<ledger::EncodedDigest, Receipt> incoming_;
  wallet_engine::OwnSpends spends_;
};

}  // namespace korvane::wallet
