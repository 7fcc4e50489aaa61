#include "desktop/wallet/worker/operations.hpp"

#include <algorithm>

namespace korvane::wallet {
namespace {

using Needs = WorkerOperation::Needs;

constexpr WorkerOperation OPERATIONS[] = {
    {"unlock", Needs::nothing, unlock},
    {"create", Needs::nothing, create},
    {"restore", Needs::account, restore},
    {"recover", Needs::account, recover},
    {"import_public", Needs::nothing, import_public},
    {"refresh", Needs::network, refresh},
    {"refresh_silent", Needs::network, refresh_silent},
    {"send", Needs::payment_network, send},
    {"retry_payment", Needs::payment_network, retry_payment},
    {"send_batch", Needs::payment_network, send_batch},
    {"lookup_batch", Needs::payment_network, lookup_batch},
    {"consolidation_fee", Needs::payment_network, consolidation_fee},
};

}  // namespace

const WorkerOperation* find_operation(std::string_view word) {
  const auto* const found = std::ranges::find(OPERATIONS, word, &WorkerOperation::word);
  return found == std::end(OPERATIONS) ? nullptr : found;
}

}  // namespace korvane::wallet
