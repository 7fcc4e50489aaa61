#include "chain/stark/testing/sample_profile.hpp"

#include <numeric>
#include <string_view>

#include "foundation/values/bytes/writer.hpp"

namespace korvane::stark {
namespace {

Id numbers_from_zero() {
  Id id;
  std::iota(id.bytes.begin(), id.bytes.end(), std::uint8_t{0});
  return id;
}

std::shared_ptr<const LeafHash> leaf_hash() {
  ByteWriter header;
  header.text("PELMIRA-NATIVE-INPUT-LEAF").u8(0).u16(1).u8(1).u32(Field::ORDER);
  header.u8(SampleProfile::SALT_ELEMENTS).u8(Digest::ELEMENTS).u8(1).bytes(numbers_from_zero());
  return std::make_shared<ShakeLeafHash>(header.view().first<ShakeLeafHash::HEADER_BYTES>());
}

Id seed_of(std::uint8_t byte) {
  Id seed;
  seed.bytes.fill(byte);
  return seed;
}

}  // namespace

HidingScheme SampleProfile::scheme_with(HidingScheme::Streams streams, WorkerPool& pool) const {
  return HidingScheme(parameters, leaf_hash(), std::move(streams), pool);
}

HidingScheme SampleProfile::public_scheme(WorkerPool& pool) const {
  return scheme_with({seed_of(0).bytes, seed_of(1).bytes, seed_of(0).bytes}, pool);
}

HidingScheme SampleProfile::private_scheme(WorkerPool& pool, std::uint8_t first_seed) const {
  const auto seed = [&](int i) { return seed_of(static_cast<std::uint8_t>(first_seed + i)); };
  return scheme_with({seed(0).bytes, seed(1).bytes, seed(2).bytes}, pool);
}

Challenger SampleProfile::transcript() const {
  constexpr std::string_view DOMAIN = "pelmira retained native proof domain v2";
  Challenger challenger;
  challenger.observe(Field(DOMAIN.size()));
  for (const std::uint8_t letter : bytes_of(DOMAIN)) challenger.observe(Field(letter));
  for (const std::uint8_t byte : numbers_from_zero()) challenger.observe(Field(byte));
  return challenger;
}

}  // namespace korvane::stark
