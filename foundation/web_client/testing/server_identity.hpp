#pragma once

#include <string>

namespace korvane::web_client {

// What an HTTPS server on this machine shows, and the root certificate that vouches for it. PEM.
struct ServerIdentity {
  std::string root_certificate;
  std::string certificate_and_key;

  static ServerIdentity create();  // another one each time
};

}  // namespace korvane::web_client
