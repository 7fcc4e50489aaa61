#pragma once

#include <map>
#include <mutex>
#include <string>

#include "desktop/application/commands/command_table.hpp"
#include "desktop/application/start/threads.hpp"
#include "desktop/platform/window.hpp"

namespace korvane::application {

// Takes the calls of the page to the commands, and their answers back. The page gets an object with
// either "value" or "error"; an error is an object with code and message, or a bare text.
class Router {
 public:
  // The table is complete before the first call, and outlives this.
  Router(const CommandTable& commands, bool standard_vaults_only)
      : commands_(commands), standard_vaults_only_(standard_vaults_only) {}

  // On the window's thread. Commands that wait get a thread of their own.
  void call(platform::CommandCall call);
  // The page has gone. Commands that run see that they are cancelled.
  void cancel();
  // Whether the page has asked for events of this name. From any thread.
  bool is_heard(const std::string& event) const;

 private:
  CommandResult<JsonValue> listen(const platform::CommandCall& call);

  const CommandTable& commands_;
  const bool standard_vaults_only_;
  Cancellation page_;
  mutable std::mutex mutex_;
  std::map<std::string, int, std::less<>> listeners_;  // by event
  RunningThreads running_;
};

}  // namespace korvane::application
