#include "foundation/database/failure.hpp"

#include <cerrno>

#include "foundation/database/engine_code.hpp"

namespace korvane::database {

std::string_view text(Failure failure) {
  switch (failure) {
    case Failure::missing:
      return "database, table or savepoint is missing";
    case Failure::exists:
      return "database or table exists already";
    case Failure::damaged:
      return "database file is damaged or cut short";
    case Failure::full:
      return "disk or database is full";
    case Failure::in_use:
      return "database file is in use";
    case Failure::not_private:
      return "database file is not private to this user";
    case Failure::refused:
      return "database file cannot be reached or was exchanged";
    case Failure::files:
      return "too many open files";
    case Failure::input_output:
      return "database file cannot be read or written";
  }
  return {};
}

Failure failure_of(int code) {
  switch (code) {
    case ENOENT:
    case MDB_NOTFOUND:
      return Failure::missing;
    case EEXIST:
    case MDB_KEYEXIST:
      return Failure::exists;
    case MDB_PAGE_NOTFOUND:
    case MDB_CORRUPTED:
    case MDB_VERSION_MISMATCH:
    case MDB_INVALID:
    case MDB_INCOMPATIBLE:
      return Failure::damaged;
    case ENOSPC:
    case EDQUOT:
    case EFBIG:
    case MDB_MAP_FULL:
    case MDB_DBS_FULL:
    case MDB_TXN_FULL:
      return Failure::full;
    case EACCES:
    case EPERM:
    case ELOOP:
    case EISDIR:
    case ENOTDIR:
    case ENXIO:
      return Failure::refused;
    case EWOULDBLOCK:
    case MDB_READERS_FULL:
      return Failure::in_use;
    case EMFILE:
    case ENFILE:
      return Failure::files;
    default:
      return Failure::input_output;
  }
}

}  // namespace korvane::database
