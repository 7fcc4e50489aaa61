#include "desktop/application/commands/message_commands.hpp"

#include <gtest/gtest.h>

#include "desktop/platform/testing/blank_window.hpp"
#include "desktop/platform/testing/fake_keychain.hpp"
#include "desktop/platform/testing/recording_notifier.hpp"
#include "foundation/system/testing/temporary_directory.hpp"
#include "foundation/values/json/json.hpp"

namespace korvane::application {

TEST(MessageCommands, ListNoticesAndMarkThemAsRead) {
  const system::TemporaryDirectory data;
  platform::FakeKeychain keychain;
  platform::RecordingNotifier notifier;
  const platform::BlankWindow window;
  const SystemClock clock;
  const user_messages::LocalMessages messages({data.path(), keychain, notifier, window, clock});
  CommandTable table;
  add_message_commands(table, messages);
  const auto run = [&](std::string_view name, const JsonObject& arguments = {}) {
    const auto reply = table.run(name, bytes_of(to_json(arguments)), {});
    return reply ? to_json(*reply) : reply.error().code;
  };

  EXPECT_EQ(run("local_messages"), "[]");
  ASSERT_TRUE(messages.publish("run", user_messages::Kind::mining_stopped));
  const auto notice = messages.list().value().at(0);
  const std::string listed = R"([{"id":")" + notice.id +
                             R"(","kind":"mining_stopped","receivedAt":)" +
                             std::to_string(notice.received_at) + R"(,"unread":)";
  EXPECT_EQ(run("local_messages"), listed + "true}]");
  EXPECT_EQ(run("acknowledge_local_message", {{"id", notice.id}}), "null");
  EXPECT_EQ(run("local_messages"), listed + "false}]");
  EXPECT_EQ(run("acknowledge_local_message", {{"id", "run"}}), "MESSAGES_UNAVAILABLE");
}

}  // namespace korvane::application
