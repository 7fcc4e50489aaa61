#include "desktop/wallet/session/queue_question.hpp"

#include "desktop/user_messages/confirmations.hpp"

namespace korvane::wallet {

QueueAnswer ask_about_queue(platform::Dialogs& dialogs, const std::string& text,
                            const std::function<bool()>& obsolete) {
  constexpr std::size_t SEND = 0, LEAVE = 1;
  while (!obsolete()) {
    const auto pressed = dialogs.confirm(
        {"Queued payments", text, {"Send from here", "Leave them", "Ask me later"}}, obsolete);
    if (pressed == SEND) return QueueAnswer::send;
    if (pressed != LEAVE) break;
    const auto sure = dialogs.confirm({"Leave queued payments",
                                       std::string(user_messages::WALLET_QUEUE_LEFT),
                                       {"Leave them", "Cancel"}},
                                      obsolete);
    if (sure == 0U) return QueueAnswer::leave;
  }
  return QueueAnswer::none;
}

}  // namespace korvane::wallet
