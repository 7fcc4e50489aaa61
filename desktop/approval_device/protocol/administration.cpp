#include "desktop/approval_device/protocol/administration.hpp"

#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::approval_device {

Bytes administration_transcript(std::string_view kind, const Id& binding, ByteView message) {
  ByteWriter out;
  out.text("KR-OWNER-ADMIN-v1").u8(static_cast<std::uint8_t>(kind.size())).text(kind);
  out.bytes(binding).bytes(message);
  return std::move(out).take();
}

Id command_digest(ByteView message) {
  return crypto::sha256({bytes_of("KR-OWNER-ADMIN-COMMAND-v1"), message});
}

std::optional<SignedMessage> split_signature(ByteView bytes) {
  constexpr std::size_t size = crypto::MlDsaSignature::size();
  if (bytes.size() < size) return std::nullopt;
  return SignedMessage{bytes.first(bytes.size() - size), fixed_bytes<size>(bytes.last<size>())};
}

}  // namespace korvane::approval_device
