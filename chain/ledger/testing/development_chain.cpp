#include "chain/ledger/testing/development_chain.hpp"

#include <numeric>

#include "chain/ledger/proof_of_work/header_work.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::ledger {

HeaderRules development_rules() {
  HeaderRules rules;
  std::iota(rules.chain_id.bytes.begin(), rules.chain_id.bytes.end(), std::uint8_t{1});
  rules.genesis_id.bytes.fill(0x11);
  rules.genesis_target = (U256::max() >> 4).to_be();
  rules.genesis_timestamp = 1700000000;
  rules.spacing = 300;
  rules.iterations = 3;
  rules.maximum_headers = 1000;
  return rules;
}

Header mine(const HeaderRules& rules, const HeaderTip& tip, std::uint64_t timestamp, Id execution,
            Id body) {
  Header header{rules.chain_id, tip.height + 1, tip.id, timestamp, {}, execution, body, 0};
  header.target =
      asert_target_with_half_life(rules.genesis_target, rules.genesis_timestamp, rules.spacing,
                                  tip.height, tip.timestamps.newest(), rules.short_half_life);
  const Id seed = header.seed().value();
  while (pow_hash(seed, header.nonce, rules.iterations) >= header.target) ++header.nonce;
  return header;
}

Bytes development_body(std::uint64_t height) { return Bytes(height, 'b'); }

std::vector<Header> development_chain() {
  const HeaderRules rules = development_rules();
  HeaderTip tip = HeaderTip::genesis(rules);
  std::vector<Header> headers;
  constexpr std::uint64_t times[] = {400,  800,  900,  1300, 1700, 1800, 2200, 2600,
                                     2700, 3100, 3500, 6600, 3300, 4200, 3300, 4800};
  for (const std::uint64_t seconds : times) {
    const std::uint64_t height = tip.height + 1;
    Id execution;
    execution.bytes.fill(static_cast<std::uint8_t>(height));
    const Id body = body_commitment(development_body(height), height).value();
    headers.push_back(mine(rules, tip, rules.genesis_timestamp + seconds, execution, body));
    KORVANE_REQUIRE(tip.advance(headers.back()), "a mined header has an id");
  }
  return headers;
}

std::vector<DamagedChain> damaged_chains() {
  const HeaderRules rules = development_rules();
  const std::vector<Header> headers = development_chain();
  std::vector<DamagedChain> damaged;
  const auto add = [&](std::string damage, SelectionError error) -> DamagedChain& {
    return damaged.emplace_back(std::move(damage), error, rules, headers);
  };

  add("spacing of 600 seconds", SelectionError::rules).rules.spacing = 600;
  DamagedChain& randomx = add("RandomX with the long half-life", SelectionError::rules);
  randomx.rules.randomx = true;
  randomx.rules.iterations = 0;
  add("one header too many", SelectionError::limit).rules.maximum_headers = 15;
  add("header of another chain", SelectionError::sequence).headers[4].chain_id = rules.genesis_id;
  add("missing header", SelectionError::sequence).headers.erase(damaged.back().headers.begin() + 4);
  add("wrong parent", SelectionError::sequence).headers[0].parent_id = rules.chain_id;
  add("time of the genesis", SelectionError::timestamp).headers[0].timestamp = 1700000000;
  // The last 11 timestamps before height 12 are those of heights 1 to 11, and 1800 is their median.
  add("time of the median", SelectionError::timestamp).headers[11].timestamp = 1700001800;
  add("easier target", SelectionError::difficulty).headers[13].target.bytes[0] = 0x10;
  add("nonce without work", SelectionError::insufficient_work).headers[12].nonce = 39;
  add("changed execution", SelectionError::insufficient_work).headers[12].execution_commitment = {};
  return damaged;
}

}  // namespace korvane::ledger
