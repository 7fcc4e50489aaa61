#include "foundation/system/log/operator_line.hpp"

#include <unistd.h>

#include <mutex>
#include <string>

#include "foundation/system/files/descriptor.hpp"

namespace korvane::system {

void operator_line(std::string_view text) {
  static std::mutex mutex;
  std::string line(text);
  line += '\n';
  const std::scoped_lock held(mutex);
  // A failure is ignored, because there is no other way to report it.
  static_cast<void>(write_all(STDERR_FILENO, bytes_of(line)));
}

}  // namespace korvane::system
