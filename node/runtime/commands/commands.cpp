#include <iostream>

#include "foundation/values/json/json.hpp"
#include "node/bootstrap/run/run.hpp"
#include "node/history/replay/session.hpp"
#include "node/local_services/mailbox/historical_commands.hpp"
#include "node/local_services/mailbox/operations_commands.hpp"
#include "node/runtime/commands/command.hpp"
#include "node/runtime/commands/setup_commands.hpp"
#include "node/runtime/commands/store_commands.hpp"
#include "node/runtime/service/environment.hpp"
#include "node/runtime/service/run.hpp"
#include "node/service_files/run/genesis_file.hpp"
#include "node/service_files/run/stop_request.hpp"

namespace korvane::runtime {

namespace {

Result<std::string> to_line(Result<JsonValue> result) {
  const auto value = KORVANE_TRY(std::move(result));
  return json_line(value);
}

// Serves both `bootstrap-signed` and `resume-signed`, because what an earlier call has fetched is
// always used.
Result<JsonValue> start_from_checkpoint(Arguments given, const ProofSystem& proofs) {
  allow_many_files();
  return bootstrap::bootstrap_signed({.directory = given[0],
                                      .peer_configuration = given[1],
                                      .policy = given[2],
                                      .genesis = given[3],
                                      .build_machine = on_build_machine(),
                                      .make_verifier = proofs.make_verifier});
}

Result<std::string> silent(Result<> result) {
  KORVANE_TRY(std::move(result));
  return "";
}

Result<std::string> switch_template_refresh(Arguments given) {
  if (given[1] != "enable" && given[1] != "disable") return fail("expected enable or disable");
  return to_line(
      local_services::operations::set_template_refresh(given[0], given[1] == "enable", given[2]));
}

}  // namespace

std::string json_line(const JsonValue& value) { return to_json(sort_keys(value)) + "\n"; }

std::vector<Command> commands(const ProofSystem& proofs) {
  return {
      {"genesis-id DIRECTORY",
       [](Arguments given) -> Result<std::string> {
         const auto id = KORVANE_TRY(service_files::genesis_identifier(given[0]));
         return id + "\n";
       }},
      {"identity-init DIRECTORY --expected-genesis ID",
       [](Arguments given) { return to_line(initialize_identity(given[0], given[1])); }},
      {"identity-public DIRECTORY --expected-genesis ID",
       [](Arguments given) { return to_line(public_identity(given[0], given[1])); }},
      {"checkpoint-votes-init DIRECTORY KEY_FILE --expected-genesis ID",
       [](Arguments given) {
         return silent(initialize_checkpoint_vote_history(given[0], given[1], given[2]));
       }},
      {"init-store DIRECTORY --expected-genesis ID",
       [](Arguments given) { return to_line(initialize_store(given[0], given[1])); }},
      {"qualify-restart DIRECTORY --expected-genesis ID",
       [proofs](Arguments given) {
         return to_line(qualify_restart(given[0], given[1], proofs.make_verifier));
       }},
      {"restart-check DIRECTORY --expected-genesis ID",
       [](Arguments given) { return to_line(restart_check(given[0], given[1])); }},
      {"peer-pin DIRECTORY DESCRIPTOR_FILE FINGERPRINT --expected-genesis ID",
       [](Arguments given) { return silent(pin_peer(given[0], given[1], given[2], given[3])); }},
      {"configure-miner DIRECTORY holder|voyager ADDRESS_FILE --expected-genesis ID",
       [](Arguments given) {
         return silent(configure_miner(given[0], given[1], given[2], given[3]));
       }},
      {"run DIRECTORY PEER_CONFIG --expected-genesis ID",
       [proofs](Arguments given) {
         return silent(run_configured(given[0], given[1], given[2], proofs));
       }},
      {"bootstrap-signed DIRECTORY PEER_CONFIG POLICY_FILE --expected-genesis ID",
       [proofs](Arguments given) { return to_line(start_from_checkpoint(given, proofs)); }},
      {"resume-signed DIRECTORY PEER_CONFIG POLICY_FILE --expected-genesis ID",
       [proofs](Arguments given) { return to_line(start_from_checkpoint(given, proofs)); }},
      {"status DIRECTORY",
       [](Arguments given) { return to_line(service_files::exported_status(given[0])); }},
      {"historical-verify DISPOSABLE_DIRECTORY",
       [proofs](Arguments given) {
         return silent(
             history::verify_session(given[0], std::cin, std::cout, proofs.make_verifier));
       }},
      {"historical-submit DIRECTORY REQUEST_FILE",
       [](Arguments given) {
         return to_line(local_services::historical::submit(given[0], given[1]));
       }},
      {"historical-result DIRECTORY SEQUENCE",
       [](Arguments given) {
         return to_line(local_services::historical::result(given[0], given[1]));
       }},
      {"historical-exchange DIRECTORY REQUEST_FILE MAXIMUM_WAIT_MS",
       [](Arguments given) {
         return local_services::historical::exchange(given[0], given[1], given[2]);
       }},
      {"submit-operations DIRECTORY PUBLIC_BUNDLE_FILE RUN_ID PARENT NEXT_HEIGHT "
       "--expected-genesis ID",
       [](Arguments given) {
         return to_line(local_services::operations::submit(
             given[0], given[1], {given[2], given[3], given[4]}, given[5]));
       }},
      {"operations-result DIRECTORY RUN_ID",
       [](Arguments given) {
         return to_line(local_services::operations::result(given[0], given[1]));
       }},
      {"operations-template-refresh DIRECTORY enable|disable --expected-genesis ID",
       switch_template_refresh},
      {"stop DIRECTORY EXPECTED_RUN_ID",
       [](Arguments given) {
         return silent(service_files::request_stop_expected(given[0], given[1]));
       }},
  };
}

}  // namespace korvane::runtime
