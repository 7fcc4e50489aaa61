#include "node/chain_store/testing/bare_chain.hpp"

#include "node/chain_store/store/tables.hpp"

namespace korvane::chain_store {

using ledger::Genesis;
using ledger::Header;

Genesis easy_randomx_genesis() {
  const ledger::FixtureNetwork fixture;
  ledger::Config rules = ledger::Config::asert_development(fixture.genesis.rules().network_id, 1,
                                                           U256::max().to_be(), 1)
                             .value();
  rules.iteration_count = 0;
  rules.randomx = rules.short_half_life = true;
  rules.fund_keys = fixture.fund.fund_keys();
  rules.fund_allocation = ledger::FundAllocation::new_bps({5000, 5000}, 1).value();
  return Genesis::seal_with_rule(rules, fixture.genesis.governance(), ledger::FeeMode::native, true)
      .value();
}

Result<Store> store_bare_chain(const std::filesystem::path& directory,
                               const ledger::GrowingChain& chain, WorkerPool& pool) {
  const Genesis& genesis = chain.genesis();
  const std::filesystem::path file = directory / "chain.kvdb";
  auto identity =
      KORVANE_TRY(or_text(identity::NativeIdentity::initialize(directory, genesis.peer_binding()),
                          "no identity can be made in this folder"));
  const RestartContext restart =
      KORVANE_TRY(RestartContext::create(std::move(identity), "no descriptor"));
  KORVANE_TRY(Store::create(file, genesis, pool));
  {
    auto database = KORVANE_TRY(or_text(database::Database::open(file), "the file was not made"));
    const std::vector<Header>& headers = chain.headers();
    HeadRecord head;
    RowHashes hashes;
    constexpr std::size_t AT_ONCE = 20'000;  // blocks that one commit holds in memory
    for (std::size_t first = 0; first < headers.size(); first += AT_ONCE) {
      auto write = KORVANE_TRY(or_text(database.write(), "no transaction"));
      for (std::size_t i = first; i < std::min(headers.size(), first + AT_ONCE); ++i) {
        const Header& header = headers[i];
        const std::uint8_t body[] = {0};
        const auto row = KORVANE_TRY(compact_record(header, sizeof body));
        hashes.index = index_row_hash(hashes.index, header.height, row);
        KORVANE_TRY(or_text(write.put(INDEX, header.height, row), "no index row"));
        KORVANE_TRY(or_text(write.put_parts(BLOCKS, header.height, {header.encode().value(), body}),
                            "no block"));
        head = {header.height, header.id().value(), header.execution_commitment};
      }
      KORVANE_TRY(or_text(write.commit(), "no commit"));
    }
    const ledger::SnapshotState& state = chain.state();
    const Bytes image = KORVANE_TRY(
        ledger::restart_image(state.chain.head(), state.ledgers(), head.execution_commitment));
    auto write = KORVANE_TRY(or_text(database.write(), "no transaction"));
    KORVANE_TRY(or_text(write.put(META, "head", head.encode()), "no head"));
    KORVANE_TRY(restart.write(write, genesis, image, hashes));
    KORVANE_TRY(or_text(write.commit(), "no commit"));
  }
  return Store::resume_existing(file, genesis, pool);
}

}  // namespace korvane::chain_store
