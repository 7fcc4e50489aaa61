#include "desktop/miner_control/testing/scripted_node.hpp"

#include <sys/stat.h>

#include <fstream>

#include "chain/ledger/testing/fixture_network.hpp"
#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/system/testing/file_content.hpp"

namespace korvane::miner {

namespace {

constexpr std::string_view SCRIPT = R"(#!/bin/sh
home=HOME
dir=$2
echo "$1" >> $home/calls
[ ! -e $home/fails-$1 ] || { cat $home/fails-$1 >&2; exit 1; }
keys=$dir/native-peer-identity.secret
[ ! -e $home/slow ] || sleep 0.02
new_id() { od -An -N32 -tx1 /dev/urandom | tr -d ' \n'; }
status() {
  echo "{\"process_id\":$$,\"run_id\":\"$id\",\"genesis_id\":\"GENESIS\",\"network_id\":\"NETWORK\",
    \"phase\":\"$1\",\"updated_unix_ms\":$(date +%s%3N),\"state_available\":true,\"inbound_listener\":true,
    $(cat $home/members)\"height\":$(cat $home/height),\"pow_hashes_per_second\":null,MORE}" > $dir/status.new
  mv $dir/status.new $dir/service-status.json
}
case $1 in
  --randomx-modes) echo "fast light" ;;
  identity-public) [ -s $keys ] || { echo "existing versioned identity unavailable" >&2; exit 1; } ;;
  identity-init) [ ! -e $keys ] && touch $keys && new_id > $keys ;;
  peer-pin)
    pin=$dir/peer-$4.pin
    [ ! -e $pin ] && ! grep -q damaged $3 && echo sound > $pin ;;
  init-store) [ ! -e $dir/chain.kvdb ] && touch $dir/chain.kvdb ;;
  restart-check)
    [ -s $keys ] || exit 1
    [ -e $dir/chain.kvdb ] && ! grep -q damaged $dir/chain.kvdb || { echo "to begin anew, delete it" >&2; exit 1; } ;;
  configure-miner) cp $4 $dir/recipient ;;
  bootstrap-signed)
    [ ! -e $home/unsigned ] || exit 1
    cp $3 $home/start-configuration
    mkdir -p $dir/signed-bootstrap-offers-a/b
    touch $dir/signed-bootstrap-offers-a/b/c
    echo "{\"process_id\":$$,\"phase\":\"headers\",\"height\":7,\"target_height\":10,\"percent\":70}" > $dir/bootstrap-progress.json
    chmod 600 $dir/bootstrap-progress.json
    while [ -e $home/fetching ]; do sleep 0.02; done
    touch $dir/chain.kvdb ;;
  stop) touch $dir/stop-$3 ;;
  run)
    cp $3 $home/configuration
    env > $home/environment
    id=$(new_id)
    trap 'stop=1' TERM
    while [ -z "$stop" ] && [ ! -e $dir/stop-$id ]; do status mining; sleep 0.05; done
    status stopped ;;
esac
)";

std::string replaced(std::string text, std::string_view what, const std::string& by) {
  for (std::size_t at = 0; (at = text.find(what, at)) != std::string::npos; at += by.size()) {
    text.replace(at, what.size(), by);
  }
  return text;
}

// Members that the application does not read. They make the status as long as that of a real node.
std::string more_members() {
  std::string members = R"(\"recent\":[)";
  for (int i = 0; i < 120; ++i)
    members += R"({\"microseconds\":1234567,\"stage\":\"decode\",\"outcome\":\"accepted\"},)";
  return members + "0]";
}

}  // namespace

ScriptedNode::ScriptedNode() {
  const auto made = ledger::FixtureNetwork::for_miners(
      {{3}}, {.genesis_timestamp = 1'700'000'000, .target = {{0x10}}, .randomx = true});
  launch_config::LaunchConfig config{.context = ledger::HistoryContext(made.genesis),
                                     .genesis = made.genesis.encode(),
                                     .wallet = launch_config::LocalWallet{}};
  for (std::uint8_t i = 0; i < 3; ++i) {
    config.peers[i].fingerprint = {{i}};
    config.peers[i].endpoint = {system::IpAddress::v4(127, 0, 0, 1),
                                static_cast<std::uint16_t>(100 + i)};
  }
  std::string script = replaced(std::string(SCRIPT), "HOME", home_.path());
  script = replaced(script, "MORE", more_members());
  script = replaced(script, "GENESIS", to_hex(config.context.genesis_id));
  script = replaced(script, "NETWORK", to_hex(config.context.rules.network_id));
  launch = std::move(config);
  std::ofstream(home_.path("node")) << script;
  chmod(home_.path("node").c_str(), 0755);
  std::filesystem::create_directory(data());
  set("height", "5");
  set("members");  // further members of the status, each followed by a comma
}

NodeProgram ScriptedNode::program() const {
  const std::string file = home_.path("node");
  return {file, crypto::sha256(bytes_of(system::content_of(file)))};
}

std::vector<std::string> ScriptedNode::calls() const {
  std::vector<std::string> all;
  std::ifstream file(home_.path("calls"));
  for (std::string line; std::getline(file, line);) all.push_back(line);
  std::filesystem::remove(home_.path("calls"));
  return all;
}

void ScriptedNode::set(const std::string& how, const std::string& content) const {
  std::ofstream(home_.path(how)) << content;
}
void ScriptedNode::unset(const std::string& how) const { std::filesystem::remove(home_.path(how)); }

}  // namespace korvane::miner
