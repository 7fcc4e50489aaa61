#include "desktop/platform_linux/notifier.hpp"

#include <gio/gio.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>

namespace korvane::platform_linux {
namespace {

void on_call(GDBusConnection*, const char*, const char*, const char*, const char*,
             GVariant* arguments, GDBusMethodInvocation* call, void* seen) {
  char* const text = g_variant_print(arguments, FALSE);
  *static_cast<std::string*>(seen) = text;
  g_free(text);
  g_dbus_method_invocation_return_value(call, g_variant_new("(u)", 1));
}

// Plays the desktop's notification service, and returns the arguments of the first call.
std::string told_to_the_desktop() {
  GDBusConnection* const bus = g_dbus_connection_new_for_address_sync(
      std::getenv("DBUS_SESSION_BUS_ADDRESS"),
      static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                        G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
      nullptr, nullptr, nullptr);
  constexpr const char* DESCRIPTION =
      "<node><interface name='org.freedesktop.Notifications'><method name='Notify'>"
      "<arg type='s' direction='in'/><arg type='u' direction='in'/><arg type='s' direction='in'/>"
      "<arg type='s' direction='in'/><arg type='s' direction='in'/><arg type='as' direction='in'/>"
      "<arg type='a{sv}' direction='in'/><arg type='i' direction='in'/>"
      "<arg type='u' direction='out'/></method></interface></node>";
  GDBusNodeInfo* const node = g_dbus_node_info_new_for_xml(DESCRIPTION, nullptr);
  static const GDBusInterfaceVTable functions{on_call, nullptr, nullptr, {}};
  std::string seen;
  g_dbus_connection_register_object(bus, "/org/freedesktop/Notifications", node->interfaces[0],
                                    &functions, &seen, nullptr, nullptr);
  g_dbus_node_info_unref(node);
  bool named = false;
  g_bus_own_name_on_connection(
      bus, "org.freedesktop.Notifications", G_BUS_NAME_OWNER_FLAGS_NONE,
      [](GDBusConnection*, const char*, void* flag) { *static_cast<bool*>(flag) = true; }, nullptr,
      &named, nullptr);
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  for (bool shown = false; seen.empty() && std::chrono::steady_clock::now() < end;) {
    if (named && !std::exchange(shown, named)) Notifier().show("Korvane", "It's news");
    if (g_main_context_iteration(nullptr, FALSE) == FALSE) usleep(1000);
  }
  return seen;
}

}  // namespace

// Starts this test program again, on a D-Bus of its own.
TEST(Notifier, TellsTheDesktop) {
  if (std::getenv("KORVANE_TEST_NOTIFIER") != nullptr) {
    EXPECT_EQ(told_to_the_desktop(), "('Korvane', 0, '', 'Korvane', \"It's news\", [], {}, -1)");
    return;
  }
  const std::string self = std::filesystem::read_symlink("/proc/self/exe");
  const std::string run = "KORVANE_TEST_NOTIFIER=1 timeout 300 dbus-run-session -- " + self +
                          " --gtest_filter=Notifier.*";
  EXPECT_EQ(WEXITSTATUS(std::system(run.c_str())), 0);
}

}  // namespace korvane::platform_linux
