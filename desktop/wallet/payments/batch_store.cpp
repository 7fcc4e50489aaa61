#include "desktop/wallet/payments/batch_store.hpp"

#include "desktop/wallet/payments/other_payments.hpp"
#include "foundation/crypto/hashing/hmac.hpp"

namespace korvane::wallet {
namespace {

using wallet_engine::MOST_PACKET_BYTES;

constexpr std::string_view SET_ASIDE = "payment-batches-older-copy";

// Where a packet lies, and what it is sealed with.
struct PacketPlace {
  PacketPlace(const SealedRecords& records, const Id& digest)
      : key(records.key(BATCH_INDEX.label)) {
    constexpr std::string_view LABEL = "pelmira desktop wallet DUV batch packet v1";
    Bytes info;
    append(info, bytes_of(LABEL));
    append(info, digest);
    append(info, key.info);
    key.info = std::move(info);
    record = "payment-packet-" + to_hex(crypto::hmac_sha256(key.key.view(), {key.info}));
  }

  RecordKey key;
  std::string record;
};

// Without a keychain only the protection against older copies is lost.
void remember(const BatchGuard& guard, std::uint64_t revision, ByteView index) {
  static_cast<void>(guard.remember(revision, index));
}

}  // namespace

Result<BatchStore> BatchStore::open(const SealedRecords& records, platform::Keychain& keychain,
                                    const State& state) {
  using Age = BatchGuard::Age;
  const BatchGuard guard(records, keychain);
  const auto file = KORVANE_TRY(records.load(BATCH_INDEX));
  Index index =
      KORVANE_TRY(Index::open(state, file ? std::optional<ByteView>(*file) : std::nullopt));
  if (guard.age(index.revision(), file ? ByteView(*file) : ByteView()) == Age::older_copy) {
    if (file) {
      records.folder().log("payment_batches_older_copy");
      KORVANE_TRY(records.folder().rename(BATCH_INDEX.name, SET_ASIDE));
    }
    const SecretBytes next = KORVANE_TRY(Index::begin_after(state, guard.newest_revision()));
    KORVANE_TRY(records.save(BATCH_INDEX, {next}));
    index = KORVANE_TRY(Index::open(state, next));
    remember(guard, index.revision(), next);
  }
  return BatchStore(records, keychain, std::move(index));
}

std::vector<Id> BatchStore::batches() const {
  std::vector<Id> all;
  for (const auto& [id, batch] : index_.reservations()) all.push_back(id);
  return all;
}

BatchStore::Next BatchStore::next_of(wallet_engine::DuvBatchDetachedAttempt attempt) {
  return {std::move(attempt.index), std::move(attempt.packet), attempt.digest};
}

Result<> BatchStore::change(const State& state, const Step& step) {
  KORVANE_TRY(require_foreground_replan_clear(records_->folder()));
  const auto before = KORVANE_TRY(records_->load(BATCH_INDEX));
  const Index stored =
      KORVANE_TRY(Index::open(state, before ? std::optional<ByteView>(*before) : std::nullopt));
  if (stored.revision() != index_.revision()) return fail("Payment batch revision changed.");
  auto next = KORVANE_TRY(step(stored));
  if (!next) return {};
  if (next->packet) KORVANE_TRY(write_packet(next->digest, *next->packet));
  Index opened = KORVANE_TRY(Index::open(state, next->index));
  if (next->index.size() > BATCH_INDEX.most) {
    return fail("Payment batch index exceeds its storage bound.");
  }
  KORVANE_TRY(records_->save(BATCH_INDEX, {next->index}));
  const auto written = KORVANE_TRY(records_->load(BATCH_INDEX));
  if (!written || !equal(*written, next->index)) {
    return fail("Stored payment batch index differs from the attempted update.");
  }
  remember(BatchGuard(*records_, *keychain_), opened.revision(), next->index);
  index_ = std::move(opened);
  return {};
}

Result<SecretBytes> BatchStore::attempt_packet(const State& state,
                                               const wallet_engine::DuvBatchPart& part) const {
  const auto* const attempt = index_.attempt(part);
  if (attempt == nullptr) return fail("Missing payment batch attempt.");
  if (!attempt->is_detached()) {
    return SecretBytes(ByteView(std::get<SecretBytes>(attempt->packet)));
  }
  auto packet = KORVANE_TRY(read_packet(std::get<Id>(attempt->packet)));
  if (!packet) return fail("Missing committed payment batch packet.");
  KORVANE_TRY(wallet_engine::check_duv_batch_detached_packet(state, index_, part, *packet));
  return *std::move(packet);
}

Result<std::optional<SecretBytes>> BatchStore::read_packet(const Id& digest) const {
  const PacketPlace place(*records_, digest);
  auto sealed =
      KORVANE_TRY(records_->folder().read(place.record, MOST_PACKET_BYTES + SEALED_OVERHEAD));
  if (!sealed) return std::nullopt;
  return open_record(place.key, *std::move(sealed));
}

// Once written, a packet stays as it is.
Result<> BatchStore::write_packet(const Id& digest, ByteView packet) const {
  if (packet.empty() || packet.size() > MOST_PACKET_BYTES) {
    return fail("Invalid payment batch packet size.");
  }
  const auto known = KORVANE_TRY(read_packet(digest));
  if (!known) {
    const PacketPlace place(*records_, digest);
    const Bytes sealed = KORVANE_TRY(seal_record(place.key, {packet}));
    KORVANE_TRY(records_->folder().create(place.record, sealed));
  }
  const auto written = KORVANE_TRY(read_packet(digest));
  if (!written || !equal(*written, packet)) {
    return fail("Stored payment batch packet differs from the attempted update.");
  }
  return {};
}

std::expected<Id, std::string> parse_batch_id(std::string_view text) {
  const auto id = from_hex<32>(text);
  if (!id || *id == Id{}) return std::unexpected("payment_batch_id");
  return *id;
}

}  // namespace korvane::wallet
