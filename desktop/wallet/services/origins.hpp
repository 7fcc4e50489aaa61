#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "desktop/launch_config/launch_config.hpp"
#include "foundation/web_client/request.hpp"

namespace korvane::wallet {

inline constexpr std::chrono::seconds CONNECT_LIMIT{2};  // for a connection with a service

// What a service calls its answer, in lower case and without parameters. Empty: it has named
// none, or with other characters than these lines may have.
std::string media_type(const web_client::Response& response);

// The wallet services of one network, in the order in which they are asked, and how one knows them.
class Origins {
 public:
  // Those that the launch configuration names. Fails if its root certificate is none.
  static Result<Origins> bound(const launch_config::LaunchConfig& config);
  // One on this machine that nobody vouches for, of a network of tests.
  static Origins loopback(const system::SocketAddress& address, Bytes genesis);

  // Each as "https://host", which names the service everywhere.
  const std::vector<std::string>& list() const { return list_; }
  const Bytes& genesis() const { return genesis_; }
  // Whether the installation's own network is meant.
  bool trusted() const { return trusted_; }

  // Of a resource as "head" or "headers?from=1".
  static std::string url(const std::string& origin, std::string_view path);
  // For requests to these services. It believes nobody else.
  web_client::Client client() const;

 private:
  std::vector<std::string> list_;
  std::string root_certificate_;  // PEM; empty: those of this machine
  Bytes genesis_;
  bool trusted_ = false;
};

}  // namespace korvane::wallet
