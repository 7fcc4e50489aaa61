#include "foundation/system/machine/machine.hpp"

#include <sched.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <ranges>
#include <set>
#include <sstream>
#include <utility>

#include "foundation/values/numbers/decimal.hpp"

namespace korvane::system {

namespace {

std::string text_at(const std::filesystem::path& path) {
  std::ifstream file(path);
  std::ostringstream text;
  text << file.rdbuf();
  return std::move(text).str();
}

std::string_view trim(std::string_view text) {
  constexpr std::string_view blank = " \t\r\n";
  const auto begin = std::min(text.find_first_not_of(blank), text.size());
  return text.substr(begin, text.find_last_not_of(blank) + 1 - begin);
}

// Calls `use(key, value)` for every line of the form "key : value".
template <class Use>
void for_each_pair(std::string_view text, Use use) {
  for (const auto part : std::views::split(text, '\n')) {
    const std::string_view line(part.begin(), part.end());
    const auto colon = line.find(':');
    if (colon != std::string_view::npos)
      use(trim(line.substr(0, colon)), trim(line.substr(colon + 1)));
  }
}

}  // namespace

Processor processor() { return processor_from(text_at("/proc/cpuinfo")); }

Processor processor_from(std::string_view cpuinfo) {
  Processor found;
  std::uint64_t logical = 0;
  std::string_view package;
  std::set<std::pair<std::string_view, std::string_view>> cores;
  for_each_pair(cpuinfo, [&](std::string_view key, std::string_view value) {
    if (key == "processor") ++logical;
    if (key == "model name" && !found.model && !value.empty()) found.model = std::string(value);
    if (key == "physical id") package = value;
    if (key == "core id") cores.emplace(package, value);
  });
  if (logical > 0) found.logical_cores = logical;
  if (!cores.empty()) found.physical_cores = cores.size();
  return found;
}

unsigned available_processors() {
  cpu_set_t set;
  if (sched_getaffinity(0, sizeof set, &set) != 0) return 1;
  return static_cast<unsigned>(std::max(CPU_COUNT(&set), 1));
}

std::vector<std::string_view> instruction_sets() {
  std::vector<std::string_view> found;
  // Not a loop, because the compiler's function takes only literals.
  if (__builtin_cpu_supports("aes")) found.emplace_back("aes");
  if (__builtin_cpu_supports("avx2")) found.emplace_back("avx2");
  if (__builtin_cpu_supports("bmi2")) found.emplace_back("bmi2");
  if (__builtin_cpu_supports("avx512f")) found.emplace_back("avx512f");
  if (__builtin_cpu_supports("avx512bw")) found.emplace_back("avx512bw");
  if (__builtin_cpu_supports("avx512vl")) found.emplace_back("avx512vl");
  if (__builtin_cpu_supports("avx512dq")) found.emplace_back("avx512dq");
  if (__builtin_cpu_supports("avx512vbmi2")) found.emplace_back("avx512_vbmi2");
  if (__builtin_cpu_supports("avx512ifma")) found.emplace_back("avx512ifma");
  return found;
}

Memory memory() { return memory_from(text_at("/proc/meminfo")); }

Memory memory_from(std::string_view meminfo) {
  Memory found;
  for_each_pair(meminfo, [&](std::string_view key, std::string_view value) {
    auto* target = key == "MemTotal"       ? &found.total
                   : key == "MemAvailable" ? &found.available
                                           : nullptr;
    if (target == nullptr || !value.ends_with(" kB")) return;
    const auto kilobytes = u64_from_decimal(trim(value.substr(0, value.size() - 3)));
    if (kilobytes) *target = checked_mul<std::uint64_t>(*kilobytes, 1024);
  });
  if (!found.total) found.available.reset();
  if (found.available) found.available = std::min(*found.available, *found.total);
  return found;
}

Power power() { return power_from("/sys/class/power_supply"); }

// Only batteries that supply the whole machine count; the others belong to mice and headphones.
Power power_from(const std::string& supplies) {
  bool battery = false;
  bool charging = false;
  bool discharging = false;
  std::optional<bool> mains;
  std::error_code error;
  std::filesystem::directory_iterator entries(supplies, error);
  if (error == std::errc::no_such_file_or_directory) return {false, PowerSource::no_battery};
  if (error) return {};
  for (; entries != std::filesystem::directory_iterator(); entries.increment(error)) {
    const auto& folder = entries->path();
    const auto type = text_at(folder / "type");
    if (trim(type) == "Battery" && trim(text_at(folder / "scope")) != "Device") {
      const auto status = text_at(folder / "status");
      battery = true;
      discharging |= trim(status) == "Discharging";
      charging |=
          trim(status) == "Charging" || trim(status) == "Full" || trim(status) == "Not charging";
    } else if (trim(type) == "Mains") {
      mains = mains.value_or(false) || trim(text_at(folder / "online")) == "1";
    }
  }
  if (!battery) return {false, PowerSource::no_battery};
  if (mains == true || (!mains && charging && !discharging)) return {true, PowerSource::external};
  if (mains == false || discharging) return {true, PowerSource::battery};
  return {true, PowerSource::unknown};
}

std::optional<IpAddress> default_ipv4_gateway() { return gateway_from(text_at("/proc/net/route")); }

// Columns: interface, destination, gateway, flags, references, use, metric, mask. Addresses are hex
// numbers in the processor's byte order, so their first byte stands last.
std::optional<IpAddress> gateway_from(std::string_view routes) {
  constexpr unsigned long up_and_gateway = 3;
  std::optional<IpAddress> found;
  unsigned long lowest = 0;
  std::istringstream lines{std::string(routes)};
  for (std::string line; std::getline(lines, line);) {
    std::istringstream columns(line);
    std::string interface;
    unsigned long destination = 0, gateway = 0, flags = 0, references = 0, use = 0, metric = 0,
                  mask = 0;
    columns >> interface >> std::hex >> destination >> gateway >> flags >> std::dec >> references >>
        use >> metric >> std::hex >> mask;
    if (!columns || destination != 0 || mask != 0 || (flags & up_and_gateway) != up_and_gateway)
      continue;
    if (found && metric >= lowest) continue;
    lowest = metric;
    const auto byte = [&](int index) { return static_cast<std::uint8_t>(gateway >> (8 * index)); };
    found = IpAddress::v4(byte(0), byte(1), byte(2), byte(3));
  }
  return found;
}

}  // namespace korvane::system
