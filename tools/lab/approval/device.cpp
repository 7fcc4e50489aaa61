// An approval device in a process of its own. `korvane-lab command` makes and opens safes with it.

#include <filesystem>
#include <thread>

#include "desktop/approval_device/services/local_device.hpp"
#include "desktop/platform/testing/file_keychain.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {
namespace {

using namespace approval_device;
using namespace std::chrono_literals;

constexpr std::string_view SLOT_PASSWORD = "only for this test";

std::string folder_of(const Call& call) {
  if (call.arguments().size() != 1) give_up("name the device's folder");
  return std::filesystem::absolute(call.arguments()[0]);
}

void print(const LedgerStatus& status) {
  if (status.state == LedgerStatus::State::active) {
    say("{} of {} openings remain", status.remaining, status.allowance);
  } else if (status.state == LedgerStatus::State::revoked) {
    say("revoked");
  } else {
    say("its memory is unavailable");
  }
}

// Runs the device until the process is killed. The device loses nothing by that.
Result<> run_device(const Call& call) {
  const std::string folder = folder_of(call);
  std::filesystem::create_directories(folder);
  auto locks = system::PrivateDirectory::create(folder + "/locks");
  if (!locks) give_up("cannot write to " + folder);
  platform::FileKeychain keychain(folder + "/keychain");
  const PlatformMarker markers(keychain, *std::move(locks));
  const SystemClock clock;
  const LocalDevice::Place place{folder + "/slot", markers, clock};
  if (!set_aside_revoked(place.slot_directory)) give_up("the slot cannot be read");

  const bool known = std::filesystem::exists(place.slot_directory);
  const auto anybody = [](const auto&, std::uint64_t, bool) {
    return std::optional(SecretBytes(bytes_of(SLOT_PASSWORD)));
  };
  const auto device = KORVANE_TRY(known ? LocalDevice::resume(place, SLOT_PASSWORD)
                                        : LocalDevice::begin_enrollment(place, anybody));
  say("address {}, identifier {}", device->address().text(), to_hex(device->identifier()));
  if (!known) say("waits for an enrolment");

  std::optional<LedgerStatus> shown;
  while (device->is_running()) {
    const auto status = device->ledger_status();
    if (status && status != shown) print(*status);
    shown = status;
    std::this_thread::sleep_for(50ms);
  }
  return fail("the device has ended");
}

const Subcommand DEVICE{
    "approval device", "Runs an approval device until it is killed", run_device, {}, "DIR"};
}  // namespace
}  // namespace korvane::lab
