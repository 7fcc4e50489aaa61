#include "node/mining/testing/producing_node.hpp"

#include <fstream>

#include "foundation/values/json/json.hpp"

namespace korvane::mining {
namespace {

proofs::ProofGenesis prover_genesis() { return sync::HubNode::network().genesis.proof_genesis(); }

proofs::PaymentAddress any_address() {
  return must(proofs::RecipientViewKey::generate(proofs::Digest())).address();
}

}  // namespace

ProducingNode::ProducingNode(WorkerPool& workers)
    : pool(workers),
      events_(folder_.path(),
              {std::string(64, '0'), std::string(64, '0'), prover_genesis().network,
               prover_genesis().genesis, Id()},
              *node.clock),
      context{.directory = folder_.path(),
              .preferences = {any_address(), proofs::RewardMode::voyager},
              .search_threads = 2,
              .driver = node.driver,
              .hub = *node.hub,
              .events = events_,
              .status = status,
              .budget = node.budget,
              .verifier = std::make_shared<const proofs::MarkedVerifier>(prover_genesis(), workers),
              .make_prover = [](const proofs::ProofGenesis& genesis,
                                WorkerPool&) -> Result<std::unique_ptr<proofs::BlockProver>> {
                return std::make_unique<proofs::MarkedProver>(genesis);
              },
              .peers_ready = [](const BlockPosition&) { return true; },
              .stop = stop,
              .clock = node.clock,
              .sleep =
                  [this](std::chrono::milliseconds time) {
                    node.clock->advance(time);
                    while_waiting();
                  }} {}

void ProducingNode::add_padding(std::size_t count) {
  const auto driver = node.driver.lock_always();
  for (auto& padding : must(driver->prepare_padding_batch(count))) {
    must(driver->insert_padding(must(std::move(padding).prove(prover))));
  }
}

std::vector<JsonValue> ProducingNode::events(std::string_view kind) const {
  std::vector<JsonValue> events;
  std::ifstream log(folder_.path("native-block-events-0.jsonl"));
  for (std::string line; std::getline(log, line);) {
    JsonValue event = must(parse_json(bytes_of(line), line.size()));
    if (event.find("kind")->text() == kind) events.push_back(std::move(event));
  }
  return events;
}

}  // namespace korvane::mining
