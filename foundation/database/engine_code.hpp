#pragma once

#include <lmdb.h>

#include "foundation/database/failure.hpp"

namespace korvane::database {

// What an error number of the operating system or a return code of the engine means.
Failure failure_of(int code);

inline std::unexpected<Failure> failed(int code) { return std::unexpected(failure_of(code)); }
inline std::unexpected<Failure> failed(Failure failure) { return std::unexpected(failure); }

}  // namespace korvane::database
