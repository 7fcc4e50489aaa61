#include "chain/addresses/recipient_directory.hpp"

#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::addresses {
namespace {

const crypto::HashContext SNAPSHOT("pelmira recipient directory snapshot v1");

}  // namespace

Result<> Directory::insert_expected(const ShortAddress& expected, ByteView descriptor) {
  Descriptor decoded = KORVANE_TRY(Descriptor::decode(descriptor));
  if (expected.test_network != test_network_ || decoded.genesis() != genesis_ ||
      decoded.short_address() != expected) {
    return fail("Descriptor does not match this destination or chain.");
  }
  const auto held = descriptors_.find(expected.digest);
  if (held != descriptors_.end()) {
    if (held->second != decoded) return fail("Conflicting directory descriptor.");
    return {};
  }
  if (descriptors_.size() >= CAPACITY) return fail("Recipient directory is full.");
  descriptors_.emplace(expected.digest, std::move(decoded));
  return {};
}

Result<AddressBytes> Directory::resolve_native(std::string_view short_address) const {
  const ShortAddress parsed = KORVANE_TRY(ShortAddress::parse(short_address));
  if (parsed.test_network != test_network_) return fail("Wrong address network.");
  const auto held = descriptors_.find(parsed.digest);
  if (held == descriptors_.end()) {
    return fail("Recipient address has not been published or is not available locally.");
  }
  return held->second.native_recipient();
}

Directory::Snapshot Directory::snapshot() const {
  ByteWriter begin;
  begin.u8(test_network_ ? 1 : 0).bytes(genesis_).u64(descriptors_.size());
  crypto::Hasher hasher = SNAPSHOT.start();
  hasher.update(begin.view());
  for (const auto& [digest, descriptor] : descriptors_) hasher.update(digest);
  return {hasher.finish(), descriptors_.size()};
}

}  // namespace korvane::addresses
