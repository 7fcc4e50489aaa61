#include "node/chain_store/generations/generation.hpp"

#include <fmt/format.h>

#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/reader.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::chain_store::generations {

using identity::DualSignature;
using ledger::Certificate;

namespace {

constexpr std::string_view GENERATION_MAGIC = "PM2GEN01";
constexpr std::size_t BODY_BYTES = 249;  // without a certificate

const crypto::HashContext CONTROL("pelmira generation control v1");

}  // namespace

Path Generation::path(const Path& directory) const {
  if (*this == Generation()) return directory / "chain.kvdb";
  return directory / fmt::format("{}{:020}-{}.kvdb", SUCCESSOR_PREFIX, number, to_hex(id));
}

Result<Generation> Generation::successor(const Id& random_id) const {
  if (random_id == Id() || random_id == id) {
    return fail("generation successor identity is invalid");
  }
  const auto next = checked_add<std::uint64_t>(number, 1);
  if (!next) return fail("generation number exhausted");
  return Generation{random_id, *next};
}

Result<Bytes> Record::seal(const identity::NativeIdentity& identity) const {
  ByteWriter writer(BODY_BYTES + Certificate::BYTES + DualSignature::size());
  writer.text(GENERATION_MAGIC)
      .bytes(identity.binding())
      .u64(generation.number)
      .bytes(generation.id);
  writer.u64(head_height).bytes(head_id).bytes(work.to_be()).u8(checkpoint ? 1 : 0);
  if (checkpoint) {
    const Bytes certificate =
        KORVANE_TRY(or_text(checkpoint->encode(), "generation checkpoint cannot be encoded"));
    writer.bytes(certificate);
  }
  const DualSignature seal =
      KORVANE_TRY(or_text(identity.seal_local_storage(CONTROL.hash(writer.view())),
                          "generation control signing failed"));
  writer.bytes(seal);
  return std::move(writer).take();
}

Result<Record> Record::unseal(const identity::Descriptor& owner, ByteView sealed) {
  const bool certified = sealed.size() == BODY_BYTES + Certificate::BYTES + DualSignature::size();
  if (!certified && sealed.size() != BODY_BYTES + DualSignature::size()) {
    return fail("generation control encoding length rejected");
  }
  const ByteView body = sealed.first(sealed.size() - DualSignature::size());
  if (!owner.verify_local_storage(CONTROL.hash(body), sealed.subspan(body.size()))) {
    return fail("generation control seal rejected");
  }

  ByteReader reader(body, "generation control encoding length rejected");
  const ByteView magic = KORVANE_TRY(reader.take(GENERATION_MAGIC.size()));
  const identity::PeerBinding binding = KORVANE_TRY(reader.fixed<96>());
  if (text_of(magic) != GENERATION_MAGIC || binding != owner.binding()) {
    return fail("generation control context differs");
  }
  Record record;
  record.generation.number = KORVANE_TRY(reader.u64());
  record.generation.id = KORVANE_TRY(reader.fixed<32>());
  record.head_height = KORVANE_TRY(reader.u64());
  record.head_id = KORVANE_TRY(reader.fixed<32>());
  const auto work = KORVANE_TRY(reader.fixed<64>());
  record.work = U512::from_be(work);
  if ((record.generation.number == 0) != (record.generation.id == Id())) {
    return fail("generation control identifier is invalid");
  }
  const std::uint8_t flag = KORVANE_TRY(reader.u8());
  if (flag != (certified ? 1 : 0)) return fail("generation control checkpoint framing rejected");
  if (certified) {
    const Id chain = fixed_bytes<32>(ByteView(binding).first<32>());
    record.checkpoint = KORVANE_TRY(or_text(Certificate::decode(body.subspan(BODY_BYTES), chain),
                                            "generation control checkpoint rejected"));
  }
  return record;
}

}  // namespace korvane::chain_store::generations
