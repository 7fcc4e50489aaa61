#include "chain/addresses/testing/signed_directory.hpp"

#include <algorithm>

#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::addresses {
namespace {

constexpr std::size_t SIGNATURE_BYTES = 64;

}  // namespace

SignedDirectory::SignedDirectory(const Chain& chain, std::span<const std::uint8_t, 32> key_seed,
                                 unsigned zero_bits)
    : chain_(chain), key_(key_seed), zero_bits_(zero_bits) {}

FixedBytes<Registration::BYTES> SignedDirectory::registration(std::string_view full_address,
                                                              std::uint64_t created_at,
                                                              const Id& registration_id) const {
  auto bytes = Registration::new_bytes(chain_, full_address, created_at, registration_id).value();
  constexpr std::uint32_t TRIES = 65'536;
  for (std::uint64_t first = 0;; first += TRIES) {
    const auto nonce = Registration::find_work(bytes.bytes, first, TRIES, zero_bits_);
    if (!nonce) continue;
    Registration::set_work(bytes, *nonce);
    return bytes;
  }
}

Bytes SignedDirectory::record(const Position& previous, ByteView registration,
                              std::uint64_t recorded_at) const {
  const auto decoded = Registration::decode(registration);
  const auto fingerprint =
      decoded ? chain_.fingerprint_full(decoded->full_address) : Result<Id>(Id{});
  ByteWriter writer(VerifiedRecord::BYTES);
  writer.text(RECORD_MAGIC).bytes(crypto::sha256(key())).u64(previous.count + 1).u64(recorded_at);
  writer.bytes(previous.hash).bytes(fingerprint.value_or(Id{}));
  writer.u32(static_cast<std::uint32_t>(registration.size())).bytes(registration);
  Bytes record = std::move(writer).take();
  record.resize(record.size() + SIGNATURE_BYTES);
  sign(record, RECORD_LABEL);
  return record;
}

Position SignedDirectory::position(std::size_t count) const {
  return count == 0 ? Position{} : Position{count, crypto::sha256(records_.at(count - 1))};
}

Bytes SignedDirectory::page_of(std::size_t head, std::size_t start, std::size_t limit) const {
  const std::size_t end = std::min(start + limit, head);
  const Position positions[] = {position(head), position(start), position(end)};
  ByteWriter writer;
  writer.text(PAGE_MAGIC).bytes(chain_.network).bytes(chain_.genesis).bytes(crypto::sha256(key()));
  for (const Position& position : positions) writer.u64(position.count);
  for (const Position& position : positions) writer.bytes(position.hash);
  writer.u16(static_cast<std::uint16_t>(end - start));
  for (std::size_t i = start; i < end; ++i) {
    writer.u32(static_cast<std::uint32_t>(records_[i].size())).bytes(records_[i]);
  }
  Bytes page = std::move(writer).take();
  page.resize(page.size() + SIGNATURE_BYTES);
  sign(page, PAGE_LABEL);
  return page;
}

void SignedDirectory::sign(Bytes& bytes, std::string_view label) const {
  const std::size_t size = bytes.size() - SIGNATURE_BYTES;
  ByteWriter message;
  message.text(label).u8(0).bytes(ByteView(bytes).first(size));
  std::ranges::copy(key_.sign(message.view()), bytes.begin() + static_cast<std::ptrdiff_t>(size));
}

std::string sample_address(const Id& network, std::uint64_t number) {
  proofs::Digest owner;
  proofs::RecipientViewKey::Seed seed;
  for (std::size_t i = 0; i < proofs::Digest::ELEMENTS; ++i) {
    owner.elements[i] = stark::Field(number + i);
  }
  store_le(seed.data(), number);
  const auto key = proofs::RecipientViewKey::from_seed(owner, seed);
  return full_address_text(network, address_bytes(key->address())).value();
}

}  // namespace korvane::addresses
