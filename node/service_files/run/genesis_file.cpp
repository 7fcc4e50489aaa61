#include "node/service_files/run/genesis_file.hpp"

#include "node/service_files/run/local_file.hpp"

namespace korvane::service_files {

namespace {

Result<ledger::Genesis> read_genesis(const std::string& directory, std::string unreadable) {
  const std::string path = directory + "/genesis.bin";
  const auto bytes = KORVANE_TRY(read_local_file(
      path, system::Access::closed, ledger::Genesis::MOST_FILE_BYTES, std::move(unreadable)));
  auto genesis = ledger::Genesis::decode(bytes);
  if (!genesis) genesis.error().cause = path;
  return genesis;
}

}  // namespace

Result<ledger::Genesis> load_genesis(const std::string& directory, std::string_view expected) {
  const auto id = from_hex<32>(expected);
  if (!id) return fail("independently checked lowercase genesis identifier required");
  auto genesis = KORVANE_TRY(read_genesis(directory, "explicit genesis read failed"));
  if (genesis.genesis_id() != *id) {
    return fail("explicit genesis differs from independently checked identifier");
  }
  return genesis;
}

Result<std::string> genesis_identifier(const std::string& directory) {
  const auto genesis = KORVANE_TRY(read_genesis(directory, "explicit public genesis read failed"));
  return to_hex(genesis.genesis_id());
}

}  // namespace korvane::service_files
