#pragma once

#include <cstdint>
#include <expected>
#include <string_view>

#include "foundation/values/bytes/bytes.hpp"

namespace korvane::addresses {

// Why something of the signed directory is not believed.
struct DirectoryWireError {
  enum class Kind : std::uint8_t {
    invalid_encoding,
    wrong_chain,
    untrusted_anchor,  // not the directory's key, or one that proves nothing
    registration_expired,
    fingerprint_mismatch,
    invalid_server_signature,
    invalid_work_proof,
    sequence_mismatch,
    duplicate_fingerprint,
    equivocation,  // the directory has signed two records for one position
  };

  Kind kind = Kind::invalid_encoding;
  Id fingerprint;  // the one that stands twice in a page, with `duplicate_fingerprint`
  Bytes evidence;  // what proves it to everybody, with `equivocation`

  bool operator==(const DirectoryWireError&) const = default;

  std::string_view code() const;  // "DIRECTORY_…"; programs rely on it
};

template <class T = void>
using DirectoryResult = std::expected<T, DirectoryWireError>;

[[nodiscard]] inline std::unexpected<DirectoryWireError> directory_fail(
    DirectoryWireError::Kind kind) {
  return std::unexpected(DirectoryWireError{kind, {}, {}});
}

}  // namespace korvane::addresses
