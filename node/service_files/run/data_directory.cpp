#include "node/service_files/run/data_directory.hpp"

#include <cstring>

#include "foundation/system/files/paths.hpp"

namespace korvane::service_files {

Error unreachable(std::string text, const std::string& path, const system::FileError& error) {
  if (error.number == 0) return {std::move(text), path};
  return {std::move(text), path + ": " + std::strerror(error.number)};
}

Result<std::string> data_directory(const std::string& path) {
  const auto unavailable = [&path](const system::FileError& error) {
    return unreachable("service directory unavailable", path, error);
  };
  const auto facts = KORVANE_TRY(map_error(system::facts_at(path), unavailable));
  if (!system::keeps_to(facts, system::FileKind::directory, SERVICE_RULES)) {
    return fail("service directory must be real and private", path);
  }
  return map_error(system::real_path(path), unavailable);
}

Result<system::PrivateDirectory> open_directory(const std::string& path) {
  const auto real = KORVANE_TRY(data_directory(path));
  return map_error(system::PrivateDirectory::open(real, SERVICE_RULES),
                   [&real](const system::FileError& error) {
                     return unreachable("service directory unavailable", real, error);
                   });
}

Error open_error(const system::PrivateDirectory& directory, std::string_view name,
                 const system::FileError& error) {
  const auto text = [&]() -> std::string_view {
    if (error.step == system::FileStep::inspect) return "private service file metadata unavailable";
    if (error.step == system::FileStep::changed)
      return "private service file changed while opening";
    const auto facts = directory.facts(name);
    if (!facts || !*facts) return "private service file unavailable";
    if (!system::keeps_to(**facts, system::FileKind::file, SERVICE_RULES)) {
      return "invalid private service file";
    }
    return "private service file open failed";
  };
  return unreachable(std::string(text()), std::string(name), error);
}

std::string cause_of_write(const system::FileError& error) {
  switch (error.number) {
    case ENOSPC:
    case EDQUOT:
    case EFBIG:
      return "the disk is full";
    case EROFS:
      return "the disk is read-only";
    case EIO:
      return "the disk has a fault";
    default:
      return "";
  }
}

}  // namespace korvane::service_files
