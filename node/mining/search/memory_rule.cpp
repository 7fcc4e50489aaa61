#include "node/mining/search/memory_rule.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "foundation/system/log/operator_line.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::mining {
namespace {

constexpr std::uint64_t GIB = std::uint64_t{1} << 30;

}  // namespace

std::optional<std::uint64_t> effective_available(const system::Memory& memory) {
  if (!memory.total || !memory.available) return std::nullopt;
  return std::min(*memory.total, *memory.available);
}

Result<> admit_mode(ledger::MiningMode mode, const system::Memory& memory) {
  const auto available = effective_available(memory);
  if (!available) return fail("Available memory could not be measured. Mining did not start.");
  const bool fast = mode == ledger::MiningMode::fast;
  const std::uint64_t minimum = (fast ? 12 : 7) * GIB;
  // Some systems have two measures of available memory. Linux has one, so the line gives it twice.
  system::operator_line(
      fmt::format("Mining memory: mode={} previous_available_bytes={} effective_available_bytes={} "
                  "minimum_bytes={}",
                  fast ? "fast" : "light", *available, *available, minimum));
  if (*available >= minimum) return {};
  return fail(fast ? "Fast mining requires at least 12 GiB of available memory. Close other "
                     "applications and try again."
                   : "Light mining requires at least 7 GiB of available memory. Close other "
                     "applications and try again.");
}

std::size_t further_proofs(std::optional<std::uint64_t> available) {
  return std::min<std::uint64_t>(saturating_sub(available.value_or(0), 2 * GIB) / GIB, 2);
}

}  // namespace korvane::mining
