#include "desktop/wallet/records/sealed_records.hpp"

#include <cstring>
#include <utility>

#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/crypto/sealing/sealing.hpp"
#include "foundation/system/machine/entropy.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::wallet {
namespace {

constexpr auto NOT_AUTHENTIC = "The password is incorrect or the safe is damaged.";

}  // namespace

RecordKey RecordKey::bound_to(ByteView more) const {
  RecordKey bound{SecretArray<32>(key.view()), info};
  bound.info.insert(bound.info.end(), more.begin(), more.end());
  return bound;
}

Result<Bytes> seal_record(const RecordKey& key, Parts plaintext) {
  crypto::SealNonce nonce;
  if (!system::fill_random(nonce.bytes)) return fail(NO_RANDOM_BYTES);
  std::size_t size = 0;
  for (const auto part : plaintext) size += part.size();
  Bytes sealed;
  sealed.reserve(SEALED_OVERHEAD + size);
  append(sealed, nonce);
  for (const auto part : plaintext) append(sealed, part);
  sealed.resize(SEALED_OVERHEAD + size);
  const auto ciphertext = std::span(sealed).subspan(nonce.size());
  KORVANE_TRY(or_text(
      crypto::seal_into(ciphertext, key.key.view(), nonce, key.info, ciphertext.first(size)),
      NOT_AUTHENTIC));
  return sealed;
}

Result<SecretBytes> open_record(const RecordKey& key, SecretBytes sealed) {
  constexpr std::size_t NONCE = crypto::SealNonce::size();
  if (sealed.size() < NONCE) return fail("Invalid sealed wallet record.");
  if (sealed.size() < SEALED_OVERHEAD) return fail(NOT_AUTHENTIC);
  const std::size_t size = sealed.size() - SEALED_OVERHEAD;
  const auto nonce = fixed_bytes(ByteView(sealed).first<NONCE>());
  const auto ciphertext = std::span(sealed.data(), sealed.size()).subspan(NONCE);
  KORVANE_TRY(or_text(
      crypto::unseal_into(ciphertext.first(size), key.key.view(), nonce, key.info, ciphertext),
      NOT_AUTHENTIC));
  std::memmove(sealed.data(), ciphertext.data(), size);
  sealed.resize(size);
  return sealed;
}

SealedRecords::SealedRecords(WalletFolder folder, WalletScope scope, SessionMaterial material)
    : folder_(std::move(folder)), scope_(scope), material_(std::move(material)) {}

Result<SealedRecords> SealedRecords::open(const std::filesystem::path& custody_file,
                                          WalletScope scope, const SessionMaterial& material) {
  auto folder = KORVANE_TRY(WalletFolder::open(custody_file));
  return SealedRecords(std::move(folder), scope, material.clone());
}

RecordKey SealedRecords::key(std::string_view label) const {
  ByteWriter info;
  info.text(label).bytes(scope_.network).bytes(scope_.genesis).u32(material_.account);
  Bytes bytes = std::move(info).take();
  const auto salt = std::span(scope_.genesis.bytes).first<16>();
  return {crypto::derive(material_.secret.view(), salt, bytes), std::move(bytes)};
}

Result<std::optional<SecretBytes>> SealedRecords::load(const RecordKind& kind) const {
  auto sealed = KORVANE_TRY(folder_.read(kind.name, kind.most + SEALED_OVERHEAD));
  if (!sealed) return std::nullopt;
  return open_record(key(kind.label), *std::move(sealed));
}

Result<> SealedRecords::save(const RecordKind& kind, Parts plaintext) const {
  const Bytes sealed = KORVANE_TRY(seal_record(key(kind.label), plaintext));
  if (sealed.size() > kind.most + SEALED_OVERHEAD) return fail("Wallet record size rejected.");
  return folder_.replace(kind.name, sealed);
}

Result<Id> SealedRecords::checkpoint_binding() const {
  const auto stored =
      KORVANE_TRY(folder_.read(CHECKPOINT_RECORD.name, CHECKPOINT_RECORD.most + SEALED_OVERHEAD));
  return stored ? crypto::sha256(*stored) : Id{};
}

bool valid_commitment(std::string_view text) { return from_hex<48>(text).has_value(); }

}  // namespace korvane::wallet
