#include "desktop/application/start/router.hpp"

#include <fmt/format.h>

#include <memory>
#include <utility>

#include "desktop/application/start/permissions.hpp"
#include "foundation/values/json/json.hpp"

namespace korvane::application {
namespace {

std::string to_answer(const CommandResult<JsonValue>& result) {
  if (result) return to_json(JsonObject{{"value", *result}});
  const CommandError& error = result.error();
  if (error.code.empty()) return to_json(JsonObject{{"error", error.message}});
  return to_json(
      JsonObject{{"error", JsonObject{{"code", error.code}, {"message", error.message}}}});
}

std::unexpected<CommandError> refuse(std::string text) {
  return std::unexpected(CommandError{"", std::move(text)});
}

}  // namespace

void Router::call(platform::CommandCall call) {
  if (!is_granted(call.name)) {
    return call.reply(to_answer(refuse(fmt::format("Command {} not allowed by ACL", call.name))));
  }
  if (standard_vaults_only_ && needs_other_vaults(call.name)) {
    return call.reply(to_answer(std::unexpected(
        CommandError{"VAULT_TYPE_UNAVAILABLE", "This version supports only standard vaults."})));
  }
  if (call.name.starts_with("plugin:event|")) return call.reply(to_answer(listen(call)));

  const Command* const command = commands_.find(call.name);
  if (command == nullptr || !command->waits) {
    return call.reply(to_answer(commands_.run(call.name, call.arguments, page_)));
  }
  const auto shared = std::make_shared<platform::CommandCall>(std::move(call));
  const auto started = running_.start(shared->name, [this, shared, page = page_] {
    shared->reply(to_answer(commands_.run(shared->name, shared->arguments, page)));
  });
  if (!started) shared->reply(to_answer(refuse("Too many commands are running.")));
}

void Router::cancel() {
  std::exchange(page_, Cancellation()).cancel();
  const std::lock_guard held(mutex_);
  listeners_.clear();
}

bool Router::has_listener(const std::string& event) const {
  const std::lock_guard held(mutex_);
  return listeners_.contains(event);
}

CommandResult<JsonValue> Router::listen(const platform::CommandCall& call) {
  const Arguments arguments = KORVANE_TRY(Arguments::parse(call.name, call.arguments));
  const std::string event = KORVANE_TRY(arguments.text("event"));
  const std::lock_guard held(mutex_);
  if (call.name == "plugin:event|listen") {
    ++listeners_[event];
  } else if (const auto found = listeners_.find(event);
             found != listeners_.end() && --found->second == 0) {
    listeners_.erase(found);
  }
  return JsonValue();
}

}  // namespace korvane::application
