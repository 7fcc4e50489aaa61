#include "node/chain_store/testing/made_branches.hpp"

namespace korvane::chain_store {

ledger::CommittedBlock MadeBranches::Block::committed() const {
  return {{}, header.chain_id, header.height, tip.id, header.execution_commitment};
}

std::shared_ptr<const ledger::Body> MadeBranches::body(std::uint64_t height) {
  auto& body = bodies_[height];
  if (!body) {
    const ledger::SampleBlock sample(network_, height);
    body = std::make_shared<const ledger::Body>(
        ledger::Body::encode(sample.body_parts(), network_.genesis.body_policy()).value());
  }
  return body;
}

MadeBranches::Branch MadeBranches::grow_on(ledger::HeaderTip tip, std::size_t blocks,
                                           std::uint64_t seconds, std::uint8_t variant) {
  Branch branch;
  Id execution;
  execution.bytes.fill(variant);
  for (std::size_t i = 0; i < blocks; ++i) {
    const auto body = this->body(tip.height + 1);
    const ledger::Header header =
        ledger::mine(rules, tip, tip.timestamps.newest() + seconds, execution, body->commitment());
    KORVANE_REQUIRE(tip.advance(header), "a mined header has an id");
    branch.push_back({header, body, tip});
  }
  return branch;
}

std::vector<ledger::Header> MadeBranches::headers_of(const Branch& branch) {
  std::vector<ledger::Header> headers;
  for (const Block& block : branch) headers.push_back(block.header);
  return headers;
}

}  // namespace korvane::chain_store
