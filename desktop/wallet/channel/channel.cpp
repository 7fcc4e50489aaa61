#include "desktop/wallet/channel/channel.hpp"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <utility>

#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/bytes/utf8.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::wallet {
namespace {

const Deadline& no_limit() {
  static const Deadline none(std::chrono::nanoseconds::max());
  return none;
}

std::unexpected<IoError> invalid(std::string text) {
  return io_fail(IoError::Kind::invalid_data, std::move(text));
}

IoResult<system::Stream> own_stream(int standard) {
  system::Descriptor copy(fcntl(standard, F_DUPFD_CLOEXEC, 3));
  if (!copy) return io_fail(IoError::Kind::other, "a standard stream is missing");
  return system::Stream::adopt(std::move(copy));
}

void put(SecretWriter& message, const SessionMaterial& material) {
  message.bytes(material.scope).u32_be(material.account).bytes(material.secret.view());
}

}  // namespace

IoResult<Channel> Channel::of_this_process() {
  auto input = KORVANE_TRY(own_stream(STDIN_FILENO));
  auto output = KORVANE_TRY(own_stream(STDOUT_FILENO));
  return Channel(std::move(input), std::move(output));
}

IoResult<> Channel::read(std::span<std::uint8_t> out) const {
  return input_.read_exactly(out, no_limit());
}

IoResult<std::uint8_t> Channel::read_tag() const {
  std::uint8_t tag = 0;
  KORVANE_TRY(read({&tag, 1}));
  return tag;
}

IoResult<std::optional<SecretBytes>> Channel::read_text() const {
  std::array<std::uint8_t, 2> length{};
  KORVANE_TRY(read(length));
  const std::size_t size = load_be<std::uint16_t>(length.data());
  if (size == 0) return std::nullopt;
  if (size > MOST_TEXT) return invalid("a text is too long");
  SecretBytes text(size);
  KORVANE_TRY(read({text.data(), text.size()}));
  if (!is_utf8(text)) return invalid("a text is not in UTF-8");
  return text;
}

IoResult<SessionMaterial> Channel::read_material() const {
  SecretArray<68> bytes;
  KORVANE_TRY(read(bytes.view()));
  const auto all = std::as_const(bytes).view();
  return SessionMaterial{fixed_bytes(all.first<32>()), load_be<std::uint32_t>(all.data() + 32),
                         SecretArray<32>(all.last<32>())};
}

IoResult<Progress> Channel::read_progress() const {
  std::array<std::uint8_t, Progress::BYTES> bytes{};
  KORVANE_TRY(read(bytes));
  return Progress{load_be<std::uint64_t>(bytes.data()), load_be<std::uint64_t>(bytes.data() + 8),
                  load_be<std::uint64_t>(bytes.data() + 16),
                  fixed_bytes(std::span<const std::uint8_t, Progress::BYTES>(bytes).last<32>())};
}

IoResult<SecretBytes> Channel::read_reply(std::size_t most) const {
  SecretBytes reply;
  std::array<std::uint8_t, 16384> part{};
  for (;;) {
    const std::size_t room = std::min(part.size(), most + 1 - reply.size());
    const std::size_t count =
        KORVANE_TRY(input_.read_some(std::span(part).first(room), no_limit()));
    if (count == 0) break;
    reply.append(ByteView(part).first(count));
    wipe(std::span(part).first(count));
    if (reply.size() > most) return invalid("the reply is too long");
  }
  return reply;
}

IoResult<> Channel::send(ByteView bytes) const { return output_.write(bytes, no_limit()); }

IoResult<> Channel::write(Tag tag, ByteView body) const {
  SecretWriter message(1 + body.size());
  return send(message.u8(std::to_underlying(tag)).bytes(body).view());
}

IoResult<> Channel::write_text(std::string_view text) const {
  if (text.size() > MOST_TEXT) return invalid("a text is too long");
  SecretWriter message(2 + text.size());
  return send(message.u16_be(static_cast<std::uint16_t>(text.size())).text(text).view());
}

IoResult<> Channel::write_text(Tag tag, ByteView head, std::string_view text) const {
  if (text.size() > MOST_TEXT) return invalid("a text is too long");
  SecretWriter message(3 + head.size() + text.size());
  message.u8(std::to_underlying(tag)).bytes(head);
  return send(message.u16_be(static_cast<std::uint16_t>(text.size())).text(text).view());
}

IoResult<> Channel::write_material(const SessionMaterial& material) const {
  SecretWriter message(68);
  put(message, material);
  return send(message.view());
}

IoResult<> Channel::write_material(Tag tag, const SessionMaterial& material) const {
  SecretWriter message(69);
  message.u8(std::to_underlying(tag));
  put(message, material);
  return send(message.view());
}

IoResult<> Channel::write_progress(const Progress& progress) const {
  SecretWriter message(1 + Progress::BYTES);
  message.u8(std::to_underlying(Tag::progress)).u64_be(progress.done).u64_be(progress.all);
  return send(message.u64_be(progress.height).bytes(progress.payment).view());
}

}  // namespace korvane::wallet
