#include "desktop/miner_control/control/mining_limits.hpp"

#include <algorithm>

namespace korvane::miner {

ThreadBudget ThreadBudget::for_processors(std::uint64_t count) {
  constexpr std::uint64_t MOST = 256;
  const std::uint64_t maximum = count <= 1 ? 1 : std::min(count - 1, MOST);
  return {count < 3 ? 1 : std::min(count - 2, maximum), maximum};
}

ThreadBudget ThreadBudget::of_this_machine() {
  return for_processors(system::available_processors());
}

std::optional<std::uint64_t> available_memory(const system::Memory& memory) {
  if (!memory.available || !memory.total) return std::nullopt;
  return std::min(*memory.available, *memory.total);
}

std::optional<std::uint64_t> mining_memory(const system::Memory& memory) {
  const auto available = available_memory(memory);
  if (!available) return std::nullopt;
  // The division comes first, so that nothing overflows.
  return *available / 100 * MEMORY_PERCENT + *available % 100 * MEMORY_PERCENT / 100;
}

}  // namespace korvane::miner
