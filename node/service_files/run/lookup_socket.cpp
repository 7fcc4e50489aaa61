#include "node/service_files/run/lookup_socket.hpp"

#include <fmt/format.h>
#include <sys/stat.h>

#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/system/files/paths.hpp"
#include "foundation/system/sockets/raw_address.hpp"
#include "foundation/system/sockets/socket_path.hpp"

namespace korvane::service_files {

namespace {

const crypto::HashContext SOCKET_NAME("pelmira directory lookup socket path v1");

IoResult<std::string> real_path(const std::string& path) {
  auto real = system::real_path(path);
  if (!real) return system::system_fail(real.error().number);
  return *std::move(real);
}

// The folder of the sockets. It lies in the system's temporary folder, where no user can remove the
// files of others.
IoResult<std::string> socket_directory(std::uint32_t user) {
  const auto temporary = KORVANE_TRY(real_path("/tmp"));
  struct stat facts{};
  if (lstat(temporary.c_str(), &facts) != 0) return system::system_fail();
  if (!S_ISDIR(facts.st_mode) || (facts.st_mode & S_ISVTX) == 0 || facts.st_uid != 0) {
    return io_fail(IoError::Kind::other,
                   "directory lookup requires a trusted system temporary directory");
  }
  return fmt::format("{}/pel-dir-{}", temporary, user);
}

}  // namespace

IoResult<std::string> runtime_socket_path(const std::string& data_directory, std::uint32_t user) {
  const auto real = KORVANE_TRY(real_path(data_directory));
  struct stat facts{};
  if (lstat(real.c_str(), &facts) != 0) return system::system_fail();
  if (!S_ISDIR(facts.st_mode) || facts.st_uid != user) return system::system_fail(EACCES);
  const auto directory = KORVANE_TRY(socket_directory(user));
  const auto name = to_hex(SOCKET_NAME.hash(bytes_of(real))).substr(0, 32);
  auto path = fmt::format("{}/pel-{}.sock", directory, name);
  KORVANE_TRY(system::validate_socket_path(path));
  return path;
}

IoResult<std::string> prepare_runtime_socket(const std::string& data_directory,
                                             std::uint32_t user) {
  auto path = KORVANE_TRY(runtime_socket_path(data_directory, user));
  const auto directory = path.substr(0, path.rfind('/'));
  if (mkdir(directory.c_str(), 0700) != 0 && errno != EEXIST) return system::system_fail();
  KORVANE_TRY(system::validate_private_directory(directory, user));
  return path;
}

}  // namespace korvane::service_files
