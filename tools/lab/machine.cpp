#include <blake3.h>
#include <lmdb.h>
#include <oneapi/tbb/version.h>
#include <openssl/crypto.h>
#include <sodium.h>

#include "tools/lab/lab.hpp"

namespace korvane::lab {
namespace {

Result<> machine(const Call&) {
  say("libraries");
  say("  OpenSSL    {}", OpenSSL_version(OPENSSL_VERSION_STRING));
  say("  BLAKE3     {}", blake3_version());
  say("  RandomX    salt {}", KORVANE_RANDOMX_SALT);
  say("  libsodium  {}", sodium_version_string());
  say("  LMDB       {}", MDB_VERSION_STRING);
  say("  oneTBB     {}", TBB_runtime_version());
  return {};
}

const Subcommand MACHINE{"machine", "Prints which libraries this machine offers", machine};

}  // namespace
}  // namespace korvane::lab
