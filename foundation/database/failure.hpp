#pragma once

#include <expected>
#include <string_view>

namespace korvane::database {

enum class Failure {
  missing,       // no such file, table or savepoint
  exists,        // the name is taken; nothing was replaced
  damaged,       // the file is no whole database; it was left as it is
  full,          // the disk, or the most that one file may hold
  refused,       // rights, a link, a file that is already open or was exchanged while open
  input_output,  // the disk failed
};

// A sentence for callers that have none of their own.
std::string_view text(Failure failure);

template <class T = void>
using DatabaseResult = std::expected<T, Failure>;

}  // namespace korvane::database
