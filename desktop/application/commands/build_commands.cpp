#include "desktop/application/commands/build_commands.hpp"

#include <utility>

namespace korvane::application {

void add_build_commands(CommandTable& table, const BuildInfo& build) {
  const auto add = [&table](std::string name, JsonValue answer) {
    table.add(std::move(name), {[answer = std::move(answer)](
                                    const Arguments&, const Cancellation&) { return answer; },
                                false});
  };
  add("about_build", JsonObject{{"version", build.version},
                                {"buildEpoch", build.epoch},
                                {"publicTestnet", build.public_testnet},
                                {"launchEdition", build.launch_edition},
                                {"developmentChain", build.development_chain}});
  add("online_recovery_available", false);
  add("wallet_backup_restore_available", true);
  // There is nothing to refresh: addresses are looked up when they are needed.
  add("wallet_refresh_directory", nullptr);
}

}  // namespace korvane::application
