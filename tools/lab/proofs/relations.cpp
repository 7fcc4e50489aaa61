#include "chain/proofs/settlement/issuance_air.hpp"
#include "chain/proofs/settlement/settlement_air.hpp"
#include "chain/proofs/testing/relation_cases.hpp"
#include "chain/proofs/transaction/transaction_air.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {
namespace {

using proofs::RelationCase;

void show_sizes() {
  const proofs::SlotAir slot;
  const proofs::TransactionAir transaction;
  const proofs::SettlementAir settlement(576);
  const proofs::IssuanceAir issuance(3, 128);
  const std::pair<std::string_view, const stark::Relation&> relations[] = {
      {"slot", slot},
      {"transaction", transaction},
      {"settlement, 576 fees", settlement},
      {"issuance, 3 notes", issuance},
  };
  say("{:<22}{:>6}{:>14}{:>8}{:>13}{:>6}", "relation", "main", "preprocessed", "public",
      "constraints", "rows");
  for (const auto& [name, relation] : relations) {
    say("{:<22}{:>6}{:>14}{:>8}{:>13}{:>6}", name, relation.width(), relation.preprocessed_width(),
        relation.num_public_values(), stark::count_constraints(relation).constraints,
        relation.preprocessed_trace().height());
  }
}

struct NamedCase : RelationCase {
  std::string_view of;  // the name of the relation

  Result<> check() const {
    const stark::Instance trace = instance();
    const auto first = find_broken_constraint(*relation, trace.trace, trace.public_values);
    if (!first) return {};
    return fail(fmt::format("{}, row {}, constraint {}", of, first->row, first->constraint));
  }
};

std::vector<NamedCase> all_cases() {
  std::vector<NamedCase> result;
  const auto append = [&](std::string_view of, const std::vector<RelationCase>& cases) {
    for (const RelationCase& each : cases) result.push_back({each, of});
  };
  append("transaction", proofs::transaction_cases());
  append("settlement", proofs::settlement_cases());
  append("issuance", proofs::issuance_cases());
  return result;
}

Result<> check_spoilt(const std::string& name) {
  std::string names;
  for (const NamedCase& each : all_cases()) {
    if (!each.broken) continue;
    if (each.name == name) return each.check();
    names += " " + each.name;
  }
  give_up("--spoil takes one of:" + names);
}

Result<> relations(const Call& call) {
  if (call.has("--spoil")) return check_spoilt(call.text("--spoil", ""));
  show_sizes();
  for (const NamedCase& each : all_cases()) {
    if (each.broken) continue;
    KORVANE_TRY(each.check());
    say("{}, {}: keeps all constraints", each.of, each.name);
  }
  return {};
}

const Subcommand RELATIONS{
    "relations",
    "Shows what transactions, settlements and issuances prove, and checks traces of them",
    relations,
    {{"--spoil", "NAME",
      "instead, checks the trace of one kind of fraud; --spoil ? lists the kinds", SPOILS}}};

}  // namespace
}  // namespace korvane::lab
