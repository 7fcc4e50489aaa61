// Makes the verifying keys that are built into the programs.
//
//   korvane-proving-keys SOURCE_FILE           writes them
//   korvane-proving-keys --check SOURCE_FILE   fails if it would write something else
//
// The keys change with the constraints of a relation and with its parameters. A network with other
// keys is another network.

#include <fmt/format.h>

#include <cstdio>
#include <fstream>
#include <iterator>
#include <string>
#include <string_view>
#include <thread>

#include "chain/proofs/profile/keys/key_record.hpp"
#include "chain/proofs/proving/salted_relations.hpp"
#include "chain/stark/prover/analysis.hpp"
#include "foundation/concurrency/threads/worker_pool.hpp"
#include "foundation/crypto/hashing/sha2.hpp"

namespace korvane::proofs {
namespace {

struct Key {
  explicit Key(const Bytes& record) : hex(to_hex(record)), sha256(to_hex(crypto::sha256(record))) {}
  std::string hex, sha256;
};

std::string_view name_of(Relation relation) {
  switch (relation) {
    case Relation::transaction:
      return "transaction";
    case Relation::settlement:
      return "settlement";
    case Relation::issuance:
      return "issuance";
    case Relation::complete_fee:
      break;
  }
  return "";
}

// One relation of the manifest. `query_bits` is how hard it is to guess all places at which a wrong
// proof would look right, up to the radius for which that is proven.
std::string describe(const RelationInForce& relation, const ConstraintSystem& system,
                     const stark::VerifyingKey& verifying, const Key& key) {
  const FriParams& params = relation.params;
  const stark::ConstraintCount count = stark::count_constraints(*system.relation);
  return fmt::format(
      R"(    {{
      "kind": "{}",
      "capacity": {},
      "network_activation": false,
      "cryptographic_approval": false,
      "parameters": {{
        "log_blowup": {},
        "num_queries": {},
        "query_pow_bits": {},
        "commit_pow_bits": {},
        "batch_pow_bits": {},
        "max_log_arity": {},
        "log_final_poly_len": 0
      }},
      "public_verifier_key": {{
        "degree_bits": {},
        "encoding": "PMMP-v1",
        "hex": "{}",
        "sha256": "{}",
        "width": {}
      }},
      "security": {{
        "rows": {},
        "main_width": {},
        "public_values": {},
        "constraints": {},
        "constraint_degree": {},
        "query_bits": {}
      }},
      "performance": {{
        "committed_rows": {}
      }}
    }})",
      name_of(relation.relation), relation.capacity, params.log_blowup, params.num_queries,
      params.query_pow_bits, params.commit_pow_bits, params.batch_pow_bits, params.max_log_arity,
      verifying.degree_bits, key.hex, key.sha256, verifying.preprocessed_width, system.height,
      system.relation->width(), system.relation->num_public_values(), count.constraints,
      count.degree, params.num_queries * params.log_blowup / 2 + params.query_pow_bits,
      std::size_t{1} << (verifying.degree_bits + params.log_blowup));
}

std::string source_file(WorkerPool& pool) {
  std::string relations, unsalted, salted;
  const auto append = [](std::string& keys, const Key& key) {
    keys += fmt::format("        BuiltInKey{{\"{}\",\n                   \"{}\"}},\n", key.hex,
                        key.sha256);
  };
  for (const RelationInForce& relation : RELATIONS_IN_FORCE) {
    const ConstraintSystem system = ConstraintSystem::of(relation);
    BuiltinFriConfig config = relation.params.config(pool);
    const stark::VerifyingKey plain =
        stark::set_up(config.scheme, *system.relation).value().verifying;
    const Key key(KeyRecord::write(relation, plain));
    append(unsalted, key);
    if (!relations.empty()) relations += ",\n";
    relations += describe(relation, system, plain, key);

    const stark::VerifyingKey hidden =
        set_up(Profile{relation.params}, *system.relation, pool).value().verifying;
    append(salted, Key(KeyRecord::write(relation, hidden)));
  }
  const std::string manifest = fmt::format(R"({{
  "schema": 2,
  "status": "engineering-frozen-native-relations",
  "relation_revision": "native-v1-economics-1",
  "suite": "KoalaBear-D8-Poseidon2-W24-digest12",
  "cryptographic_approval": false,
  "network_activation": false,
  "verification_only_process": false,
  "node_integration": false,
  "scope": "verifying keys of proofs without salts",
  "relations": [
{}
  ]
}}
)",
                                           relations);
  return fmt::format(R"__(// Written by korvane-proving-keys.
// clang-format off
#include "chain/proofs/profile/keys/verifying_keys.hpp"

namespace korvane::proofs {{

const BuiltInKeys BUILT_IN_KEYS{{
    .manifest = R"json({})json",
    .manifest_sha256 = "{}",
    .unsalted = {{
{}    }},
    .salted = {{
{}    }},
}};

}}  // namespace korvane::proofs
)__",
                     manifest, to_hex(crypto::sha256(bytes_of(manifest))), unsalted, salted);
}

int run(std::string_view file, bool only_check) {
  WorkerPool pool("keys", std::max(1u, std::thread::hardware_concurrency()));
  const std::string made = source_file(pool);
  if (only_check) {
    std::ifstream in{std::string(file)};
    const std::string present{std::istreambuf_iterator<char>(in), {}};
    if (present == made) return 0;
    fmt::print(stderr, "{} does not hold the keys of these relations\n", file);
    return 1;
  }
  std::ofstream out{std::string(file)};
  out << made << std::flush;
  if (out) return 0;
  fmt::print(stderr, "cannot write {}\n", file);
  return 1;
}

}  // namespace
}  // namespace korvane::proofs

int main(int count, char** arguments) {
  const bool only_check = count == 3 && std::string_view(arguments[1]) == "--check";
  if (count != 2 && !only_check) {
    fmt::print(stderr, "usage: korvane-proving-keys [--check] SOURCE_FILE\n");
    return 2;
  }
  return korvane::proofs::run(arguments[count - 1], only_check);
}
