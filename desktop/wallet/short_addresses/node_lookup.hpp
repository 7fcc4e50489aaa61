#pragma once

#include <functional>
#include <optional>
#include <string>

#include "chain/addresses/verifier.hpp"
#include "desktop/wallet/records/scopes.hpp"
#include "foundation/values/errors/io_error.hpp"

namespace korvane::wallet {

// What the node that runs on this machine says of a short address:
//   1  version, 3      1  status      1  blocks above the record, 32 at most      1  are these 32?
//   2350  the signed record, if it has one
struct LookupReply {
  enum class Status : std::uint8_t { found, not_found, busy, quarantined };
  static constexpr std::uint8_t FINAL_DEPTH = 32;
  static constexpr std::size_t HEAD_BYTES = 4;

  Status status = Status::not_found;
  std::uint8_t depth = 0;
  ByteView record;  // in the bytes that were decoded

  static std::optional<LookupReply> decode(ByteView bytes);
};

// Asks the socket of a node that belongs to `user`. Gives what `decode` accepts. The kind of error
// `invalid_data` says that the node has answered, and wrongly.
IoResult<Bytes> query_socket(const std::string& path, std::uint32_t user, const Id& fingerprint);

// The same for the node of the network, if one runs: whoever runs it knows where its socket is.
using NodeLookup = std::function<IoResult<Bytes>(const WalletScope& scope, const Id& fingerprint)>;

}  // namespace korvane::wallet
