#include "desktop/wallet/payments/payment_engine.hpp"

#include "desktop/wallet/payments/single_payment.hpp"
#include "desktop/wallet/payments/summary.hpp"

namespace korvane::wallet {

Engine payment_engine(PaymentMeans means) {
  Engine engine;
  engine.summarize = [means](const OpenWallet& wallet, bool silent) {
    return summarize(wallet, means, silent);
  };
  engine.send = [means](const OpenWallet& wallet, const SendRequest& request,
                        const ConfirmSend& confirm) {
    return send(wallet, means, request, confirm);
  };
  engine.retry = [means](const OpenWallet& wallet, const ConfirmRetry& confirm) {
    return retry(wallet, means, confirm);
  };
  return engine;
}

}  // namespace korvane::wallet
