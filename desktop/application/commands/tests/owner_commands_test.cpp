#include "desktop/application/commands/owner_commands.hpp"

#include <gtest/gtest.h>

#include <filesystem>

#include "desktop/application/commands/controlled_commands.hpp"
#include "desktop/application/testing/owner_user.hpp"
#include "desktop/platform/testing/fake_keychain.hpp"
#include "foundation/system/testing/temporary_directory.hpp"
#include "foundation/values/json/json.hpp"

namespace korvane::application {
namespace {

// The application's commands for all kinds of safes, from its start to its end.
class Commands {
 public:
  Commands(const platform::Path& data, platform::Keychain& keychain, OwnerUser& user)
      : user_(user),
        owner_({data, dialogs_, screen_}),
        releaser_({data, keychain, user.dialogs, screen_}),
        place_(data) {
    const SafeServices safes{
        bridge_, dialogs_, screen_,
        data,    false,    [this] { steps_.clear_owner(), steps_.stop_approval_device(); }};
    add_safe_commands(table_, safes);
    add_controlled_commands(table_, {safes, owner_, clock_});
    add_owner_commands(table_, steps_, {data, owner_, releaser_});
  }
  ~Commands() { steps_.end_owner(), steps_.end_approval_device(); }

  // The reply, or the code of the error.
  JsonValue operator()(const std::string& name, const JsonObject& arguments = {}) {
    const auto reply = table_.run(name, bytes_of(to_json(arguments)), {});
    return reply ? *reply : JsonValue(reply.error().code);
  }

  platform::Path chosen;  // the folder that the next dialog returns

 private:
  OwnerUser& user_;
  platform::ScriptedDialogs dialogs_{
      [this](const platform::ScriptedDialogs::Asked& asked) -> platform::ScriptedDialogs::Answer {
        if (asked.kind != platform::ScriptedDialogs::Kind::confirmation) {
          return std::vector{chosen.empty() ? place_ : chosen};
        }
        return user_.phrase.empty() || asked.buttons.size() != 3 ? std::size_t{0} : std::size_t{1};
      }};
  SystemClock clock_;
  prompts::Screen screen_{user_.panel, clock_};
  safes::Bridge bridge_{false};
  Steps steps_;
  OwnerState owner_;
  ReleaserState releaser_;
  CommandTable table_;
  platform::Path place_;
};

JsonValue member(const JsonValue& value, std::string_view key) {
  const JsonValue* const found = value.find(key);
  return found == nullptr ? JsonValue("missing") : *found;
}

// Waits until the device reports this ledger: it answers its client before it updates its status.
void await_ledger(Commands& run, const std::string& expected) {
  std::string found;
  for (const Deadline deadline(std::chrono::minutes(1)); found != expected && deadline.check();) {
    found = to_json(member(run("releaser_status"), "ledger"));
  }
  EXPECT_EQ(found, expected);
}

const std::string STOPPED = R"({"address":null,"identifier":null,"enrolled":false,"ledger":null})";

}  // namespace

TEST(OwnerCommands, GuardASafeByThisComputerAloneAndFreeItAgain) {
  const system::TemporaryDirectory folder;
  platform::FakeKeychain keychain;
  OwnerUser user;
  const platform::Path data = folder.path(), safe = data / "Mine.korvane";
  JsonValue device;
  {
    Commands run(data, keychain, user);
    EXPECT_EQ(to_json(run("releaser_status")), STOPPED);
    EXPECT_EQ(run("owner_identifier"), JsonValue("OWNER_UNAVAILABLE"));
    EXPECT_TRUE(run("owner_alerts").is_null());
    EXPECT_EQ(run("owner_prepare"), JsonValue(true));
    EXPECT_EQ(to_json(run("owner_alerts")), "[]");
    const JsonValue owner = run("owner_identifier");
    const JsonObject allow{{"owner", owner}, {"allowance", 2}};
    EXPECT_EQ(run("releaser_authorize", allow), JsonValue("RELEASER_UNAVAILABLE"));
    device = run("releaser_set_running", {{"enabled", true}});
    EXPECT_EQ(run("releaser_set_running", {{"enabled", true}}), device) << "it runs already";
    const JsonObject address{{"address", member(device, "address")},
                             {"identifier", member(device, "identifier")}};
    EXPECT_TRUE(run("releaser_verify", address).is_null());

    JsonObject create = address;
    create.push_back({"name", "Mine"});
    create.push_back({"allowance", 2});
    EXPECT_EQ(run("safe_create_controlled", create), JsonValue("CONTROLLED_ENROLLMENT_FAILED"));
    for (const std::uint64_t allowance : {0U, 1001U}) {
      EXPECT_EQ(run("releaser_authorize", {{"owner", owner}, {"allowance", allowance}}),
                JsonValue("RELEASER_INVALID_PEER"));
    }
    EXPECT_EQ(run("releaser_authorize", allow), JsonValue(true));
    const JsonValue made = run("safe_create_controlled", create);
    EXPECT_EQ(member(made, "name"), JsonValue("Mine")) << to_json(made);
    EXPECT_EQ(member(made, "controlled"), JsonValue(true));
    await_ledger(run, R"({"state":"active","remaining":2,"allowance":2})");
    EXPECT_TRUE(run("safe_lock", {{"sessionId", member(made, "sessionId")}}).is_null());
    EXPECT_EQ(to_json(run("releaser_status")), STOPPED) << "a lock stops it";
  }
  Commands run(data, keychain, user);
  EXPECT_EQ(run("releaser_set_running", {{"enabled", true}}).find("identifier")->text(),
            member(device, "identifier").text());
  run.chosen = safe;
  const JsonValue opened = run("safe_open", {{"readOnly", false}});
  EXPECT_EQ(member(opened, "name"), JsonValue("Mine"));
  EXPECT_EQ(member(opened, "controlled"), JsonValue(true));
  await_ledger(run, R"({"state":"active","remaining":1,"allowance":2})");
  EXPECT_EQ(
      run("safe_manage_controlled", {{"current", 2}, {"additional", 0}, {"revokeLabel", "Mine"}}),
      JsonValue(true));
  await_ledger(run, R"({"state":"revoked"})");

  // The next start needs no password and waits for another safe.
  EXPECT_EQ(to_json(run("releaser_set_running", {{"enabled", false}})), STOPPED);
  user.asked.clear();
  const JsonValue next = run("releaser_set_running", {{"enabled", true}});
  EXPECT_EQ(member(next, "enrolled"), JsonValue(false));
  EXPECT_NE(member(next, "identifier"), member(device, "identifier"));
  EXPECT_TRUE(user.asked.empty());
}

}  // namespace korvane::application
