#include "desktop/platform_linux/system_keychain.hpp"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "foundation/system/testing/temporary_directory.hpp"

namespace korvane::platform_linux {
namespace {

using platform::ItemName;
using platform::KeychainError;

const ItemName ITEM{"org.korvane.desktop.test", "an account"};

// What the test below runs inside a desktop session of its own.
int use_keyring() {
  const auto shell = [](const char* command) { return std::system(command) == 0; };
  SystemKeychain keychain;
  const auto is = [&](std::string_view value) {
    const auto stored = keychain.load(ITEM);
    return stored && *stored && (*stored)->text() == value;
  };
  const auto refused = [](const auto& result) {
    return !result && result.error() == KeychainError::unavailable;
  };
  if (!refused(keychain.load(ITEM))) return 2;  // there is no keyring yet
  if (!shell("echo -n password | gnome-keyring-daemon --replace --unlock --components=secrets")) return 3;
  const auto missing = keychain.load(ITEM);
  if (!missing || *missing) return 4;
  const std::string value("a\0b\xff", 4);
  if (!keychain.store(ITEM, bytes_of(value)) || !is(value)) return 5;
  if (!keychain.store(ITEM, bytes_of("another")) || !is("another")) return 6;
  if (!SystemKeychain().load({ITEM.service, "other"})) return 7;
  if (!shell("dbus-send --session --print-reply --dest=org.freedesktop.secrets "
             "/org/freedesktop/secrets org.freedesktop.Secret.Service.Lock "
             "array:objpath:/org/freedesktop/secrets/collection/login")) {
    return 8;
  }
  if (!refused(keychain.load(ITEM)) || !refused(keychain.load({ITEM.service, "other"}))) return 9;
  if (!refused(keychain.store(ITEM, bytes_of("a third")))) return 10;
  if (!shell("echo -n password | gnome-keyring-daemon --replace --unlock --components=secrets")) return 11;
  return is("another") ? 0 : 12;
}

}  // namespace

TEST(SystemKeychain, KeepsItemsAndRefusesWithoutAskingOnceLocked) {
  if (std::getenv("KORVANE_TEST_KEYRING") != nullptr) _exit(use_keyring());

  const system::TemporaryDirectory home;
  const std::string run =
      "cd " + home.path() + " && env -u DISPLAY -u WAYLAND_DISPLAY HOME=" + home.path() +
      " XDG_RUNTIME_DIR=" + home.path() + " XDG_DATA_HOME=" + home.path("data") +
      " KORVANE_TEST_KEYRING=1 timeout 60 dbus-run-session -- " +
      std::filesystem::read_symlink("/proc/self/exe").string() +
      " --gtest_filter=SystemKeychain.* > output 2>&1";
  const int status = std::system(run.c_str());
  std::ifstream output(home.path("output"));
  EXPECT_EQ(WEXITSTATUS(status), 0) << std::string(std::istreambuf_iterator<char>(output), {});
}

}  // namespace korvane::platform_linux
