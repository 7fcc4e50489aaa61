#include <blake3.h>
#include <lmdb.h>
#include <oneapi/tbb/version.h>
#include <openssl/crypto.h>
#include <randomx.h>
#include <sodium.h>

#include "chain/stark/field/kernels.hpp"
#include "foundation/system/machine/machine.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {
namespace {

std::string_view name_of(stark::InstructionSet set) {
  switch (set) {
    case stark::InstructionSet::plain:
      return "plain x86-64 instructions";
    case stark::InstructionSet::avx2:
      return "AVX2";
    case stark::InstructionSet::avx512:
      return "AVX-512";
  }
  return "";
}

template <class T>
std::string or_unknown(const std::optional<T>& fact) {
  return fact ? fmt::format("{}", *fact) : "unknown";
}

std::string in_mib(const std::optional<std::uint64_t>& bytes) {
  return bytes ? fmt::format("{} MiB", *bytes >> 20) : "unknown";
}

Result<> machine(const Call&) {
  const system::Processor processor = system::processor();
  say("processor: {}", or_unknown(processor.model));
  say("  cores         {}, of them physical {}", or_unknown(processor.logical_cores),
      or_unknown(processor.physical_cores));
  say("  threads       {} can run side by side", system::available_processors());
  say("  instructions  {}", fmt::join(system::instruction_sets(), " "));
  const system::Memory memory = system::memory();
  say("memory: {}, available {}", in_mib(memory.total), in_mib(memory.available));
  say("proofs use {}", name_of(stark::instruction_set_in_use()));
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
