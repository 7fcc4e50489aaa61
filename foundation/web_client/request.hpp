#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "foundation/concurrency/limits/deadline.hpp"
#include "foundation/values/bytes/bytes.hpp"
#include "foundation/web_client/url.hpp"

namespace korvane::web_client {

struct Request {
  struct Header {
    std::string name;
    std::string value;
  };

  Url url;
  std::vector<Header> headers;      // beside those that every request has
  std::optional<std::string> body;  // with it, the request is a POST
  std::size_t most_body_bytes = 0;  // of the answer
  std::size_t most_headers = 32;    // of the answer, in lines
};

struct Response {
  unsigned status = 0;
  Bytes body;

  bool success() const { return status >= 200 && status < 300; }
};

// Any status is an answer; 3xx too, since nobody is followed elsewhere. No proxy is asked. What is
// longer than the request allows is a failure.
IoResult<Response> send(const Request& request, const Deadline& deadline);

}  // namespace korvane::web_client
