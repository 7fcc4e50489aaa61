#pragma once

#include <functional>
#include <optional>
#include <utility>
#include <vector>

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

// What peers must know of the inside of bodies. Several threads may call it.
struct BodyCodec {
  // Reads the body of the block with this header, or says why it is none.
  std::function<Result<DecodedBody>(const ledger::Header&, Bytes)> decode;
  // The pieces that a receiver needs first, in ascending order, beginning with 0.
  std::function<std::optional<std::vector<std::uint64_t>>(ByteView body)> index_pieces;

  // For real blocks.
  static BodyCodec for_blocks(const ledger::BodyPolicy& policy);
};

}  // namespace korvane::peers
