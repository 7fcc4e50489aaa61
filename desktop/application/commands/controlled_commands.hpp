#pragma once

#include <functional>

#include "desktop/application/commands/safe_commands.hpp"
#include "desktop/approval_device/protocol/owner_identity.hpp"
#include "foundation/concurrency/time/clock.hpp"

namespace korvane::application {

// Whose controlled safes this application makes and opens. Locked after the bridge of the safes.
class Owner {
 public:
  using Use = std::function<CommandResult<>(const approval_device::OwnerIdentity& identity,
                                            const Cancellation& cancellation)>;

  virtual ~Owner() = default;

  // Makes sure that his identity is at hand, and asks the user for it if it is not. False when he
  // declines.
  virtual CommandResult<bool> prepare() = 0;
  // Nobody can lock the identity meanwhile; who wants to cancels the use, whose flag is a child of
  // the caller's.
  virtual CommandResult<> with_identity(const Cancellation& cancellation, const Use& use) = 0;
  // Is mostly known without asking anybody, so that no opening needs his phrase. Nothing before he
  // had his first identity, or if its file was lost: then it takes a preparation.
  virtual std::optional<crypto::MlDsaPublicKey> control_key() = 0;
};

struct ControlledServices {
  SafeServices safes;
  Owner& owner;
  const Clock& clock;
};

// The two commands that make and manage safes which need an approval device. From then on, those
// that open safes open such ones too.
void add_controlled_commands(CommandTable& table, const ControlledServices& services);

}  // namespace korvane::application
