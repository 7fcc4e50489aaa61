#pragma once

#include "desktop/wallet/payments/operation.hpp"

namespace korvane::wallet {

// All that a worker can do with the chain.
Engine payment_engine(PaymentMeans means);

}  // namespace korvane::wallet
