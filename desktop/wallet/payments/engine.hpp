#pragma once

#include <expected>
#include <filesystem>
#include <functional>
#include <string>

#include "desktop/platform/keychain.hpp"
#include "desktop/user_messages/confirmations.hpp"
#include "desktop/wallet/channel/channel.hpp"
#include "desktop/wallet/channel/payment_requests.hpp"
#include "desktop/wallet/channel/reply.hpp"
#include "desktop/wallet/services/release_chain.hpp"

namespace korvane::wallet {

// Why a worker refuses, as one word. `session/refusals.cpp` has the sentences.
using Word = std::string;
template <class T = void>
using WordResult = std::expected<T, Word>;

// Payments that another computer has queued: whether they go out from here.
struct QueueQuestion {
  std::uint64_t payments = 0;  // that are not all in blocks
  U128 amount = 0;             // atoms of them
};
enum class QueueAnswer : std::uint8_t {
  none,  // the user has not decided
  send,
  leave,
};

// An open wallet on its network, for as long as an operation takes.
struct OpenWallet {
  const ReleaseChain& chain;
  const std::filesystem::path& custody_file;
  const SessionMaterial& material;
  platform::Keychain& keychain;
  // Whether the user still has it open. Asks the application: before whatever cannot be undone.
  std::function<bool()> still_allowed;
  std::function<void(const Progress&)> report;
  // Without it nothing of another computer goes out.
  std::function<QueueAnswer(const QueueQuestion&)> ask_about_queue{};
};

// What the user has read, and whether he agrees. Only then a short recipient is looked up again.
using ConfirmSend = std::function<WordResult<bool>(const SendRequest&)>;
using ConfirmRetry = std::function<WordResult<bool>(const std::string& full_address,
                                                    std::uint64_t amount, std::uint64_t fee)>;
using ConfirmBatch = std::function<WordResult<bool>(
    const std::string& full_address, const user_messages::BatchTotals& totals, bool priority,
    const std::optional<ShortRecipientReview>& short_recipient)>;

// What a worker can do with an open wallet. What is missing is refused as "unavailable".
struct Engine {
  // What the wallet has shown last, with the payments since.
  std::function<Result<Summary>(const OpenWallet&)> saved_view;
  // The wallet's view of the chain, after it has sent what waits. `silent`: nobody has asked for
  // it.
  std::function<Result<Summary>(const OpenWallet&, bool silent)> summarize;

  // Nothing: the user has cancelled.
  using Paid = WordResult<std::optional<PaymentStatus>>;
  std::function<Paid(const OpenWallet&, const SendRequest&, const ConfirmSend&)> send;
  std::function<Paid(const OpenWallet&, const ConfirmRetry&)> retry;
  std::function<WordResult<std::optional<QueuedBatch>>(const OpenWallet&, const BatchRequest&,
                                                       const ConfirmBatch&)>
      send_batch;
  // By its identifier. Nothing: there is none.
  std::function<WordResult<std::optional<QueuedBatch>>(const OpenWallet&, std::string_view id)>
      lookup_batch;
  std::function<WordResult<ConsolidationFeeView>(const OpenWallet&, const ConsolidationFeeRequest&)>
      consolidation_fee;
};

}  // namespace korvane::wallet
