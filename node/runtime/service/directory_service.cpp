#include "node/runtime/service/directory_service.hpp"

#include <unistd.h>

#include <filesystem>

#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/system/log/operator_line.hpp"
#include "foundation/system/sockets/socket_path.hpp"
#include "node/local_services/sockets/lookup.hpp"
#include "node/recipient_directory/intake.hpp"

namespace korvane::runtime {

using recipient_directory::Replica;

namespace {

// Names the directory that a copy belongs to.
Id binding_of(const addresses::Chain& chain, const Id& anchor) {
  constexpr std::string_view label("pelmira resident directory store v3\0", 36);
  return crypto::sha256({bytes_of(label), chain.network, chain.genesis, anchor});
}

Result<std::string> make_folder(const std::string& node_directory) {
  constexpr auto refused = "directory storage requires an owner-only directory";
  const auto home = KORVANE_TRY(
      or_text(system::PrivateDirectory::open(node_directory, {system::Access::exact, true, true}),
              refused));
  KORVANE_TRY(or_text(home.create_directory("zer2-directory"), refused));
  return node_directory + "/zer2-directory";
}

}  // namespace

std::unique_ptr<DirectoryService> DirectoryService::start(const Resident& node,
                                                          const ledger::Genesis& genesis,
                                                          unsigned zero_bits) {
  if (!node.configuration.directory_anchor || !node.configuration.directory_lookup_socket) {
    return nullptr;
  }
  auto service = open(node, genesis, zero_bits);
  if (service) return *std::move(service);
  system::operator_line("native-directory-unavailable reason=local_initialization");
  return nullptr;
}

Result<std::unique_ptr<DirectoryService>> DirectoryService::open(const Resident& node,
                                                                 const ledger::Genesis& genesis,
                                                                 unsigned zero_bits) {
  const Id& anchor = *node.configuration.directory_anchor;
  const std::string& socket = *node.configuration.directory_lookup_socket;
  KORVANE_TRY(
      system::validate_private_directory(std::filesystem::path(socket).parent_path(), geteuid()));
  const addresses::Chain chain{genesis.rules().network_id, genesis.genesis_id()};
  const auto verifier = addresses::Verifier::create(chain, anchor, zero_bits);
  if (!verifier) return fail("directory verification anchor rejected");
  const std::string folder = KORVANE_TRY(make_folder(node.directory));
  auto replica =
      KORVANE_TRY(Replica::open(folder + "/replica.kvdb", binding_of(chain, anchor), *verifier));
  std::unique_ptr<DirectoryService> service(new DirectoryService(std::move(replica), node.stop));
  KORVANE_TRY(service->begin(folder, socket));
  return service;
}

Result<> DirectoryService::begin(const std::string& folder, const std::string& socket) {
  lookups_ = KORVANE_TRY(local_services::answer_lookups(socket, *replica_, stop_));
  intake_ = KORVANE_TRY(recipient_directory::start_intake(*replica_, folder + "/inbox", stop_));
  return {};
}

}  // namespace korvane::runtime
