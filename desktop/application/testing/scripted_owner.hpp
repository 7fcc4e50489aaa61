#pragma once

#include <functional>
#include <mutex>

#include "desktop/application/commands/controlled_commands.hpp"

namespace korvane::application {

// An owner whose identity follows from any text that `answer` gives when he is asked for his
// phrase; nothing declines. His public key is kept in a file, so that the next run knows it.
class ScriptedOwner : public Owner {
 public:
  using Answer = std::function<std::optional<std::string>(const std::string& question)>;

  ScriptedOwner(platform::Path key_file, Answer answer)
      : key_file_(std::move(key_file)), answer_(std::move(answer)) {}

  CommandResult<bool> prepare() override;
  CommandResult<> with_identity(const Cancellation& cancellation, const Use& use) override;
  std::optional<crypto::MlDsaPublicKey> control_key() override;

  void clear();

 private:
  platform::Path key_file_;
  Answer answer_;
  std::mutex mutex_;
  std::optional<approval_device::OwnerIdentity> identity_;
};

}  // namespace korvane::application
