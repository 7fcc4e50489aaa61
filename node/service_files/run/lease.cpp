#include "node/service_files/run/lease.hpp"

#include "node/service_files/run/data_directory.hpp"

namespace korvane::service_files {

Result<Lease> Lease::acquire(const std::string& directory) {
  constexpr std::string_view name = "service.lock";
  auto path = KORVANE_TRY(data_directory(directory));
  const auto opened = KORVANE_TRY(open_directory(path));
  auto lock = system::LockFile::try_lock(opened, name, SERVICE_RULES);
  if (!lock && lock.error().step == system::FileStep::lock) {
    return fail("another service or operation holds the engineering lease");
  }
  if (!lock && lock.error().step == system::FileStep::changed) return fail("invalid service lease");
  if (!lock) return std::unexpected(open_error(opened, name, lock.error()));
  if (lock->facts().size > MOST_SERVICE_BYTES)
    return fail("invalid private service file", std::string(name));
  return Lease(std::move(path), *std::move(lock));
}

}  // namespace korvane::service_files
