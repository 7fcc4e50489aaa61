#include "desktop/wallet/services/origins.hpp"

#include "foundation/crypto/keys/certificate.hpp"

namespace korvane::wallet {

std::string media_type(const web_client::Response& response) {
  std::string type = response.content_type;
  for (char& letter : type) {
    if (letter != '\t' && (letter < ' ' || letter > '~')) return {};
    if (letter >= 'A' && letter <= 'Z') letter = static_cast<char>(letter - 'A' + 'a');
  }
  return type.substr(0, type.find(';'));
}

Result<Origins> Origins::bound(const launch_config::LaunchConfig& config) {
  Origins origins;
  if (const auto* const local = std::get_if<launch_config::LocalWallet>(&config.wallet)) {
    if (!crypto::is_certificate(text_of(local->root_certificate))) {
      return fail("the wallet services have no root certificate");
    }
    origins.root_certificate_ = text_of(local->root_certificate);
    for (const auto& address : local->services) {
      origins.list_.push_back("https://" + address.text());
    }
  } else {
    const auto& named = std::get<launch_config::PublicWallet>(config.wallet).origins;
    origins.list_.assign(named.begin(), named.end());
  }
  origins.genesis_ = config.genesis;
  origins.trusted_ = true;
  return origins;
}

Origins Origins::loopback(const system::SocketAddress& address, Bytes genesis) {
  Origins origins;
  origins.list_.push_back("http://" + address.text());
  origins.genesis_ = std::move(genesis);
  return origins;
}

std::string Origins::url(const std::string& origin, std::string_view path) {
  return origin + "/api/v2/wallet/" + std::string(path);
}

web_client::Client Origins::client() const {
  if (!trusted_) return web_client::Client::plain();
  return root_certificate_.empty() ? web_client::Client::secure()
                                   : web_client::Client::secure(root_certificate_);
}

}  // namespace korvane::wallet
