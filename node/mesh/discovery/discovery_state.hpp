#pragma once

#include "foundation/concurrency/threads/guarded.hpp"
#include "node/mesh/discovery/discovery.hpp"

// For the sources of this folder.
namespace korvane::mesh {

// What the threads of discovery share. Its lock is never held while a node is asked.
struct Discovery::State {
  struct Seed {
    Instant due;
    std::optional<Instant> last_answer;
    service_files::Destination destination;
  };

  explicit State(AddressBook book) : addresses(std::move(book)) {}

  AddressBook addresses;
  std::vector<Id> anchors;

  // By the active policy.
  std::chrono::seconds introduction_window{policy::Limits().list_interval_seconds};
  std::size_t answer_limit = policy::Limits().list_batch;
  std::uint64_t policy_sequence = 0;  // whose seeds are here; 0: those of none

  Instant next_neighbour_query;
  Instant next_probe;
  Instant next_maintenance;
  Instant next_save;
  bool probe_turn = false;  // the last query was none

  std::optional<PortMapping> mapping;
  std::optional<std::string_view> mapping_failure;
  std::uint64_t mapping_generation = 0;
  std::optional<identity::SignedEndpoint> advertisement;
  std::optional<Instant> advertisement_confirmed;

  std::map<Id, Seed> seeds;
  std::map<Id, Instant> introductions;  // when each peer was answered last
  std::map<Id, Instant> legacy_peers;   // until when they are not asked for referrals

  bool changed = true;  // the address book, since it was saved
  bool persisted = false;
};

class Discovery::Shared {
 public:
  explicit Shared(AddressBook addresses) : state_(std::move(addresses)) {}

  Result<Guarded<State>::Lock> lock() { return state_.lock("mesh discovery state unavailable"); }

 private:
  Guarded<State> state_;
};

// 32 random bytes for one choice.
Result<Id> nonce();
// In seconds. Fails where the calendar is not set.
Result<std::uint64_t> unix_now(const Clock& clock);

}  // namespace korvane::mesh
