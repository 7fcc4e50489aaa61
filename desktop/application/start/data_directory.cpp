#include "desktop/application/start/data_directory.hpp"

#include <sys/stat.h>

#include <cstdlib>
#include <system_error>

#include "desktop/platform/application_identifier.hpp"
#include "foundation/system/files/paths.hpp"
#include "foundation/system/files/private_directory.hpp"

namespace korvane::application {

std::optional<platform::Path> data_directory() {
  const auto variable = [](const char* name) {
    const char* const value = std::getenv(name);
    return platform::Path(value == nullptr ? "" : value);
  };
  platform::Path parent = variable("XDG_DATA_HOME");
  if (!parent.is_absolute()) parent = variable("HOME") / ".local" / "share";
  if (!parent.is_absolute()) return std::nullopt;
  std::error_code ignored;  // if this fails, so does the next step
  std::filesystem::create_directories(parent, ignored);
  if (const auto real = system::real_path(parent)) parent = *real;
  const platform::Path directory = parent / platform::APPLICATION_IDENTIFIER;
  // Errors are ignored: this refuses a link, which a user may have left here after moving the
  // folder to another disk.
  std::ignore = system::PrivateDirectory::create(directory, {system::Access::any});
  std::ignore = chmod(directory.c_str(), 0700);
  return directory;
}

}  // namespace korvane::application
