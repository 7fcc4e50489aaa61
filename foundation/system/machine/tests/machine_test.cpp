#include "foundation/system/machine/machine.hpp"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "foundation/system/testing/temporary_directory.hpp"

namespace korvane::system {

TEST(Machine, KnowsThisOne) {
  EXPECT_GE(available_processors(), 1U);
  EXPECT_GE(processor().logical_cores.value_or(0), available_processors());
  EXPECT_GT(memory().available.value_or(0), 0U);
  EXPECT_LE(memory().available, memory().total);
}

TEST(Machine, CountsCoresOfSeveralPackages) {
  std::string text;
  for (const auto* ids : {"0 0", "0 1", "0 0", "0 1", "1 0", "1 1"}) {
    text += "processor\t: 9\nmodel name\t: Some Processor: 3 GHz\nphysical id\t: " +
            std::string(1, ids[0]) + "\ncore id\t\t: " + std::string(1, ids[2]) + "\n\n";
  }
  const auto found = processor_from(text);
  EXPECT_EQ(found.model, "Some Processor: 3 GHz");
  EXPECT_EQ(found.physical_cores, 4U);
  EXPECT_EQ(found.logical_cores, 6U);
  EXPECT_EQ(processor_from("").logical_cores, std::nullopt);
}

TEST(Machine, ReadsMemoryOrNothing) {
  const struct {
    std::string_view text;
    std::optional<std::uint64_t> total, available;
  } cases[] = {
      {"MemTotal:  8 kB\nMemFree: 1 kB\nMemAvailable:   3 kB\n", 8192, 3072},
      {"MemTotal:  8 kB\nMemAvailable:   9 kB\n", 8192, 8192},
      {"MemTotal:  8 kB\n", 8192, {}},
      {"MemAvailable:   3 kB\n", {}, {}},
      {"MemTotal:  18446744073709551615 kB\nMemAvailable: x kB", {}, {}},
  };
  for (const auto& [text, total, available] : cases) {
    EXPECT_EQ(memory_from(text).total, total) << text;
    EXPECT_EQ(memory_from(text).available, available) << text;
  }
}

TEST(Machine, TellsWhetherItRunsOnItsBattery) {
  using Supplies = std::vector<std::map<std::string, std::string>>;
  const std::map<std::string, std::string> plugged{{"type", "Mains\n"}, {"online", "1\n"}};
  const std::map<std::string, std::string> unplugged{{"type", "Mains\n"}, {"online", "0\n"}};
  const auto battery = [](const char* status) {
    return std::map<std::string, std::string>{{"type", "Battery\n"}, {"status", status}};
  };
  const std::map<std::string, std::string> mouse{
      {"type", "Battery\n"}, {"scope", "Device\n"}, {"status", "Discharging\n"}};
  const struct {
    Supplies supplies;
    std::optional<bool> portable;
    PowerSource source;
  } cases[] = {
      {{}, false, PowerSource::no_battery},
      {{plugged, mouse}, false, PowerSource::no_battery},
      {{plugged, battery("Not charging\n")}, true, PowerSource::external},
      {{unplugged, battery("Discharging\n")}, true, PowerSource::battery},
      {{unplugged, plugged, battery("Charging\n")}, true, PowerSource::external},
      {{battery("Discharging\n")}, true, PowerSource::battery},
      {{battery("Full\n")}, true, PowerSource::external},
      {{battery("Unknown\n")}, true, PowerSource::unknown},
  };
  for (const auto& [supplies, portable, source] : cases) {
    const TemporaryDirectory temporary;
    int number = 0;
    for (const auto& files : supplies) {
      const std::filesystem::path folder = temporary.path("supply" + std::to_string(number++));
      std::filesystem::create_directory(folder);
      for (const auto& [name, text] : files) std::ofstream(folder / name) << text;
    }
    const auto found = power_from(temporary.path());
    EXPECT_EQ(found.portable, portable);
    EXPECT_EQ(found.source, source) << supplies.size();
  }
  EXPECT_EQ(power_from("/no such folder").source, PowerSource::no_battery);
}

TEST(Machine, FindsTheGatewayOfTheBestDefaultRoute) {
  const std::string header =
      "Iface\tDestination\tGateway \tFlags\tRefCnt\tUse\tMetric\tMask\t\tMTU\tWindow\tIRTT\n";
  const std::string table = header +
                            "wlan0\t00000000\t0101A8C0\t0003\t0\t0\t600\t00000000\t0\t0\t0\n"
                            "eth0\t00000000\t0100000A\t0003\t0\t0\t100\t00000000\t0\t0\t0\n"
                            "tun0\t00000000\t0200000A\t0003\t0\t0\t50\t00000080\t0\t0\t0\n"
                            "eth0\t0000000A\t00000000\t0001\t0\t0\t100\t00FFFFFF\t0\t0\t0\n";
  EXPECT_EQ(gateway_from(table), IpAddress::v4(10, 0, 0, 1));
  EXPECT_EQ(gateway_from(header), std::nullopt);
}

}  // namespace korvane::system
