#include "desktop/approval_device/testing/example_slot.hpp"

#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/system/machine/entropy.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::approval_device {

Id id_of(std::uint8_t number) {
  Id id;
  id.bytes.fill(number);
  return id;
}

Id random_id() {
  Id id;
  KORVANE_REQUIRE(system::fill_random(id.bytes), "no random bytes");
  return id;
}

SlotMaterial example_material() {
  SlotMaterial material;
  material.port = 4100;
  material.kem_seed.view()[0] = 1;
  material.signing_seed.view()[0] = 2;
  material.owner_key.bytes.fill(3);
  material.release.folder_key.bytes.fill(4);
  material.release.verifier.stored_key.view()[0] = 5;
  material.release.verifier.server_key.view()[0] = 6;
  material.release.release_secret.view()[0] = 7;
  material.release.record = {.slot = {1, random_id(), random_id(), random_id(), random_id()},
                             .record = {.generation = 1,
                                        .incarnation = random_id(),
                                        .manifest = id_of(8),
                                        .root = id_of(9)},
                             .record_id = id_of(10),
                             .salt = id_of(11)};
  return material;
}

namespace {

Domain domain_of(const OpeningRecord& record, Operation operation) {
  return {.suite = record.slot.suite,
          .network = record.slot.network,
          .safe = record.slot.safe,
          .generation = record.record.generation,
          .slot = record.slot.slot,
          .incarnation = record.record.incarnation,
          .request = random_id(),
          .operation = operation};
}

}  // namespace

Attempt example_attempt(const OpeningRecord& record, std::uint64_t now, Operation operation) {
  return {.domain = domain_of(record, operation),
          .record_manifest = record.record.manifest,
          .selected_record = record.record_id,
          .challenge = random_id(),
          .deadline = now + 30};
}

OwnerEvent example_command(const OpeningRecord& record, const Action& action,
                           std::uint64_t sequence, std::uint64_t now) {
  Message message{OwnerCommand{.meta = {.owner = id_of(12),
                                        .sequence = sequence,
                                        .command = random_id(),
                                        .root = record.record.root,
                                        .manifest = record.record.manifest,
                                        .expires = now + 60},
                               .action = action},
                  domain_of(record, Operation::owner)};
  message.domain.request = std::get<OwnerCommand>(message.body).meta.command;
  const auto bytes = message.encode();
  KORVANE_REQUIRE(bytes, "a command that cannot be encoded");
  return {.message = message, .digest = crypto::sha256(*bytes), .now = now};
}

}  // namespace korvane::approval_device
