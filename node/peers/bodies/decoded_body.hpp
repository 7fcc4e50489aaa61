#pragma once

#include <functional>
#include <optional>
#include <utility>

#include "chain/ledger/blocks/body.hpp"
#include "chain/ledger/execution/fetch_timing.hpp"
#include "chain/ledger/headers/header.hpp"

namespace korvane::peers {

// A body as it came from a peer. Its bytes are those that the header commits to.
class DecodedBody {
 public:
  explicit DecodedBody(ledger::Body body) : body_(std::move(body)) {}
  // Bytes that are no block body, for a codec that takes them all the same.
  explicit DecodedBody(Bytes bytes) : bytes_(std::move(bytes)) {}

  ByteView bytes() const { return body_ ? body_->bytes() : ByteView(bytes_); }
  const ledger::Body& body() const { return body_.value(); }
  ledger::Body take_body() && { return std::move(body_).value(); }

 private:
  std::optional<ledger::Body> body_;
  Bytes bytes_;
};

// Reads the body of the block with this header, or says why it is none.
using BodyCodec = std::function<Result<DecodedBody>(const ledger::Header&, Bytes)>;

// For real blocks.
BodyCodec block_bodies(const ledger::BodyPolicy& policy);

}  // namespace korvane::peers
