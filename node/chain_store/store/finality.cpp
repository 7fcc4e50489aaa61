#include "node/chain_store/store/finality.hpp"

#include "foundation/values/bytes/writer.hpp"
#include "node/chain_store/store/tables.hpp"

namespace korvane::chain_store {

using identity::DualSignature;
using ledger::Certificate;

namespace {

constexpr std::string_view ACCEPTED = "accepted";

const crypto::HashContext FLOOR("pelmira zer2 finalized floor v1");
const crypto::HashContext CONFLICT("pelmira zer2 accepted checkpoint conflict v1");

}  // namespace

Result<bool> holds_checkpoint(const Store& store, const ledger::Statement& statement) {
  const std::uint64_t height = statement.anchor_height;
  if (statement.chain_id != store.engine().genesis().rules().network_id || height == 0 ||
      height > store.engine().height() || statement.authorization_height < height ||
      statement.authorization_height - height < CONFIRMATIONS) {
    return false;
  }
  const Id id = KORVANE_TRY(store.block_id(height));
  return id == statement.anchor_block_id;
}

Result<FinalizedFloor> FinalizedFloor::create(const Certificate& certificate,
                                              const identity::NativeIdentity& identity) {
  ByteWriter writer(Certificate::BYTES + DualSignature::size());
  const Bytes encoded = KORVANE_TRY(
      or_text(certificate.encode(), "finalized checkpoint certificate encoding rejected"));
  const DualSignature seal = KORVANE_TRY(or_text(identity.seal_local_storage(FLOOR.hash(encoded)),
                                                 "finalized checkpoint local seal unavailable"));
  writer.bytes(encoded).bytes(seal);
  return FinalizedFloor{certificate, std::move(writer).take()};
}

Result<std::optional<FinalizedFloor>> FinalizedFloor::load(const database::ReadTransaction& read,
                                                           const identity::Descriptor& owner,
                                                           const Id& network_id) {
  constexpr std::string_view UNREAD = "finalized checkpoint table unreadable";
  const std::uint64_t rows = KORVANE_TRY(row_count(read, FINALIZED_FLOOR, UNREAD, UNREAD));
  if (rows == 0) return std::nullopt;
  const auto record = KORVANE_TRY(
      or_text(read.get(FINALIZED_FLOOR, ACCEPTED), "finalized checkpoint record unavailable"));
  if (!record) return fail("finalized checkpoint record missing");
  if (record->size() != Certificate::BYTES + DualSignature::size()) {
    return fail("finalized checkpoint record width rejected");
  }
  const ByteView encoded = record->first(Certificate::BYTES);
  if (!owner.verify_local_storage(FLOOR.hash(encoded), record->subspan(Certificate::BYTES))) {
    return fail("finalized checkpoint local seal rejected");
  }
  auto certificate = KORVANE_TRY(or_text(Certificate::decode(encoded, network_id),
                                         "finalized checkpoint certificate framing rejected"));
  return FinalizedFloor{std::move(certificate), Bytes(record->begin(), record->end())};
}

Result<> FinalizedFloor::check_canonical(const Store& store) const {
  const bool held = KORVANE_TRY(holds_checkpoint(store, certificate.statement));
  if (!held) return fail("finalized checkpoint differs from durable canonical chain");
  return {};
}

Result<> FinalizedFloor::carry(database::WriteTransaction& write) const {
  return or_text(write.put(FINALIZED_FLOOR, ACCEPTED, record), "finalized checkpoint write failed");
}

Result<> Store::load_finalized_floor() {
  const auto read = KORVANE_TRY(or_text(database_.read(), "finalized checkpoint read unavailable"));
  finalized_floor_ = KORVANE_TRY(
      FinalizedFloor::load(read, restart_->descriptor, engine_.genesis().rules().network_id));
  if (!finalized_floor_) return {};
  return finalized_floor_->check_canonical(*this);
}

Result<std::optional<Certificate>> finalized_checkpoint(const Store& store) {
  KORVANE_TRY(store.ensure_exportable());
  if (const auto& control = store.generation()) {
    KORVANE_TRY(control->check_consistent());
    return control->selected()->checkpoint;
  }
  const auto& floor = store.finalized_floor();
  if (!floor) return std::nullopt;
  KORVANE_TRY(floor->check_canonical(store));
  return floor->certificate;
}

Result<> admit_finalized_checkpoint(Store& store, const PublishedCheckpoint& checkpoint) {
  if (auto& control = store.generation()) {
    const auto advanced = control->advance_floor(store, checkpoint);
    if (!control->check_consistent()) store.distrust();
    if (!advanced) return std::unexpected(advanced.error());
    return {};
  }
  KORVANE_TRY(checkpoint.check_current(store));
  KORVANE_TRY(store.ensure_exportable());
  const FinalizedFloor candidate{checkpoint.certificate(), {}};
  KORVANE_TRY(candidate.check_canonical(store));
  if (const auto& floor = store.finalized_floor()) {
    KORVANE_TRY(floor->check_canonical(store));
    if (floor->certificate.statement.anchor_height >=
        candidate.certificate.statement.anchor_height) {
      return {};
    }
  }
  if (!store.restart()) return fail("finalized checkpoint requires authenticated storage");
  FinalizedFloor floor =
      KORVANE_TRY(FinalizedFloor::create(candidate.certificate, store.restart()->identity));
  auto write = KORVANE_TRY(or_text(store.write(), "finalized checkpoint transaction unavailable"));
  KORVANE_TRY(floor.carry(write));
  KORVANE_TRY(store.commit(write, "finalized checkpoint commit failed; verified reopen required"));
  store.finalized_floor() = std::move(floor);
  return {};
}

Result<bool> certifies_another_branch(const Store& store, const Certificate& certificate) {
  const auto ours = KORVANE_TRY(finalized_checkpoint(store));
  if (ours && ours->statement.anchor_height >= certificate.statement.anchor_height) return false;
  const bool held = KORVANE_TRY(holds_checkpoint(store, certificate.statement));
  return !held;
}

Result<DualSignature> bind_conflict_evidence(const Store& store, ByteView evidence) {
  KORVANE_TRY(store.ensure_exportable());
  if (!store.restart()) {
    return fail("checkpoint conflict evidence requires authenticated storage");
  }
  return or_text(store.restart()->identity.seal_local_storage(CONFLICT.hash(evidence)),
                 "checkpoint conflict evidence seal unavailable");
}

Result<> verify_conflict_evidence(const Store& store, ByteView evidence, ByteView seal) {
  KORVANE_TRY(store.ensure_exportable());
  if (!store.restart()) {
    return fail("checkpoint conflict evidence requires authenticated storage");
  }
  return or_text(store.restart()->descriptor.verify_local_storage(CONFLICT.hash(evidence), seal),
                 "checkpoint conflict evidence seal invalid");
}

}  // namespace korvane::chain_store
