#pragma once

#include "desktop/wallet/session/worker.hpp"

namespace korvane::wallet {

// A payment as the page has sent it.
struct PaymentOrder {
  std::string recipient;  // full address
  std::string amount;     // atoms, as the fee
  std::string fee;
  std::optional<ShortRecipientReview> short_recipient = {};
};

// Checks it and has a worker pay it. The user confirms what he sees there. Nothing: he has not.
CommandResult<std::optional<PaymentStatus>> send_payment(Worker& worker, const PaymentOrder& order,
                                                         Session::Ticket ticket,
                                                         const Cancellation& cancellation);

}  // namespace korvane::wallet
