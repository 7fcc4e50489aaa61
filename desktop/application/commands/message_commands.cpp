#include "desktop/application/commands/message_commands.hpp"

namespace korvane::application {

void add_message_commands(CommandTable& table, const user_messages::LocalMessages& messages) {
  table.add(
      "local_messages",
      {[&messages](const Arguments&, const Cancellation& cancellation) -> CommandResult<JsonValue> {
        JsonArray notices;
        for (const auto& notice : KORVANE_TRY(messages.list(cancellation))) {
          notices.push_back(notice.to_json());
        }
        return notices;
      }});
  table.add("acknowledge_local_message",
            {[&messages](const Arguments& arguments,
                         const Cancellation& cancellation) -> CommandResult<JsonValue> {
              const std::string id = KORVANE_TRY(arguments.text("id"));
              KORVANE_TRY(messages.acknowledge(id, cancellation));
              return JsonValue();
            }});
}

}  // namespace korvane::application
