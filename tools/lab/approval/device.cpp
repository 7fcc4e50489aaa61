// An approval device in a process of its own, and a safe that needs it.

#include <filesystem>
#include <fstream>
#include <thread>

#include "desktop/approval_device/services/local_device.hpp"
#include "desktop/approval_device/services/owner_commands.hpp"
#include "desktop/approval_device/testing/example_safe.hpp"
#include "desktop/approval_device/testing/example_slot.hpp"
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

// Runs until it is killed; it loses nothing by that.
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
  const std::string address = device->address().text(), name = to_hex(device->identifier());
  std::ofstream(folder + "/device") << address << " " << name << "\n";
  say("{} {}", address, name);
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

LocalPeer peer_of(const std::string& folder) {
  std::ifstream file(folder + "/device");
  std::string address, identifier;
  file >> address >> identifier;
  const auto peer = LocalPeer::parse(address, identifier);
  if (!peer) give_up("no device runs in " + folder);
  return *peer;
}

// The safe's folder: a seed and the wrapped key.
struct StoredSafe {
  Id seed;
  WrappedKey wrapped;

  static StoredSafe read(const std::string& folder) {
    std::ifstream file(folder + "/safe");
    std::string seed, nonce, sealed;
    file >> seed >> nonce >> sealed;
    const auto a = from_hex<32>(seed);
    const auto b = from_hex<24>(nonce);
    const auto c = from_hex<48>(sealed);
    if (!a || !b || !c) give_up("no safe was enrolled in " + folder);
    return {*a, {*b, *c}};
  }
  void write(const std::string& folder) const {
    std::ofstream(folder + "/safe")
        << to_hex(seed) << " " << to_hex(wrapped.nonce) << " " << to_hex(wrapped.sealed) << "\n";
  }
  ExampleSafe with(const std::string& password) const {
    ExampleSafe safe(seed, password);
    safe.wrapped = wrapped;
    return safe;
  }
};

Result<> readable(const CommandResult<>& result) {
  return result ? Result<>() : fail(result.error().message);
}

Result<> enrol(const Call& call) {
  const std::string folder = folder_of(call);
  const LocalPeer device = peer_of(folder);
  const Id seed = random_id();
  const ExampleSafe safe(seed, call.text("--password", "password"));
  auto session = device.connect(folder_key_id(safe.folder.public_key()), {});
  if (!session) return fail(session.error().message);
  const auto request = safe.enrollment(device.identifier, call.number("--openings", 3),
                                       SystemClock().unix_seconds());
  if (!submit_enrollment(*session, safe.owner, request)) {
    return fail("The controlled safe could not be enrolled.");
  }
  StoredSafe{seed, safe.wrapped}.write(folder);
  say("enrolled");
  return {};
}

Result<> open(const Call& call) {
  const std::string folder = folder_of(call);
  const ExampleSafe safe = StoredSafe::read(folder).with(call.text("--password", "password"));
  const auto key = safe.open(peer_of(folder), call.text("--password", "password"));
  if (!key) return fail(key.error().message);
  if (!(*key == safe.key)) return fail("this is not the safe's key");
  say("opened");
  return {};
}

Result<> command(const Call& call, const OwnerRequest& request) {
  const std::string folder = folder_of(call);
  const ExampleSafe safe = StoredSafe::read(folder).with("any");
  const LocalPeer device = peer_of(folder);
  KORVANE_TRY(readable(submit_command([&] { return device.connect({}, {}); }, safe.owner,
                                      safe.record, request, SystemClock())));
  say("confirmed");
  return {};
}

Result<> refill(const Call& call) {
  return command(call, Refill{call.number("--total", 3), call.number("--more", 3)});
}

Result<> revoke(const Call& call) { return command(call, Revocation{}); }

const Option PASSWORD{"--password", "WORDS", "of the safe"};

const Subcommand DEVICE{
    "approval device", "Runs an approval device until it is killed", run_device, {}, "DIR"};
const Subcommand ENROL{"approval enrol",
                       "Makes a safe that opens only with the device's approval",
                       enrol,
                       {PASSWORD, {"--openings", "COUNT", "how often it may be opened (3)"}},
                       "DIR"};
const Subcommand OPEN{"approval open", "Opens that safe", open, {PASSWORD}, "DIR"};
const Subcommand REFILL{"approval refill",
                        "Allows more openings",
                        refill,
                        {{"--total", "COUNT", "allowed so far, as the device shows it (3)"},
                         {"--more", "COUNT", "to add (3)"}},
                        "DIR"};
const Subcommand REVOKE{"approval revoke", "Allows no more openings, ever", revoke, {}, "DIR"};

}  // namespace
}  // namespace korvane::lab
