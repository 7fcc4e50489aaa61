#include "chain/proofs/profile/keys/key_record.hpp"

#include "foundation/values/bytes/reader.hpp"
#include "foundation/values/bytes/varint.hpp"
#include "foundation/values/bytes/writer.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::proofs {

Bytes encode_cap(const stark::Cap& cap) {
  ByteWriter writer;
  write_varint(writer, cap.size());
  for (const stark::Digest& digest : cap) {
    for (const stark::Field element : digest.elements) writer.u32(element.word());
  }
  return std::move(writer).take();
}

KeyRecord KeyRecord::read(std::span<const std::uint8_t, BYTES> bytes) {
  ByteReader reader(bytes, "");  // cannot fail: a record has the right length
  KeyRecord record;
  record.format = *reader.fixed<FORMAT.size()>();
  record.relation = *reader.u8();
  record.capacity = *reader.u32();
  auto& params = record.params;
  for (std::uint32_t* const number :
       {&params.log_blowup, &params.num_queries, &params.query_pow_bits, &params.commit_pow_bits,
        &params.batch_pow_bits, &params.max_log_arity, &record.width, &record.degree_bits,
        &record.commitment_bytes}) {
    *number = *reader.u32();
  }
  record.roots = *reader.u8();
  for (std::uint32_t& word : record.words) word = *reader.u32();
  return record;
}

Bytes KeyRecord::write(const RelationInForce& relation, const stark::VerifyingKey& key) {
  const FriParams& params = relation.params;
  ByteWriter writer(BYTES);
  writer.bytes(FORMAT).u8(static_cast<std::uint8_t>(relation.relation)).u32(relation.capacity);
  writer.u32(params.log_blowup).u32(params.num_queries).u32(params.query_pow_bits);
  writer.u32(params.commit_pow_bits).u32(params.batch_pow_bits).u32(params.max_log_arity);
  writer.u32(narrow<std::uint32_t>(key.preprocessed_width)).u32(key.degree_bits);
  writer.u32(COMMITMENT_BYTES).bytes(encode_cap(key.preprocessed_cap));
  KORVANE_REQUIRE(writer.size() == BYTES, "a key commits with two digests");
  return std::move(writer).take();
}

bool KeyRecord::belongs_to(const RelationInForce& in_force) const {
  return format.bytes == FORMAT && relation == static_cast<std::uint8_t>(in_force.relation) &&
         capacity == in_force.capacity;
}

bool KeyRecord::has_profile_of(const RelationInForce& in_force) const {
  return params == in_force.params && commitment_bytes == COMMITMENT_BYTES && roots == ROOTS;
}

std::optional<stark::VerifyingKey> KeyRecord::key() const {
  stark::VerifyingKey key{width, degree_bits, stark::Cap(ROOTS)};
  for (std::size_t i = 0; i < words.size(); ++i) {
    if (words[i] >= stark::Field::ORDER) return std::nullopt;
    key.preprocessed_cap[i / stark::Digest::ELEMENTS].elements[i % stark::Digest::ELEMENTS] =
        stark::Field::from_word(words[i]);
  }
  return key;
}

}  // namespace korvane::proofs
