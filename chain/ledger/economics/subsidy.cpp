#include "chain/ledger/economics/subsidy.hpp"

#include <algorithm>

#include "foundation/values/errors/result.hpp"

namespace korvane::ledger {
namespace {

constexpr std::uint64_t FIRST_SUBSIDY = 3394524515;
constexpr std::uint64_t LEAST_SUBSIDY = 100000000;
constexpr std::uint64_t PERIOD = 4032;       // blocks
constexpr std::uint64_t DECAY = 4268204354;  // factor, in units of 2^-32

}  // namespace

std::uint64_t block_subsidy(std::uint64_t height) {
  KORVANE_REQUIRE(height != 0, "the genesis has no subsidy");
  std::uint64_t subsidy = FIRST_SUBSIDY;
  for (std::uint64_t period = (height - 1) / PERIOD; period != 0; --period) {
    // Both factors are below 2^32, so the product fits 64 bits.
    subsidy = std::max((subsidy * DECAY) >> 32, LEAST_SUBSIDY);
    if (subsidy == LEAST_SUBSIDY) break;
  }
  return subsidy;
}

EconomicsResult<std::uint64_t> fee_base(std::uint64_t height) {
  if (height == 0) return std::unexpected(EconomicsError::invalid_height);
  return block_subsidy(height) / 1000;
}

std::uint64_t base_fee(std::uint64_t height) {
  return block_subsidy(std::max<std::uint64_t>(height, 1)) / 10000;
}

}  // namespace korvane::ledger
