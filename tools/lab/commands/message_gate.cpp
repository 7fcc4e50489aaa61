#include "tools/lab/commands/message_gate.hpp"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <fstream>

#include "foundation/values/bytes/bytes.hpp"

namespace korvane::lab {
namespace {

using std::filesystem::path;

constexpr const char* NUMBER_FILE = "message-gate";
constexpr const char* HOLDING_FILE = "message-gate-holds";

// Returns the length of the first message that was read. Another message can follow it only if it
// is of the kind 'M' or 'C': after any other, the worker waits or ends.
std::size_t length_of_first(ByteView messages) {
  if (messages[0] == 'M') return std::min<std::size_t>(69, messages.size());
  if (messages[0] == 'C') return std::min<std::size_t>(57, messages.size());
  return messages.size();
}

}  // namespace

MessageGate::MessageGate(const path& data) {
  std::ifstream file(data / NUMBER_FILE);
  std::size_t closed_at = 0;
  std::array<int, 2> ends{};
  if (!(file >> closed_at) || pipe2(ends.data(), O_CLOEXEC) != 0) return;
  messages_ = system::Descriptor(ends[0]);
  application_ = system::Descriptor(fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 3));
  dup2(ends[1], STDOUT_FILENO);
  close(ends[1]);
  auto thread = start_thread("gate", 0, [=, this] { pass_on(data, closed_at); });
  if (thread) thread_ = *std::move(thread);
}

MessageGate::~MessageGate() {
  if (thread_) close(STDOUT_FILENO);  // ends the thread once it has passed on all messages
}

void MessageGate::pass_on(const path& data, std::size_t closed_at) {
  std::array<std::uint8_t, 65536> buffer{};
  bool reply = false;
  for (std::size_t number = 0;;) {
    const auto count = read(messages_.number(), buffer.data(), buffer.size());
    if (count <= 0) return;
    ByteView left = ByteView(buffer).first(static_cast<std::size_t>(count));
    while (!left.empty()) {
      if (!reply && number++ == closed_at) {
        std::ofstream(data / HOLDING_FILE) << "held";
        pause();  // until the lock kills this process
      }
      reply = reply || left[0] == 'D';
      const std::size_t length = reply ? left.size() : length_of_first(left);
      if (!system::write_all(application_.number(), left.first(length))) return;
      left = left.subspan(length);
    }
  }
}

void MessageGate::hold_back(const path& data, std::size_t message) {
  remove(data);
  std::ofstream(data / NUMBER_FILE) << message;
}

bool MessageGate::is_holding(const path& data) { return exists(data / HOLDING_FILE); }

void MessageGate::remove(const path& data) {
  std::filesystem::remove(data / NUMBER_FILE);
  std::filesystem::remove(data / HOLDING_FILE);
}

}  // namespace korvane::lab
