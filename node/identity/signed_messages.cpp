#include "node/identity/signed_messages.hpp"

#include "foundation/values/bytes/writer.hpp"

namespace korvane::identity {

Bytes labelled(std::string_view label, std::initializer_list<ByteView> parts) {
  ByteWriter writer(label.size() + 1 + Descriptor::HEAD_SIZE);
  writer.text(label).u8(0);
  for (const auto part : parts) writer.bytes(part);
  return std::move(writer).take();
}

Bytes descriptor_message(ByteView head) {
  return labelled("pelmira native peer identity descriptor v1", {head});
}

Bytes storage_checkpoint_message(const PeerBinding& binding, const Id& digest) {
  return labelled("pelmira locally verified storage checkpoint v1", {binding, digest});
}

}  // namespace korvane::identity
