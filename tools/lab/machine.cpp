#include <blake3.h>
#include <lmdb.h>
#include <oneapi/tbb/version.h>
#include <openssl/crypto.h>
#include <randomx.h>
#include <sodium.h>

#include "chain/stark/field/kernels.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {
namespace {

std::string_view name_of(stark::InstructionSet set) {
  switch (set) {
    case stark::InstructionSet::plain:
      return "plain x86-64";
    case stark::InstructionSet::avx2:
      return "AVX2";
    case stark::InstructionSet::avx512:
      return "AVX-512";
  }
  return "";
}

Result<> machine(const Call&) {
  using stark::InstructionSet;
  say("proofs use {}", name_of(stark::instruction_set_in_use()));
  for (const auto set : {InstructionSet::plain, InstructionSet::avx2, InstructionSet::avx512}) {
    say("  {:<13} {}", name_of(set), stark::is_available(set) ? "available" : "missing");
  }
  const randomx_flags flags = randomx_get_flags();
  say("proof of work: compiled code {}, AES instructions {}",
      (flags & RANDOMX_FLAG_JIT) != 0 ? "yes" : "no",
      (flags & RANDOMX_FLAG_HARD_AES) != 0 ? "yes" : "no");
  say("libraries");
  say("  OpenSSL       {}", OpenSSL_version(OPENSSL_VERSION_STRING));
  say("  BLAKE3        {}", blake3_version());
  say("  RandomX       salt {}", KORVANE_RANDOMX_SALT);
  say("  libsodium     {}", sodium_version_string());
  say("  LMDB          {}", mdb_version(nullptr, nullptr, nullptr));
  say("  oneTBB        {}", TBB_runtime_version());
  return {};
}

const Subcommand MACHINE{"machine", "Prints what this machine offers to the programs", machine};

}  // namespace
}  // namespace korvane::lab
