#include <gtest/gtest.h>
#include <signal.h>

#include "foundation/system/testing/temporary_directory.hpp"
#include "foundation/values/testing/results.hpp"
#include "tests/harness/node_network.hpp"

namespace korvane::harness {
namespace {

using namespace std::chrono_literals;

TEST(Finality, SignersAgreeOnABlockAndAKilledOneHasItAgain) {
  const system::TemporaryDirectory folder;
  NodeNetwork network = must(NodeNetwork::open(folder.path("network"), 3, Proofs::stand_ins));
  must(network.appoint_signers(2));
  must(network.start());
  for (int i = 0; i < 36; ++i) must(network.miner().mine({.transfers = 0}));
  const auto await_checkpoint = [&](std::size_t i) {
    must(network.node(i).await_status(
        [](const JsonValue& status) {
          const JsonValue* height = status.find("checkpoint_effective_height");
          return height != nullptr && height->u64() == 12;
        },
        Deadline(3min)));
  };
  for (std::size_t i = 0; i < network.size(); ++i) await_checkpoint(i);
  network.node(1).signal(SIGKILL);
  must(network.node(1).wait(Deadline(30s)));
  must(network.start_node(1));
  await_checkpoint(1);
  must(network.stop());
}

}  // namespace
}  // namespace korvane::harness
