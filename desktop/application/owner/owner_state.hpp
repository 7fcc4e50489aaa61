#pragma once

#include <cstdint>
#include <mutex>
#include <optional>

#include "desktop/application/commands/controlled_commands.hpp"
#include "desktop/platform/dialogs.hpp"
#include "desktop/prompts/prompt.hpp"
#include "foundation/concurrency/threads/guarded.hpp"

namespace korvane::application {

CommandError owner_unavailable();

// The one owner of this installation, for as long as his identity is in memory. Two files of the
// application's data say who he is; only his phrase brings the identity back:
//   owner-control-v1.id    32 bytes, his identifier. It decides.
//   owner-control-v1.key   his public key, so that his safes open without the phrase
class OwnerState final : public Owner {
 public:
  struct Services {
    std::optional<platform::Path> data_directory;
    platform::Dialogs& dialogs;
    prompts::Screen screen;
  };
  explicit OwnerState(Services services) : services_(std::move(services)) {}

  // Asks the user; one preparation at a time. False also if everything was locked meanwhile.
  CommandResult<bool> prepare() override;
  CommandResult<> with_identity(const Cancellation& cancellation, const Use& use) override;
  std::optional<crypto::MlDsaPublicKey> control_key() override;

  CommandResult<std::string> identifier();  // 64 hexadecimal digits

  // Wipes the identity. What uses it is cancelled and waited for. `closing`: for good.
  void clear(bool closing);

 private:
  struct Lifecycle {
    std::uint64_t generation = 0;  // of clearings
    std::optional<approval_device::OwnerIdentity> identity;
    bool closed = false;
  };
  // The use that has the lifecycle's lock.
  struct Running {
    Cancellation cancellation;
    int waiting_to_clear = 0;
  };

  CommandResult<Guarded<Lifecycle>::Lock> lock();

  const Services services_;
  std::mutex preparing_;
  Guarded<Lifecycle> lifecycle_;
  std::mutex running_mutex_;  // taken last
  Running running_;
};

}  // namespace korvane::application
