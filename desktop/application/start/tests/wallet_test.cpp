#include "desktop/application/start/wallet.hpp"

#include <gtest/gtest.h>

#include "desktop/platform/testing/fake_keychain.hpp"
#include "desktop/platform/testing/scripted_dialogs.hpp"
#include "desktop/platform/testing/scripted_panel.hpp"
#include "foundation/system/testing/temporary_directory.hpp"

namespace korvane::application {

// The disk may hold a network, which names the wallet's folder. In any other folder the wallet
// would count as missing, and the page would offer to create one.
TEST(Wallet, IsNotSoughtOnADiskThatWasConnectedAfterTheStart) {
  const system::TemporaryDirectory home;
  const platform::Path data = home.path("data"), disk = home.path("disk");
  std::filesystem::create_symlink(disk, data);
  platform::ScriptedDialogs dialogs{
      [](const platform::ScriptedDialogs::Asked&) { return platform::ScriptedDialogs::Answer(); }};
  platform::ScriptedPanel panel{
      [](const platform::ScriptedPanel::ShownPanel&) { return std::nullopt; }};
  platform::FakeKeychain keychain;
  const SystemClock clock;
  const auto refusal = [](Wallet& wallet) {
    const auto file = wallet.worker().custody_file();
    return file ? CommandError() : file.error();
  };

  Network unknown(data, clock);
  Wallet early({data, unknown, dialogs, {panel, clock}, clock, keychain});
  EXPECT_EQ(refusal(early).message,
            data.native() +
                " is a link to something that is not there. Connect its disk, or remove the link.");
  std::filesystem::create_directory(disk);
  EXPECT_EQ(refusal(early).code, "WALLET_NETWORK_CONFIGURATION");  // the page says: reopen the app

  Network known(data, clock);
  Wallet reopened({data, known, dialogs, {panel, clock}, clock, keychain});
  EXPECT_EQ(refusal(reopened).code, "");
}

}  // namespace korvane::application
