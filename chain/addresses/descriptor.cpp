#include "chain/addresses/descriptor.hpp"

#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::addresses {
namespace {

const crypto::HashContext DIGEST("pelmira recipient descriptor v2");
const crypto::HashContext LEGACY_DIGEST("pelmira recipient descriptor devnet v0");

constexpr std::uint8_t DESCRIPTOR_VERSION = 2;
constexpr std::uint8_t LEGACY_VERSION = 0;

Id digest(const crypto::HashContext& context, ByteView bytes) {
  std::uint8_t size[8];
  store_le(size, std::uint64_t{bytes.size()});
  return context.hash({size, bytes});
}

Bytes v2_bytes(bool test_network, const Id& genesis, const AddressBytes& address) {
  ByteWriter writer(Descriptor::BYTES);
  writer.u8(DESCRIPTOR_VERSION).u8(test_network ? 1 : 0).bytes(genesis).bytes(address);
  return std::move(writer).take();
}

bool is_valid_legacy_recipient(std::span<const std::uint8_t, 32 + 1184> recipient) {
  for (std::size_t i = 0; i < 32; i += 4) {
    if (!stark::Field::from_canonical(load_le<std::uint32_t>(recipient.data() + i))) return false;
  }
  return crypto::ml_kem_key_is_sound(fixed_bytes(recipient.subspan<32>()));
}

}  // namespace

Result<Descriptor> Descriptor::decode(ByteView bytes) {
  if (bytes.size() == BYTES && bytes[0] == DESCRIPTOR_VERSION) {
    const auto address = fixed_bytes(bytes.subspan<34, AddressBytes::size()>());
    KORVANE_TRY(or_text(validate(address), "Invalid v2 recipient."));
  } else if (bytes.size() == LEGACY_BYTES && bytes[0] == LEGACY_VERSION) {
    if (!is_valid_legacy_recipient(bytes.subspan<34, 32 + 1184>())) {
      return fail("Invalid legacy recipient.");
    }
  } else {
    return fail("Invalid descriptor version or length.");
  }
  if (bytes[1] > 1) return fail("Invalid descriptor network.");
  return Descriptor(bytes);
}

Result<Descriptor> Descriptor::new_v2(bool test_network, const Id& genesis,
                                      const AddressBytes& address) {
  return decode(v2_bytes(test_network, genesis, address));
}

Id Descriptor::genesis() const { return fixed_bytes(ByteView(bytes_).subspan<2, 32>()); }

Result<AddressBytes> Descriptor::native_recipient() const {
  if (bytes_[0] != DESCRIPTOR_VERSION)
    return fail("Legacy descriptor cannot receive native payments.");
  return fixed_bytes(ByteView(bytes_).subspan<34, AddressBytes::size()>());
}

ShortAddress Descriptor::short_address() const {
  return {test_network(), digest(bytes_[0] == DESCRIPTOR_VERSION ? DIGEST : LEGACY_DIGEST, bytes_)};
}

Id descriptor_digest(const Id& genesis, const AddressBytes& address) {
  return digest(DIGEST, v2_bytes(false, genesis, address));
}

}  // namespace korvane::addresses
