#include <cstdlib>

#include "node/identity/testing/known_identities.hpp"
#include "node/peers/channel/certificate.hpp"
#include "node/peers/channel/control_frame.hpp"

// The first byte of the input chooses the decoder. What a decoder accepts must encode to the same
// bytes.
namespace korvane::peers {

namespace {

constexpr std::uint64_t NOW = 1'800'000'000;

void must(bool holds) {
  if (!holds) std::abort();
}

// A sound certificate with some bytes replaced; only the whole one passes.
void certificate(ByteView input) {
  static const auto identity = identity::test_identity(1);
  static const Bytes sound = make_certificate(identity.ed25519_key(), NOW).value();
  const auto accepted = [](ByteView bytes) {
    return certificate_is_sound(bytes, identity.ed25519_key().public_key(), NOW);
  };
  must(!accepted(input));
  if (input.empty()) return;
  Bytes bytes = sound;
  for (std::size_t i = 1; i < input.size(); ++i) bytes[(input[0] + i) % bytes.size()] = input[i];
  must(accepted(bytes) == (bytes == sound));
}

void control_header(ByteView input) {
  if (input.size() < ControlHeader::SIZE) return;
  const auto bytes = fixed_bytes<ControlHeader::SIZE>(input.first<ControlHeader::SIZE>());
  const auto header = ControlHeader::decode(bytes, identity::test_binding());
  must(!header || header->encode(identity::test_binding()) == bytes);
}

void session_hello(ByteView input) {
  if (input.size() < SessionHello::SIZE) return;
  const auto bytes = fixed_bytes<SessionHello::SIZE>(input.first<SessionHello::SIZE>());
  const auto kind = SessionHello::decode(bytes, identity::test_binding());
  must(!kind || SessionHello::encode(identity::test_binding(), *kind) == bytes);
}

constexpr void (*DECODERS[])(ByteView) = {certificate, control_header, session_hello};

}  // namespace

}  // namespace korvane::peers

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace korvane;
  if (size == 0) return 0;
  peers::DECODERS[data[0] % std::size(peers::DECODERS)](ByteView(data, size).subspan(1));
  return 0;
}
