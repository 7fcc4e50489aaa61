#include "desktop/platform/keychain_items.hpp"

#include <gtest/gtest.h>

#include <filesystem>

#include "desktop/platform/testing/fake_keychain.hpp"
#include "desktop/platform/testing/file_keychain.hpp"
#include "foundation/system/files/lock_file.hpp"
#include "foundation/system/testing/temporary_directory.hpp"

namespace korvane::platform {
namespace {

template <class T>
std::optional<KeychainError> failure(const KeychainResult<T>& result) {
  return result ? std::nullopt : std::optional(result.error());
}

}  // namespace

TEST(KeychainItems, AreReplacedOnlyByCallersThatKnowTheirValue) {
  const system::TemporaryDirectory directory;
  const system::PrivateDirectory locks = directory.open();
  FakeKeychain keychain;
  const ItemName item{"service", "account"};
  const Bytes first(8, 1), second(8, 2);
  const auto store = [&](std::optional<ByteView> expected, ByteView next) {
    return failure(compare_and_store(keychain, locks, "lock", item, expected, next));
  };

  EXPECT_EQ(store(first, second), KeychainError::conflict);  // there is no item yet
  EXPECT_EQ(store(std::nullopt, first), std::nullopt);
  EXPECT_EQ(store(std::nullopt, second), KeychainError::conflict);
  EXPECT_EQ(store(second, first), KeychainError::conflict);
  EXPECT_EQ(store(first, second), std::nullopt);
  EXPECT_EQ(store(second, Bytes(9)), KeychainError::invalid);  // the new value has another length
  {
    const auto held = system::LockFile::try_lock(locks, "lock");
    EXPECT_EQ(store(second, first), KeychainError::busy);
  }
  // Moving the folder by a USB stick may change the permissions of the lock file. It is used all
  // the same.
  std::filesystem::permissions(directory.path("lock"), std::filesystem::perms{0755});
  EXPECT_EQ(store(second, second), std::nullopt);
  keychain.lock();
  EXPECT_EQ(store(second, first), KeychainError::unavailable);
  keychain.lock(false);
  EXPECT_TRUE(equal(*keychain.load(item).value(), second));
}

TEST(KeychainItems, KeysAreMadeOnceAndOnlyWhenAsked) {
  const system::TemporaryDirectory directory;
  const system::PrivateDirectory locks = directory.open();
  FakeKeychain keychain;

  EXPECT_FALSE(message_storage_key(keychain, locks, false).value());
  const auto key = message_storage_key(keychain, locks, true);
  ASSERT_TRUE(key && *key);
  EXPECT_TRUE(**key == *message_storage_key(keychain, locks, false).value());

  EXPECT_FALSE(wallet_public_work_key(keychain, locks, "wallet", false).value());
  const auto work_key = wallet_public_work_key(keychain, locks, "wallet", true);
  ASSERT_TRUE(work_key && *work_key);
  EXPECT_FALSE(**work_key == **key);
  EXPECT_TRUE(**work_key == *wallet_public_work_key(keychain, locks, "wallet", true).value());
  keychain.lock();
  EXPECT_EQ(failure(wallet_public_work_key(keychain, locks, "wallet", true)),
            KeychainError::unavailable);
}

TEST(FileKeychain, OutlivesAKilledWriter) {
  const system::TemporaryDirectory directory;
  FileKeychain keychain(directory.path("keychain"));
  const ItemName cut{"service", "cut"}, item{"service", "account"};
  ASSERT_TRUE(keychain.store(cut, Bytes(8, 1)));
  std::filesystem::resize_file(directory.path("keychain"),
                               std::filesystem::file_size(directory.path("keychain")) - 5);
  ASSERT_TRUE(keychain.store(item, Bytes(8, 2)));
  EXPECT_TRUE(equal(keychain.load(item).value().value(), Bytes(8, 2)));
  EXPECT_FALSE(keychain.load(cut).value());
}

}  // namespace korvane::platform
