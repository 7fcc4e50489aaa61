#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <system_error>

#include "foundation/values/errors/command_error.hpp"

namespace korvane::crypto {

// Why something failed with a safe or another sealed record. A wrong password, a wrong key and
// damaged data are one and the same, so that nobody learns from the answer which it was.
enum class SafeError : std::uint8_t {
  io,
  invalid_format,
  authentication,
  invalid_password,
  invalid_name,
  read_only,
  busy,
  limit,
  random,
  unsupported,
  name_taken,
  disk_full,
  file_changed,
  no_access,
  moved,
  // The first sentence of these is that of `io`, `invalid_name` or `invalid_format`; the second
  // says what to do.
  destination_taken,
  no_safe,
  linked,
  refused_name,
  // Of safes that another program has changed.
  conflicted_copies,
  piece_missing,
  piece_damaged,
  index_missing,
};

template <class T = void>
using SafeResult = std::expected<T, SafeError>;

std::string_view text(SafeError error);

// What the web interface gets: for all of these the code SAFE_OPERATION_FAILED.
CommandError safe_operation_failed(std::string message);
CommandError safe_operation_failed(SafeError error);
// An error of the operating system that no safe was part of keeps its own text and number.
CommandError safe_operation_failed(const std::error_code& error);
// The same when a finished temporary file could not take its name.
CommandError temporary_file_not_kept(const std::error_code& error);

}  // namespace korvane::crypto
