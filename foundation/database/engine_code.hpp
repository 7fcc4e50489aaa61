#pragma once

#include <lmdb.h>

#include <type_traits>
#include <utility>

#include "foundation/database/failure.hpp"
#include "foundation/system/files/file_error.hpp"

namespace korvane::database {

// What an error number of the operating system or a return code of the engine means.
Failure failure_of(int code);

inline Failure failure_of(const system::FileError& error) {
  // Without a number the file itself was not to the rules.
  return error.number == 0 ? Failure::not_private : failure_of(error.number);
}

template <class T>
DatabaseResult<T> of_database(system::FileResult<T> result) {
  if (!result) return std::unexpected(failure_of(result.error()));
  if constexpr (std::is_void_v<T>) {
    return {};
  } else {
    return *std::move(result);
  }
}

inline std::unexpected<Failure> failed(int code) { return std::unexpected(failure_of(code)); }
inline std::unexpected<Failure> failed(Failure failure) { return std::unexpected(failure); }

}  // namespace korvane::database
