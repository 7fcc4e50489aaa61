#include "desktop/application/testing/scripted_owner.hpp"

#include <fstream>

#include "foundation/crypto/hashing/sha2.hpp"

namespace korvane::application {

CommandResult<bool> ScriptedOwner::prepare() {
  const std::lock_guard held(mutex_);
  if (identity_) return true;
  const auto phrase = answer_("Enter the owner recovery phrase");
  if (!phrase) return false;
  identity_.emplace(crypto::sha256(bytes_of(*phrase)).bytes);
  std::ofstream(key_file_) << to_hex(identity_->control_key());
  return true;
}

CommandResult<> ScriptedOwner::with_identity(const Cancellation& cancellation, const Use& use) {
  const std::lock_guard held(mutex_);
  if (identity_) return use(*identity_, cancellation);
  return std::unexpected(CommandError{"OWNER_UNAVAILABLE", "The owner identity is unavailable."});
}

std::optional<crypto::MlDsaPublicKey> ScriptedOwner::control_key() {
  std::string hex;
  std::ifstream(key_file_) >> hex;
  return from_hex<1952>(hex);
}

void ScriptedOwner::clear() {
  const std::lock_guard held(mutex_);
  identity_.reset();
}

}  // namespace korvane::application
