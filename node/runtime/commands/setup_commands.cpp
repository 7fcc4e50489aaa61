#include "node/runtime/commands/setup_commands.hpp"

#include "chain/ledger/blocks/pending_operations.hpp"
#include "chain/ledger/node_refusals.hpp"
#include "foundation/values/json/json.hpp"
#include "node/identity/native_identity.hpp"
#include "node/identity/peer_pin.hpp"
#include "node/service_files/run/data_directory.hpp"
#include "node/service_files/run/genesis_file.hpp"
#include "node/service_files/run/lease.hpp"
#include "node/service_files/run/local_file.hpp"
#include "node/service_files/run/mining_preferences.hpp"

namespace korvane::runtime {

namespace {

using identity::Descriptor;
using identity::NativeIdentity;
using service_files::Lease;
using service_files::load_genesis;

Result<JsonValue> identity_receipt(const NativeIdentity& identity) {
  const auto descriptor =
      KORVANE_TRY(or_text(identity.descriptor(), "public identity descriptor unavailable"));
  return JsonObject{
      {"descriptor", to_hex(descriptor.encoded())},
      {"fingerprint", to_hex(descriptor.fingerprint())},
      {"version", 1U},
  };
}

}  // namespace

Result<JsonValue> initialize_identity(const std::string& directory, const std::string& genesis) {
  const auto loaded = KORVANE_TRY(load_genesis(directory, genesis));
  const auto lease = KORVANE_TRY(Lease::acquire(directory));
  const auto identity =
      KORVANE_TRY(or_text(NativeIdentity::initialize(lease.directory(), loaded.peer_binding()),
                          "explicit peer identity creation rejected; existing records preserved"));
  return identity_receipt(identity);
}

Result<JsonValue> public_identity(const std::string& directory, const std::string& genesis) {
  const std::string unavailable(ledger::node_refusals::KEYS_UNAVAILABLE);
  const auto loaded = KORVANE_TRY(load_genesis(directory, genesis));
  const auto real = KORVANE_TRY(or_text(service_files::data_directory(directory), unavailable));
  const auto identity =
      KORVANE_TRY(or_text(NativeIdentity::load(real, loaded.peer_binding()), unavailable));
  return identity_receipt(identity);
}

Result<> pin_peer(const std::string& directory, const std::string& receipt_file,
                  const std::string& fingerprint, const std::string& genesis) {
  constexpr std::uint64_t most_bytes = 32768;
  const auto lease = KORVANE_TRY(Lease::acquire(directory));
  const auto loaded = KORVANE_TRY(load_genesis(lease.directory(), genesis));
  const auto file = KORVANE_TRY(service_files::read_local_file(
      receipt_file, system::Access::any, most_bytes, "public descriptor read failed"));
  const auto receipt =
      KORVANE_TRY(or_text(parse_json(file, most_bytes), "invalid public descriptor file"));
  const auto* version = receipt.find("version");
  const auto* claimed = receipt.find("fingerprint");
  if (receipt.object() == nullptr || receipt.object()->size() != 3 || version == nullptr ||
      version->u64() != 1 || claimed == nullptr || claimed->text() != fingerprint) {
    return fail("public descriptor differs from independently checked fingerprint");
  }
  const auto* encoded = receipt.find("descriptor");
  const auto bytes = KORVANE_TRY(
      ledger::public_bytes(encoded == nullptr ? JsonValue() : *encoded, Descriptor::SIZE));
  const auto binding = loaded.peer_binding();
  const auto descriptor =
      KORVANE_TRY(or_text(Descriptor::decode(bytes, binding), "public descriptor rejected"));
  if (to_hex(descriptor.fingerprint()) != fingerprint) return fail("public fingerprint differs");
  const auto pin = KORVANE_TRY(or_text(
      identity::PeerPin::from_trusted_descriptor(descriptor, binding), "public pin rejected"));
  return or_text(pin.persist(lease.directory()), "public pin persistence failed");
}

Result<> configure_miner(const std::string& directory, const std::string& reward_mode,
                         const std::string& address_file, const std::string& genesis) {
  const auto lease = KORVANE_TRY(Lease::acquire(directory));
  const auto loaded = KORVANE_TRY(load_genesis(lease.directory(), genesis));
  const auto mode =
      KORVANE_TRY(or_text(ledger::reward_mode_from_name(reward_mode), "unknown reward mode"));
  const auto address = KORVANE_TRY(service_files::read_address(address_file));
  return service_files::save_mining_preferences(lease.directory(), loaded.rules().network_id,
                                                {address, mode});
}

}  // namespace korvane::runtime
