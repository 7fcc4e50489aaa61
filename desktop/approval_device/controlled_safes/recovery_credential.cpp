#include "desktop/approval_device/controlled_safes/recovery_credential.hpp"

#include "foundation/crypto/hashing/hmac.hpp"
#include "foundation/crypto/sealing/argon2id.hpp"
#include "foundation/system/machine/entropy.hpp"
#include "foundation/values/bytes/writer.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::approval_device {

namespace {

SafeResult<> check(const RecordContext& record) {
  if (record.profile != 2 || record.operation != Operation::recovery || record.salt == Id()) {
    return refuse(SafeError::invalid_format);
  }
  return {};
}

bool is_word(std::string_view word) {
  return !word.empty() && word.size() <= 16 &&
         std::ranges::all_of(word, [](char letter) { return letter >= 'a' && letter <= 'z'; });
}

SecretArray<32> wrap_key(const RecordContext& record, const SecretArray<32>& candidate,
                         const SecretArray<32>& binding) {
  constexpr std::string_view label("korvane/recovery/envelope-key/v2\0", 33);
  SecretArray<32> key;
  crypto::hmac_sha256_into(key.view(), candidate.view(),
                           {bytes_of(label), record.encode(), binding.view()});
  return key;
}

}  // namespace

SafeResult<SecretArray<32>> recovery_candidate(const RecoveryWords& words,
                                               const RecordContext& record) {
  KORVANE_TRY(check(record));
  if (!std::ranges::all_of(words, is_word)) return refuse(SafeError::invalid_password);
  SecretWriter text(96);
  text.text("korvane/recovery/candidate/v2");
  for (const std::string_view word : words) text.text(" ").text(word);
  auto key = crypto::argon2id(text.view(), record.salt, {.kibibytes = 262144, .passes = 6});
  if (!key) return refuse(SafeError::limit);
  return *std::move(key);
}

SafeResult<WrappedKey> wrap_for_recovery(const RecordContext& record,
                                         const SecretArray<32>& candidate,
                                         const SecretArray<32>& binding,
                                         const SecretArray<32>& key) {
  KORVANE_TRY(check(record));
  WrappedKey wrapped;
  if (!system::fill_random(wrapped.nonce.bytes)) return refuse(SafeError::random);
  KORVANE_TRY(or_safe_error(crypto::seal_into(wrapped.sealed.bytes,
                                              wrap_key(record, candidate, binding).view(),
                                              wrapped.nonce, record.encode(), key.view())));
  return wrapped;
}

SafeResult<SecretArray<32>> unwrap_after_recovery(const RecordContext& record,
                                                  const SecretArray<32>& candidate,
                                                  const SecretArray<32>& binding,
                                                  const WrappedKey& wrapped) {
  KORVANE_TRY(check(record));
  SecretArray<32> key;
  KORVANE_TRY(
      or_safe_error(crypto::unseal_into(key.view(), wrap_key(record, candidate, binding).view(),
                                        wrapped.nonce, record.encode(), wrapped.sealed)));
  return key;
}

}  // namespace korvane::approval_device
