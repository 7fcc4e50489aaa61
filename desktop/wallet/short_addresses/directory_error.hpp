#pragma once

#include <cstdint>
#include <expected>

#include "chain/addresses/directory_wire_error.hpp"
#include "desktop/wallet/channel/wallet_errors.hpp"
#include "foundation/values/errors/command_error.hpp"

namespace korvane::wallet {

// Why a short address leads nowhere.
enum class DirectoryError : std::uint8_t {
  invalid,              // somebody says what nobody can have signed
  conflict,             // two say different things
  propagating,          // too few have it so far
  unavailable,          // too few answer
  full,                 // the rest only when a short address is registered
  publication_unknown,  // it was sent, and nobody knows whether it has arrived
  work_exhausted,
};
template <class T = void>
using DirectoryOutcome = std::expected<T, DirectoryError>;

inline std::unexpected<DirectoryError> fail_with(DirectoryError error) {
  return std::unexpected(error);
}

// What the user is told.
CommandError bridge(DirectoryError error);
DirectoryError proof(const addresses::DirectoryWireError& error);

}  // namespace korvane::wallet
