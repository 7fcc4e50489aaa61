#include "chain/ledger/blocks/pending_operations.hpp"

#include <algorithm>
#include <functional>

#include "chain/ledger/blocks/block_rules.hpp"
#include "foundation/values/json/json.hpp"
#include "foundation/values/numbers/decimal.hpp"

namespace korvane::ledger {
namespace {

std::unexpected<Error> refused() {
  return fail("public operation input is invalid or noncanonical");
}

Result<JsonValue> parse_canonical(ByteView document) {
  if (document.empty() || document.size() > PendingOperations::MOST_BYTES) return refused();
  JsonValue value = KORVANE_TRY(or_text(parse_json(document, PendingOperations::MOST_BYTES),
                                        "invalid public operation JSON"));
  value = sort_keys(std::move(value));
  if (to_json(value) != text_of(document)) return refused();
  return value;
}

Result<Id> public_id(const JsonValue& value) {
  const Bytes bytes = KORVANE_TRY(public_bytes(value, 32));
  if (bytes.size() != 32) return fail("public field has the wrong exact width");
  return fixed_bytes(ByteView(bytes).first<32>());
}

Result<std::uint64_t> public_integer(const JsonValue& value) {
  const auto text = value.text();
  if (!text) return fail("integer fields require canonical decimal strings");
  const bool digits = std::ranges::all_of(*text, [](char c) { return '0' <= c && c <= '9'; });
  if (text->empty() || text->size() > 20 || !digits || (text->size() > 1 && text->front() == '0')) {
    return refused();
  }
  const auto number = u64_from_decimal(*text);
  if (!number) return fail("public decimal integer exceeds its bound");
  return *number;
}

// Decodes a list of records, each in hex.
template <class Record>
Result<std::vector<Record>> public_records(const JsonArray& list, std::size_t most_bytes) {
  std::vector<Record> records;
  for (const JsonValue& element : list) {
    const Bytes bytes = KORVANE_TRY(public_bytes(element, most_bytes));
    Record record = KORVANE_TRY(Record::decode(bytes));
    records.push_back(std::move(record));
  }
  return records;
}

}  // namespace

Result<Bytes> public_bytes(const JsonValue& value, std::size_t most) {
  const auto text = value.text();
  if (!text) return fail("expected public hexadecimal bytes");
  if (text->empty() || text->size() % 2 != 0 || text->size() > 2 * most) return refused();
  auto bytes = bytes_from_hex(*text);
  if (!bytes) return fail("public bytes must use lowercase hexadecimal");
  return *std::move(bytes);
}

Result<PendingOperations> PendingOperations::decode(ByteView document,
                                                    const Id& expected_network_id,
                                                    std::uint64_t expected_height) {
  const JsonValue value = KORVANE_TRY(parse_canonical(document));
  if (value.object() == nullptr) return fail("expected a public operation object");
  const JsonObject& fields = *value.object();
  constexpr std::string_view keys[] = {"fund_claims", "governance", "height", "network", "version"};
  if (!std::ranges::equal(fields, keys, {}, &JsonMember::key)) return refused();

  PendingOperations operations;
  if (value.find("version")->u64() != 1) return refused();
  operations.network_id = KORVANE_TRY(public_id(*value.find("network")));
  if (operations.network_id == Id{} || operations.network_id != expected_network_id) {
    return refused();
  }
  operations.height = KORVANE_TRY(public_integer(*value.find("height")));
  if (operations.height != expected_height || expected_height == 0) return refused();

  const JsonArray* const claims = value.find("fund_claims")->array();
  if (claims == nullptr) return fail("expected public fund claim list");
  const JsonArray* const actions = value.find("governance")->array();
  if (actions == nullptr) return fail("expected public governance list");
  if (claims->size() > MOST_FUND_PAYOUTS || actions->size() > MOST_GOVERNANCE_ACTIONS) {
    return refused();
  }
  operations.fund_claims =
      KORVANE_TRY(public_records<PublicFundClaim>(*claims, PublicFundClaim::BYTES));
  operations.governance_actions =
      KORVANE_TRY(public_records<SignedAction>(*actions, SignedAction::MOST_BYTES));

  const auto claim_fits = [&](const PublicFundClaim& claim) {
    return claim.network_id == expected_network_id && claim.height == expected_height;
  };
  const auto account = [](const PublicFundClaim& claim) { return claim.spend.account; };
  const auto action_fits = [&](const SignedAction& signed_action) {
    return signed_action.action.network_id == expected_network_id;
  };
  const auto sequence = [](const SignedAction& signed_action) {
    return signed_action.action.sequence;
  };
  const auto rises = [](const auto& list, const auto& key) {
    return std::ranges::adjacent_find(list, std::ranges::greater_equal(), key) == list.end();
  };
  if (!std::ranges::all_of(operations.fund_claims, claim_fits) ||
      !rises(operations.fund_claims, account) ||
      !std::ranges::all_of(operations.governance_actions, action_fits) ||
      !rises(operations.governance_actions, sequence)) {
    return refused();
  }
  return operations;
}

}  // namespace korvane::ledger
