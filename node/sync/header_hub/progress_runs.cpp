#include "node/sync/header_hub/progress_runs.hpp"

#include <fstream>

#include "foundation/crypto/hashing/sha2.hpp"

namespace korvane::sync::progress_runs {

void Recorder::publish(const Record& record) {
  const std::lock_guard lock(mutex_);
  if (current_ == record) return;
  if (record.sequence > highest_) {
    current_ = record;
    highest_ = record.sequence;
  } else {
    current_.reset();
  }
}

std::optional<Record> Recorder::token(std::uint64_t height, const U512& work) const {
  const std::lock_guard lock(mutex_);
  if (!current_ || !current_->open || work <= current_->work) return std::nullopt;
  const std::uint64_t own = current_->tip.height;
  if (height != own && height != own + 1) return std::nullopt;
  return current_;
}

JsonValue Recorder::snapshot() const {
  if (!boot_identity_) return nullptr;
  return JsonObject{
      {"boot_id_sha256", *boot_identity_},
      {"clock", "linux_clock_monotonic"},
      {"dropped_records", 0u},
      {"retained_from_sequence", 0u},
      {"runs", JsonArray{}},
      {"sequence", 0u},
      {"version", 1u},
  };
}

std::optional<std::string> Recorder::read_boot_identity() {
  std::ifstream file("/proc/sys/kernel/random/boot_id");
  std::string text;
  if (!std::getline(file, text) || text.empty()) return std::nullopt;
  return to_hex(crypto::sha256(bytes_of(text)));
}

}  // namespace korvane::sync::progress_runs
