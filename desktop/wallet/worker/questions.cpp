#include "desktop/wallet/worker/questions.hpp"

#include "desktop/prompts/recovery_words.hpp"
#include "desktop/wallet_engine/keys/wallet_material.hpp"

namespace korvane::wallet {
namespace {

template <class T>
WordResult<T> or_application_ended(IoResult<T> result) {
  return or_error(std::move(result), Word("unavailable"));
}

WordResult<bool> is_confirmed(const Channel& channel) {
  const auto answer = KORVANE_TRY(or_application_ended(channel.read_text()));
  return answer && answer->text() == "confirmed";
}

}  // namespace

WordResult<std::optional<SecretBytes>> ask(const Channel& channel, Tag question) {
  KORVANE_TRY(or_application_ended(channel.write(question)));
  return or_application_ended(channel.read_text());
}

WordResult<bool> confirm_payment(const Channel& channel, const SecretBytes& text) {
  KORVANE_TRY(or_application_ended(channel.write_text(Tag::payment, {}, text.text())));
  return is_confirmed(channel);
}

WordResult<bool> confirm_replacement(const Channel& channel) {
  KORVANE_TRY(or_application_ended(channel.write(Tag::replace)));
  return is_confirmed(channel);
}

WordResult<bool> confirm_backup(const Channel& channel, const SecretBytes& words) {
  const auto places = KORVANE_TRY(or_error(wallet_engine::challenge(), Word("unavailable")));
  KORVANE_TRY(or_application_ended(channel.write_text(Tag::backup, places, words.text())));
  const auto typed = KORVANE_TRY(or_application_ended(channel.read_text()));
  if (!typed) return false;
  if (!prompts::backup_matches(words.text(), places, typed->text())) {
    return std::unexpected(Word("back_up"));
  }
  return true;
}

QueueAnswer ask_about_queue(const Channel& channel, const QueueQuestion& question) {
  const SecretBytes text = user_messages::wallet_queue_question(question.payments, question.amount);
  if (!channel.write_text(Tag::queue, {}, text.text())) return QueueAnswer::none;
  const auto answer = channel.read_text();
  if (!answer || !*answer) return QueueAnswer::none;
  return (*answer)->text() == "send"    ? QueueAnswer::send
         : (*answer)->text() == "leave" ? QueueAnswer::leave
                                        : QueueAnswer::none;
}

bool still_allowed(const Channel& channel) {
  const auto answer = ask(channel, Tag::allowed);
  return answer && *answer && (*answer)->text() == "allow";
}

WordResult<bool> review_recipient(const Channel& channel, const std::string& full_address,
                                  const ShortRecipientReview& review) {
  const std::string request = to_json(JsonArray{full_address, record_json(review)});
  KORVANE_TRY(or_application_ended(channel.write_text(Tag::recipient, {}, request)));
  const auto answer = KORVANE_TRY(or_application_ended(channel.read_text()));
  const std::string_view code = answer ? answer->text() : "";
  if (code == "verified") return true;
  if (code == "WALLET_SHORT_ADDRESS_MISMATCH") return std::unexpected("payment_short_conflict");
  if (code == "WALLET_SHORT_ADDRESS_PROPAGATING") return std::unexpected("payment_short_pending");
  if (code == "WALLET_SHORT_DIRECTORY_UNAVAILABLE") {
    return std::unexpected("payment_short_unavailable");
  }
  return std::unexpected("payment_short_recipient");
}

WordResult<SecretBytes> read_request(const Channel& channel) {
  auto text = KORVANE_TRY(or_application_ended(channel.read_text()));
  if (!text) return std::unexpected("unavailable");
  return *std::move(text);
}

}  // namespace korvane::wallet
