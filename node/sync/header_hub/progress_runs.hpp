#pragma once

#include <mutex>
#include <optional>
#include <string>

#include "foundation/values/json/value.hpp"
#include "foundation/values/numbers/wide.hpp"
#include "node/peers/messages/control_messages.hpp"

// How fast the node comes up to a heavier chain, for its status.
namespace korvane::sync::progress_runs {

// Our chain at one moment. `open` says that downloads count as progress.
struct Record {
  std::uint64_t sequence = 0;
  peers::BlockPosition tip;
  U512 work;
  bool open = false;

  bool operator==(const Record&) const = default;
};

class Recorder {
 public:
  // `boot_identity` names the time that its clock counts from; nothing: there is no report.
  explicit Recorder(std::optional<std::string> boot_identity = read_boot_identity())
      : boot_identity_(std::move(boot_identity)) {}

  // An older record than the last one leaves none in force.
  void publish(const Record& record);
  // What a download of this block is measured against: only the next block, or one in place of our
  // newest, can bring the chain forward.
  std::optional<Record> token(std::uint64_t height, const U512& work) const;
  JsonValue snapshot() const;

  // A hash of what Linux calls this start of the machine.
  static std::optional<std::string> read_boot_identity();

 private:
  const std::optional<std::string> boot_identity_;
  mutable std::mutex mutex_;  // around the rest
  std::optional<Record> current_;
  std::uint64_t highest_ = 0;
};

}  // namespace korvane::sync::progress_runs
