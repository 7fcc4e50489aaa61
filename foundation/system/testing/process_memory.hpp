#pragma once

#include <sys/types.h>

#include "foundation/values/bytes/bytes.hpp"

namespace korvane::system {

// All that a process can write to is one or the other.
enum class Pages { swappable, locked };

// Whether these bytes stand in such memory of the process.
bool process_holds(pid_t process, ByteView bytes, Pages pages);

}  // namespace korvane::system
