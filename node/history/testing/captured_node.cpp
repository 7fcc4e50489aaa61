#include "node/history/testing/captured_node.hpp"

#include "foundation/values/testing/results.hpp"

namespace korvane::history {

Target target_at(Guarded<chain_driver::Driver>& owner, std::uint64_t height) {
  const auto driver = owner.lock_always();
  Target target;
  for (target.height = 1;; ++target.height) {
    const ledger::Header header = *must(driver->header(target.height));
    target.work = *checked_add(target.work, ledger::block_work(header.target));
    if (target.height < height) continue;
    target.tip = header.id().value();
    target.execution = header.execution_commitment;
    return target;
  }
}

Target CapturedNode::keep_branch(std::uint64_t fork, std::uint64_t blocks) {
  chain_driver::DrivenChain other(chain.pool());
  for (std::uint64_t height = 1; height <= fork; ++height) {
    const auto block = must(chain.driver.lock_always()->store().block(height));
    must(other.driver.lock_always()->accept_observed_with_receipts(block.header, block.body));
  }
  other.grow(blocks, {.variant = 7});
  Target last = target(fork);
  for (std::uint64_t height = fork + 1; height <= fork + blocks; ++height) {
    const auto block = must(other.driver.lock_always()->store().block(height));
    const bool kept = must(chain.driver.lock_always()->retain_fast_body(block.header, block.body));
    KORVANE_REQUIRE(kept, "a block of another branch was not kept");
    last = {height, block.header.id().value(),
            *checked_add(last.work, ledger::block_work(block.header.target)),
            block.header.execution_commitment};
  }
  return last;
}

Result<Materials> CapturedNode::checkpoint(const std::string& folder, Request& request,
                                           std::optional<std::uint64_t> height) {
  const chain_store::StoredImport files = KORVANE_TRY(chain.checkpoint(height));
  const auto directory = KORVANE_TRY(or_text(system::PrivateDirectory::open(folder), "no folder"));
  const auto written = [&](std::string_view name, const Bytes& bytes) {
    KORVANE_REQUIRE(system::replace_file(directory, name, bytes), "no room for a checkpoint");
    return system::PrivateFile::open(directory, name).value();
  };
  Materials materials{written("certificate", files.certificate), written("witness", files.witness),
                      written("snapshot", files.snapshot)};
  request.anchor = materials.anchor(files.height(), target(files.height()).tip).value();
  return materials;
}

}  // namespace korvane::history
