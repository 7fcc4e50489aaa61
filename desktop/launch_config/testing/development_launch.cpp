#include "desktop/launch_config/testing/development_launch.hpp"

#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/system/files/private_file.hpp"
#include "foundation/values/json/json.hpp"

namespace korvane::launch_config {

LaunchFiles launch_files(const LaunchConfig& config) {
  const std::string network = to_hex(config.context.rules.network_id);
  const std::string genesis = to_hex(config.context.genesis_id);
  JsonArray keys, origins;
  for (const auto& key : config.checkpoint_keys) keys.push_back(to_hex(key));
  JsonObject bootstrap;
  for (const BootstrapPeer& peer : config.peers) {
    bootstrap.push_back({peer.label, JsonObject{{"fingerprint", to_hex(peer.fingerprint)},
                                                {"descriptor", to_hex(peer.descriptor)},
                                                {"endpoint", peer.endpoint.text()},
                                                {"dial", true}}});
  }
  LaunchFiles files;
  if (const auto* const local = std::get_if<LocalWallet>(&config.wallet)) {
    for (const auto& service : local->services) origins.push_back("https://" + service.text());
    files["wallet-ca.pem"] = text_of(local->root_certificate);
  } else {
    for (const auto& origin : std::get<PublicWallet>(config.wallet).origins) {
      origins.push_back(origin);
    }
  }
  if (config.signed_start) files["signed-start.json"] = text_of(*config.signed_start);
  files["public-network.json"] = to_json(JsonObject{{"network_id", network},
                                                    {"genesis_id", genesis},
                                                    {"address_class", "mainnet"},
                                                    {"genesis_hex", to_hex(config.genesis)},
                                                    {"checkpoint_public_keys", std::move(keys)},
                                                    {"bootstrap", std::move(bootstrap)}});
  files["wallet-origins.json"] = to_json(
      JsonObject{{"network", network}, {"genesis", genesis}, {"origins", std::move(origins)}});
  return files;
}

JsonObject launch_manifest(const LaunchConfig& config) {
  const bool local = std::holds_alternative<LocalWallet>(config.wallet);
  return {{"version", 2},
          {"network", to_hex(config.context.rules.network_id)},
          {"genesis", to_hex(config.context.genesis_id)},
          {"binding", local ? "synthetic_acceptance" : "public"}};
}

Result<> install_launch(const std::filesystem::path& data_directory, const JsonObject& manifest,
                        const LaunchFiles& files) {
  const auto folder = data_directory / "public-network";
  std::error_code failure;
  std::filesystem::remove_all(folder, failure);
  if (!failure) std::filesystem::create_directories(data_directory, failure);
  if (failure) return fail("the network's configuration cannot be written", failure.message());
  const auto open = KORVANE_TRY(or_text(system::PrivateDirectory::create(folder),
                                        "the network's configuration cannot be written"));
  JsonObject digests;
  const auto write = [&](const std::string& name, const std::string& content) {
    return or_text(system::replace_file(open, name, bytes_of(content)),
                   "the network's configuration cannot be written");
  };
  for (const auto& [name, content] : files) {
    KORVANE_TRY(write(name, content));
    digests.push_back({name, to_hex(crypto::sha256(bytes_of(content)))});
  }
  JsonObject whole = manifest;
  whole.push_back({"files", std::move(digests)});
  return write("launch-digests.json", to_json(whole));
}

Result<> write_development_launch(const std::filesystem::path& data_directory,
                                  LaunchConfig config) {
  constexpr std::array LABELS = {"japan_a", "singapore_aws", "tokyo"};
  for (std::size_t i = 0; i < LABELS.size(); ++i) config.peers[i].label = LABELS[i];
  return install_launch(data_directory, launch_manifest(config), launch_files(config));
}

}  // namespace korvane::launch_config
