#include <gtest/gtest.h>

#include "desktop/application/commands/short_address_commands.hpp"
#include "desktop/application/commands/wallet_service_commands.hpp"
#include "foundation/concurrency/testing/settable_clock.hpp"
#include "foundation/values/json/json.hpp"

namespace korvane::application {
namespace {

// Runs a command without any service that it could ask, and returns its answer.
std::string answer(const std::optional<platform::Path>& data, const wallet::InstalledChain& chain,
                   std::string_view command, std::string_view arguments) {
  const SettableClock clock;
  wallet::ShortDirectory directory({.chain = chain, .clock = clock});
  CommandTable table;
  add_wallet_service_commands(table, data, chain);
  add_short_address_commands(table, directory);
  const auto reply = table.run(command, bytes_of(arguments), {});
  if (reply) return to_json(*reply);
  return reply.error().code.empty() ? "bare text" : reply.error().code;
}

TEST(NetworkCommands, SayWhatIsMissing) {
  const wallet::InstalledChain none = std::nullopt, broken = std::unexpected(CommandError{
                                                        "WALLET_NETWORK_CONFIGURATION", "why"});
  const std::string short_address = addresses::encode_short({{1}});
  const std::string look_up = R"({"shortAddress":")" + short_address + R"("})";
  const std::string publish = R"({"shortAddress":"a","fullAddress":"b","disclosed":false})";
  const struct {
    std::string_view command, arguments;
    std::string without_folder, without_network, with_broken_network;
  } cases[] = {
      {"wallet_endpoint", "{}", "WALLET_ENDPOINT_STORAGE", "WALLET_NETWORK_NOT_STARTED",
       "WALLET_NETWORK_CONFIGURATION"},
      {"wallet_set_endpoint", R"({"origin":"http://127.0.0.1:1"})", "WALLET_ENDPOINT_STORAGE",
       "WALLET_NETWORK_NOT_STARTED", "WALLET_NETWORK_NOT_STARTED"},
      {"wallet_probe_endpoint", "{}", "WALLET_ENDPOINT_STORAGE", "WALLET_NETWORK_NOT_STARTED",
       "WALLET_NETWORK_CONFIGURATION"},
      {"wallet_validate_recipient", R"({"recipient":"x"})", "WALLET_ENDPOINT_STORAGE",
       "WALLET_ENDPOINT_PROBE", "WALLET_NETWORK_CONFIGURATION"},
      {"wallet_mining_stats", "{}", "null", "null", "null"},
      {"wallet_lookup_short_address", look_up, "WALLET_UNAVAILABLE", "WALLET_UNAVAILABLE",
       "WALLET_NETWORK_CONFIGURATION"},
      {"wallet_lookup_short_address", R"({"shortAddress":"pe1"})", "WALLET_SHORT_ADDRESS_INVALID",
       "WALLET_SHORT_ADDRESS_INVALID", "WALLET_SHORT_ADDRESS_INVALID"},
      {"wallet_publish_short_address", publish, "DIRECTORY_DISCLOSURE_REQUIRED",
       "DIRECTORY_DISCLOSURE_REQUIRED", "DIRECTORY_DISCLOSURE_REQUIRED"},
      {"wallet_publish_short_address", R"({"shortAddress":"a"})", "bare text", "bare text",
       "bare text"},
      {"wallet_check_short_address_publication", look_up, "WALLET_UNAVAILABLE",
       "WALLET_UNAVAILABLE", "WALLET_NETWORK_CONFIGURATION"},
  };
  for (const auto& [command, arguments, without_folder, without_network, with_broken] : cases) {
    EXPECT_EQ(answer({}, none, command, arguments), without_folder) << command;
    EXPECT_EQ(answer("/data", none, command, arguments), without_network) << command;
    EXPECT_EQ(answer("/data", broken, command, arguments), with_broken) << command;
  }
}

}  // namespace
}  // namespace korvane::application
