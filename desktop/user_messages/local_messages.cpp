#include "desktop/user_messages/local_messages.hpp"

#include <algorithm>
#include <ranges>

#include "desktop/safes/session/uuid.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::user_messages {

CommandResult<> LocalMessages::publish(std::string_view source, Kind kind,
                                       const Cancellation& cancellation) const {
  if (!is_news(kind)) return {};
  const NoticeStore store = KORVANE_TRY(storage());
  const std::uint64_t now = services_.clock.unix_seconds();
  if (now == 0) return messages_unavailable();
  bool added = false;
  const auto add = [&](std::vector<StoredNotice>& items) -> CommandResult<bool> {
    if (source.empty() || source.size() > MOST_SOURCE) return messages_unavailable();
    const auto same = [&](const StoredNotice& item) {
      return item.source == source && item.notice.kind == kind;
    };
    if (std::ranges::any_of(items, same)) return false;
    if (items.size() >= MOST_NOTICES) {
      const auto read = [](const StoredNotice& item) { return !item.notice.unread; };
      const auto oldest = std::ranges::find_if(items, read);
      if (oldest == items.end()) return messages_unavailable();
      items.erase(oldest);
    }
    auto id = safes::random_uuid();
    if (!id) return messages_unavailable();
    items.push_back({std::string(source), {*std::move(id), kind, now, true}});
    added = true;
    return true;
  };
  KORVANE_TRY(store.transaction(true, add, cancellation));
  if (added && !services_.window.in_front()) {
    services_.notifier.show("Korvane", "A new message is available in Korvane.");
  }
  return {};
}

CommandResult<std::vector<Notice>> LocalMessages::list(const Cancellation& cancellation) const {
  const NoticeStore store = KORVANE_TRY(storage());
  std::vector<Notice> notices;
  const auto look = [&](const std::vector<StoredNotice>& items) -> CommandResult<bool> {
    for (const StoredNotice& item : items | std::views::reverse) {
      if (is_news(item.notice.kind)) notices.push_back(item.notice);
    }
    return false;
  };
  KORVANE_TRY(store.transaction(false, look, cancellation));
  return notices;
}

CommandResult<> LocalMessages::acknowledge(std::string_view id,
                                           const Cancellation& cancellation) const {
  const NoticeStore store = KORVANE_TRY(storage());
  if (!safes::uuid_from_text(id)) return messages_unavailable();
  const auto mark = [&](std::vector<StoredNotice>& items) -> CommandResult<bool> {
    const auto found = std::ranges::find_if(items, [&](const StoredNotice& item) {
      return item.notice.id == id && is_news(item.notice.kind);
    });
    if (found == items.end()) return messages_unavailable();
    return std::exchange(found->notice.unread, false);
  };
  return store.transaction(false, mark, cancellation);
}

CommandResult<NoticeStore> LocalMessages::storage() const {
  if (!services_.data_directory) return messages_unavailable();
  return NoticeStore(*services_.data_directory / "messages", services_.keychain);
}

}  // namespace korvane::user_messages
