#pragma once

#include <string>

namespace korvane::web_client {

// What an HTTPS server on this machine shows, and the root certificate that vouches for it. PEM.
struct ServerIdentity {
  std::string root_certificate;
  std::string certificate_and_key;

  // Another one each time. It is valid for ten years, from so many days after today.
  static ServerIdentity create(int first_day = -1);
};

}  // namespace korvane::web_client
