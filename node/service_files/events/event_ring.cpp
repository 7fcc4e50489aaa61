#include "node/service_files/events/event_ring.hpp"

#include <fcntl.h>
#include <unistd.h>

#include <optional>

#include "foundation/values/errors/result.hpp"

namespace korvane::service_files {

namespace {

std::string name_of(std::uint64_t slot) {
  return "native-block-events-" + std::to_string(slot) + ".jsonl";
}

LogResult<system::Descriptor> open_slot(const system::PrivateDirectory& directory,
                                        std::uint64_t slot) {
  auto file = KORVANE_TRY(or_error(directory.open_entry(name_of(slot), O_RDWR | O_CREAT, 0600),
                                   std::string_view("native_event_log_open_failed")));
  const auto facts = KORVANE_TRY(or_error(system::facts_of(file.number()),
                                          std::string_view("native_event_log_metadata_failed")));
  if (facts.kind != system::FileKind::file) {
    return std::unexpected("native_event_log_shape_rejected");
  }
  if (!system::keeps_to(facts, system::FileKind::file, {system::Access::closed, false, true})) {
    return std::unexpected("native_event_log_permissions_rejected");
  }
  while (ftruncate(file.number(), 0) != 0) {
    if (errno != EINTR) return std::unexpected("native_event_log_reset_failed");
  }
  return file;
}

}  // namespace

LogResult<EventRing> EventRing::open(const std::string& path) {
  auto directory = KORVANE_TRY(
      or_error(system::PrivateDirectory::open(path, {system::Access::any, false, false}),
               std::string_view("native_event_log_open_failed")));
  std::optional<std::uint64_t> free;
  for (std::uint64_t slot = 0; slot < FILES; ++slot) {
    const auto facts = KORVANE_TRY(or_error(directory.facts(name_of(slot)),
                                            std::string_view("native_event_log_metadata_failed")));
    if (!facts && !free) free = slot;
    if (facts && (facts->kind != system::FileKind::file || facts->size > FILE_BYTES)) {
      return std::unexpected("native_event_existing_log_rejected");
    }
  }
  const std::uint64_t slot = free.value_or(0);
  auto file = KORVANE_TRY(open_slot(directory, slot));
  return EventRing(std::move(directory), slot, std::move(file), !free);
}

LogResult<> EventRing::append(std::string_view line) {
  if (line.size() > FILE_BYTES) return std::unexpected("native_event_record_limit");
  const auto facts = KORVANE_TRY(or_error(system::facts_of(file_.number()),
                                          std::string_view("native_event_log_metadata_failed")));
  if (facts.size != written_) return std::unexpected("native_event_log_changed");
  if (written_ + line.size() > FILE_BYTES) {
    const std::uint64_t next = (slot_ + 1) % FILES;
    file_ = KORVANE_TRY(open_slot(directory_, next));
    slot_ = next;
    written_ = 0;
    ++rollovers_;
  }
  if (!system::write_all(file_.number(), bytes_of(line)) || !system::flush(file_.number())) {
    return std::unexpected("native_event_log_write_failed");
  }
  written_ += line.size();
  return {};
}

}  // namespace korvane::service_files
