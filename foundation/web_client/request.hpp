#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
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
  // Takes the body of a success piece by piece as it arrives, in place of `Response::body`. False
  // ends the transfer as a failure.
  std::function<bool(ByteView)> take_body = {};
  // Then an answer with a longer body is no failure: it comes without the body, and says so.
  bool status_alone_helps = false;

  // Both beside the deadline. Zero: no such limit.
  std::chrono::milliseconds connect_limit{0};
  // Ends a transfer that has been slower than `least_speed`, in bytes a second, for so long. A
  // large answer needs no limit on the whole then.
  std::chrono::seconds patience{0};
  std::uint32_t least_speed = 1;
  // The same for the request's body, as the other end confirms it. What only waits in this machine
  // for a slow line does not count, and nor does the answer.
  std::chrono::milliseconds silence{0};
};

struct Response {
  enum class Excess : std::uint8_t {
    none,
    announced,  // the server said that the body is longer than the request allows
    received,   // it turned out to be
  };

  unsigned status = 0;
  std::string content_type;  // empty: the server has named none
  bool encoded = false;      // the server says that the body is not the plain bytes
  Bytes body;
  Excess excess = Excess::none;

  bool success() const { return status >= 200 && status < 300; }
};

inline constexpr std::string_view OTHER_DATE = "the certificate is for another time";

// Whoever sends several requests: connections stay open for the next one to the same server. Its
// functions may be called from several threads.
//
// Any status is an answer; 3xx too, since nobody is followed elsewhere. No proxy is asked. What is
// longer than the request allows is a failure.
class Client {
 public:
  static Client plain();   // HTTP only
  static Client secure();  // HTTPS only, to servers that this machine's root certificates vouch for
  // HTTPS only, to servers that this certificate (PEM) vouches for, and no other.
  static Client secure(std::string root_certificate);
  Client(Client&&) noexcept;
  Client& operator=(Client&&) noexcept;
  ~Client();

  // An error of the kind `other` says that the request could not even be tried, and the text
  // `OTHER_DATE` that the server's certificate is not valid today, as this machine has it.
  IoResult<Response> send(const Request& request, const Deadline& deadline) const;

 private:
  struct Impl;
  explicit Client(std::unique_ptr<Impl> impl);

  std::unique_ptr<Impl> impl_;
};

// A single request over plain HTTP.
IoResult<Response> send(const Request& request, const Deadline& deadline);

}  // namespace korvane::web_client
