#include "node/runtime/service/operator_requests.hpp"

namespace korvane::runtime {

namespace {

using local_services::operations::Mailbox;

Result<ledger::Header> stored_header(Resident& node, std::uint64_t height) {
  const auto driver = KORVANE_TRY(node.driver.lock(OWNER_POISONED));
  KORVANE_TRY(driver->store().ensure_exportable());
  const auto row = KORVANE_TRY(driver->store().compact(height));
  return row.header;
}

struct Taken final : mining::Operations::Submission {
  Taken(Resident& in, std::unique_ptr<Mailbox::Submission> taken)
      : node(in), submission(std::move(taken)) {}

  void add_to(block_building::BlockContent& content) const override {
    content.operations = submission->bundle().operations;
    content.issuances = submission->bundle().issuances;
  }
  void failed(std::string_view reason) override { submission->failed(reason); }
  void committed(const ledger::CommittedBlock& block) override {
    submission->committed(block, stored_header(node, block.height));
  }

  Resident& node;
  std::unique_ptr<Mailbox::Submission> submission;
};

}  // namespace

std::unique_ptr<mining::Operations::Submission> OperatorRequests::take(
    const peers::BlockPosition& parent) {
  auto submission = mailbox_.take(parent);
  if (!submission) return nullptr;
  return std::make_unique<Taken>(node_, std::move(submission));
}

}  // namespace korvane::runtime
