#pragma once

#include <span>
#include <string>

#include "chain/ledger/snapshots/genesis.hpp"
#include "foundation/concurrency/threads/guarded.hpp"
#include "foundation/concurrency/threads/worker_pool.hpp"
#include "node/bootstrap/quarantine/header_cache.hpp"
#include "node/bootstrap/run/policy.hpp"
#include "node/bootstrap/run/progress.hpp"
#include "node/mesh/discovery/connector.hpp"
#include "node/peers/bodies/ownership/body_ownership.hpp"
#include "node/service_files/configuration/configuration.hpp"

namespace korvane::bootstrap {

// Somebody who may serve a signed checkpoint.
struct Source {
  std::size_t index = 0;  // in the list of the run
  service_files::Destination destination;
  std::optional<identity::SignedEndpoint> endpoint;  // of one whom this node has found by itself
};

// What all connections of a start have carried.
struct Accounting {
  std::uint64_t received = 0;
  std::uint64_t sent = 0;
  std::uint64_t sessions = 0;
};

// What a start works with. All that it refers to outlives the download.
struct Download {
  const std::string& directory;
  std::span<const Source> sources;  // those that this node has found by itself come first
  std::size_t ordinary_count = 0;
  std::uint64_t payload_each = 0;  // bytes that one source may bring
  HeaderCache* headers = nullptr;  // null: there is none, and nothing is remembered
  const ledger::Genesis& genesis;
  const mesh::Connector& connector;
  const Budget& budget;
  const peers::body_ownership::Registry& bodies;
  const SignedBootstrapPolicy& policy;
  Guarded<Accounting>& accounting;
  Reporter& progress;
  WorkerPool& pool;
};

}  // namespace korvane::bootstrap
