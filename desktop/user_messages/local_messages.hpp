#pragma once

#include <optional>

#include "desktop/platform/notifier.hpp"
#include "desktop/platform/window.hpp"
#include "desktop/user_messages/notice_store.hpp"
#include "foundation/concurrency/time/clock.hpp"

namespace korvane::user_messages {

// Notices that wait for the user until he has read them. Any thread may call.
class LocalMessages {
 public:
  // All of it outlives this.
  struct Services {
    std::optional<platform::Path> data_directory;  // the application's
    platform::Keychain& keychain;
    platform::Notifier& notifier;
    const platform::Window& window;
    const Clock& clock;
  };

  explicit LocalMessages(const Services& services) : services_(services) {}

  // Keeps a notice, once for each source and kind, and points the user to it unless he has the
  // window before him. Only news are kept.
  CommandResult<> publish(std::string_view source, Kind kind,
                          const Cancellation& cancellation = {}) const;
  // Newest first.
  CommandResult<std::vector<Notice>> list(const Cancellation& cancellation = {}) const;
  // Marks one as read.
  CommandResult<> acknowledge(std::string_view id, const Cancellation& cancellation = {}) const;

 private:
  CommandResult<NoticeStore> storage() const;

  Services services_;
};

}  // namespace korvane::user_messages
