#include "desktop/miner_control/control/miner_status.hpp"

#include "desktop/miner_control/control/mining_limits.hpp"

namespace korvane::miner {

namespace {

constexpr std::string_view REWARD_MODES[] = {"voyager", "holder"};
constexpr std::string_view MODES[] = {"fast", "light"};
constexpr std::string_view PHASES[] = {
    "not_started", "paused",    "power_paused", "power_unknown",    "failed",
    "starting",    "preparing", "dataset",      "mining",           "pausing",
    "other_chain", "disk_full", "error",        "recovery_required"};
static_assert(std::size(PHASES) == static_cast<std::size_t>(Phase::recovery_required) + 1);

const char* text(system::PowerSource source) {
  switch (source) {
    case system::PowerSource::no_battery:
      return "no_battery";
    case system::PowerSource::external:
      return "external";
    case system::PowerSource::battery:
      return "battery";
    case system::PowerSource::unknown:
      break;
  }
  return "unknown";
}

}  // namespace

JsonWords json_words(RewardMode) { return {REWARD_MODES}; }
JsonWords json_words(Mode) { return {MODES}; }
JsonWords json_words(Phase) { return {PHASES}; }
std::string word(RewardMode mode) {
  return std::string(REWARD_MODES[static_cast<std::size_t>(mode)]);
}
std::string word(Mode mode) { return std::string(MODES[static_cast<std::size_t>(mode)]); }

Device Device::of_this_machine() {
  const system::Processor processor = system::processor();
  const system::Memory memory = system::memory();
  const system::Power power = system::power();
  const ThreadBudget threads = ThreadBudget::of_this_machine();
  Device device;
  device.model = processor.model;
  device.physical_cores = processor.physical_cores;
  device.logical_cores = processor.logical_cores;
  device.total_bytes = memory.total;
  device.available_bytes = available_memory(memory);
  device.mining_budget_bytes = mining_memory(memory);
  device.mining_budget_percent = MEMORY_PERCENT;
  device.portable = power.portable;
  device.power = text(power.source);
  device.recommended_threads = threads.recommended;
  const bool scarce =
      device.mining_budget_bytes && *device.mining_budget_bytes < AMPLE_LIGHT_MEMORY;
  device.recommended_light_threads =
      scarce ? std::min(threads.recommended, FEW_THREADS) : threads.recommended;
  device.maximum_threads = threads.maximum;
  return device;
}

}  // namespace korvane::miner
