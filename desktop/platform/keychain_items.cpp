#include "desktop/platform/keychain_items.hpp"

#include "desktop/platform/application_identifier.hpp"
#include "foundation/system/machine/entropy.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::platform {
namespace {

ItemName own_item(std::string_view purpose, std::string_view account) {
  return {std::string(APPLICATION_IDENTIFIER) + std::string(purpose), std::string(account)};
}

KeychainResult<> store_checked(Keychain& keychain, const ItemName& item, ByteView value) {
  KORVANE_TRY(keychain.store(item, value));
  const auto stored = KORVANE_TRY(load_item(keychain, item, value.size()));
  if (!stored || !equal_in_constant_time(*stored, value)) {
    return std::unexpected(KeychainError::invalid);
  }
  return {};
}

KeychainResult<std::optional<SecretArray<32>>> key_item(Keychain& keychain,
                                                        const system::PrivateDirectory& locks,
                                                        std::string_view lock, const ItemName& item,
                                                        bool create) {
  const auto held = KORVANE_TRY(lock_item(locks, lock));
  if (const auto stored = KORVANE_TRY(load_item(keychain, item, 32))) {
    return SecretArray<32>(std::span<const std::uint8_t, 32>(stored->data(), 32));
  }
  if (!create) return std::nullopt;
  SecretArray<32> key;
  if (!system::fill_random(key.view())) return std::unexpected(KeychainError::unavailable);
  KORVANE_TRY(store_checked(keychain, item, key.view()));
  return key;
}

}  // namespace

KeychainResult<system::LockFile> lock_item(const system::PrivateDirectory& locks,
                                           std::string_view lock) {
  return map_error(system::LockFile::try_lock(locks, lock, system::ANY_FILE),
                   [](const system::FileError& error) {
                     const bool held =
                         error.step == system::FileStep::lock && error.number == EWOULDBLOCK;
                     return held ? KeychainError::busy : KeychainError::unavailable;
                   });
}

KeychainResult<std::optional<SecretBytes>> load_item(Keychain& keychain, const ItemName& item,
                                                     std::size_t size) {
  auto stored = KORVANE_TRY(keychain.load(item));
  if (stored && stored->size() != size) return std::unexpected(KeychainError::invalid);
  return stored;
}

KeychainResult<> compare_and_store(Keychain& keychain, const system::PrivateDirectory& locks,
                                   std::string_view lock, const ItemName& item,
                                   std::optional<ByteView> expected, ByteView next) {
  const auto held = KORVANE_TRY(lock_item(locks, lock));
  const auto stored = KORVANE_TRY(load_item(keychain, item, next.size()));
  const bool as_expected = stored.has_value() == expected.has_value() &&
                           (!stored || equal_in_constant_time(*stored, *expected));
  if (!as_expected) return std::unexpected(KeychainError::conflict);
  return store_checked(keychain, item, next);
}

KeychainResult<std::optional<SecretArray<32>>> message_storage_key(
    Keychain& keychain, const system::PrivateDirectory& locks, bool create) {
  return key_item(keychain, locks, "messages", own_item(".message-storage.v1", "messages"), create);
}

KeychainResult<std::optional<SecretArray<32>>> wallet_public_work_key(
    Keychain& keychain, const system::PrivateDirectory& locks, std::string_view account,
    bool create) {
  return key_item(keychain, locks, "public-work-" + std::string(account) + ".lock",
                  own_item(".wallet-public-work.v1", account), create);
}

KeychainResult<std::optional<SecretBytes>> wallet_work_marker(Keychain& keychain,
                                                              std::string_view account) {
  return load_item(keychain, own_item(".wallet-verified-work.v1", account),
                   WALLET_WORK_MARKER_BYTES);
}

KeychainResult<> store_wallet_work_marker(Keychain& keychain, const system::PrivateDirectory& locks,
                                          std::string_view account,
                                          std::optional<ByteView> expected, ByteView next) {
  KORVANE_REQUIRE(next.size() == WALLET_WORK_MARKER_BYTES, "a wallet's marker has another length");
  return compare_and_store(keychain, locks, "wallet-work-" + std::string(account) + ".lock",
                           own_item(".wallet-verified-work.v1", account), expected, next);
}

KeychainResult<std::optional<SecretBytes>> wallet_batch_marker(Keychain& keychain,
                                                               std::string_view account) {
  return load_item(keychain, own_item(".wallet-payment-batches.v1", account),
                   WALLET_BATCH_MARKER_BYTES);
}

KeychainResult<> store_wallet_batch_marker(Keychain& keychain,
                                           const system::PrivateDirectory& locks,
                                           std::string_view account, ByteView next) {
  KORVANE_REQUIRE(next.size() == WALLET_BATCH_MARKER_BYTES, "a wallet's marker has another length");
  const auto held =
      KORVANE_TRY(lock_item(locks, "wallet-batches-" + std::string(account) + ".lock"));
  return store_checked(keychain, own_item(".wallet-payment-batches.v1", account), next);
}

}  // namespace korvane::platform
