#include "node/local_services/sockets/lookup.hpp"

#include "foundation/values/bytes/writer.hpp"

namespace korvane::local_services {

using namespace std::chrono_literals;
using recipient_directory::Replica;
using system::Stream;

namespace {

constexpr std::uint8_t VERSION = 3;

Bytes answer_for(const std::variant<Replica::Found, Replica::Missing>& result) {
  if (const auto* const missing = std::get_if<Replica::Missing>(&result)) {
    return {VERSION, static_cast<std::uint8_t>(*missing), 0, 0};
  }
  const auto& [record, sources] = std::get<Replica::Found>(result);
  const bool most = sources == recipient_directory::MOST_SOURCES;
  ByteWriter answer(4 + record.size());
  answer.u8(VERSION).u8(0).u8(narrow<std::uint8_t>(sources)).u8(most ? 1 : 0).bytes(record);
  return std::move(answer).take();
}

IoResult<> answer(const Stream& stream, Replica& directory, const Deadline& deadline) {
  std::array<std::uint8_t, 33> question{};
  KORVANE_TRY(stream.read_exactly(question, deadline));
  if (question[0] != VERSION) return {};
  const Id fingerprint = fixed_bytes(ByteView(question).last<32>());
  return stream.write(answer_for(directory.lookup(fingerprint)), deadline);
}

}  // namespace

Result<Thread> answer_lookups(const std::string& path, Replica& directory,
                              const Cancellation& stop) {
  auto socket = KORVANE_TRY(BoundSocket::bind(path));
  auto listen = [socket = std::move(socket), &directory, stop] {
    socket.serve_until(stop, [&](const Stream& stream) {
      std::ignore = answer(stream, directory, Deadline(250ms, stop));
    });
  };
  return or_text(start_thread("zer2-directory-lookup", 0, std::move(listen)),
                 "directory lookup worker unavailable");
}

}  // namespace korvane::local_services
