#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "desktop/wallet/channel/session_material.hpp"
#include "foundation/system/sockets/stream.hpp"
#include "foundation/values/bytes/secret.hpp"
#include "foundation/values/errors/io_error.hpp"

namespace korvane::wallet {

// What the worker says begins with one of these bytes. It waits for an answer, a text, after each
// question.
enum class Tag : std::uint8_t {
  progress = 'C',      // 56 bytes, `Progress`
  keychain = 'K',      // 1 byte: 1 once it is slow to answer, 0 when it has answered
  material = 'M',      // 68 bytes
  reply = 'D',         // JSON up to the end: the last one
  allowed = 'Y',       // may the wallet still be used?        "allow"
  payment = 'T',       // text: does the user confirm it?      "confirmed"
  recipient = 'J',     // text: was his short address checked? "verified", or why not
  queue = 'Q',         // text: send what another computer left? "send" or "leave"
  replace = 'X',       // may another wallet take the place?   "confirmed"
  backup = 'B',        // 3 places and the words, as text      the three words
  password = 'U',      // of the wallet                        the password
  new_password = 'P',  //                                      the password
  words = 'R',         // of the wallet                        the 24 words
};

// How far a scan is.
struct Progress {
  std::uint64_t done = 0;
  std::uint64_t all = 0;
  // A payment that was found meanwhile. No height: there is none.
  std::uint64_t height = 0;
  Id payment;

  static constexpr std::size_t BYTES = 56;
};

// One end of the way between the application and a worker. Numbers are big-endian. Nobody waits in
// vain: when the other process ends, or is killed because the wallet is locked, so does the stream.
// Hence there are no limits of time; the user may take as long as he likes.
class Channel {
 public:
  static constexpr std::size_t MOST_TEXT = 4096;

  Channel(system::Stream input, system::Stream output)
      : input_(std::move(input)), output_(std::move(output)) {}
  // Of the worker: its standard streams.
  static IoResult<Channel> of_this_process();

  IoResult<std::uint8_t> read_tag() const;
  IoResult<> read(std::span<std::uint8_t> out) const;
  // A text with its length, of 2 bytes. Nothing if it is empty: the other side has declined.
  IoResult<std::optional<SecretBytes>> read_text() const;
  IoResult<SessionMaterial> read_material() const;
  IoResult<Progress> read_progress() const;
  // Up to the end of the stream.
  IoResult<SecretBytes> read_reply(std::size_t most) const;

  // Whole messages; without a tag they are what the application says.
  IoResult<> write(Tag tag, ByteView body = {}) const;
  IoResult<> write_text(std::string_view text) const;
  IoResult<> write_text(Tag tag, ByteView head, std::string_view text) const;
  IoResult<> write_material(const SessionMaterial& material) const;
  IoResult<> write_material(Tag tag, const SessionMaterial& material) const;
  IoResult<> write_progress(const Progress& progress) const;

 private:
  IoResult<> send(ByteView bytes) const;

  system::Stream input_;
  system::Stream output_;
};

}  // namespace korvane::wallet
