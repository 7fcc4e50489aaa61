#include "desktop/wallet/testing/chain_service.hpp"

#include <thread>

#include "chain/ledger/checkpoints/certificate.hpp"
#include "chain/ledger/receipts/header_page.hpp"
#include "chain/ledger/testing/governors.hpp"
#include "foundation/concurrency/time/clock.hpp"
#include "foundation/values/json/json.hpp"
#include "foundation/values/numbers/decimal.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::wallet {
namespace {

using ledger::HeaderPage;

constexpr std::string_view WALLET_PREFIX = "/api/v2/wallet/";

std::string_view parameter(std::string_view target, std::string_view name) {
  const auto at = target.find(name);
  if (at == std::string_view::npos) return {};
  const auto value = target.substr(at + name.size());
  return value.substr(0, value.find('&'));
}

Id id_of(const wallet_engine::ServedBlock& block, const Id& network) {
  return ledger::Header::decode(block.header, network).value().id().value();
}

}  // namespace

Bytes certificate_of(const ledger::Genesis& genesis, const ChainForWallets& chain,
                     std::uint64_t anchor, std::uint64_t head) {
  const Id& network = genesis.rules().network_id;
  const auto& roster = genesis.governance().roster();
  const ledger::Statement statement{network,
                                    anchor,
                                    id_of(chain.blocks[anchor - 1], network),
                                    head,
                                    id_of(chain.blocks[head - 1], network),
                                    roster.sequence,
                                    roster.digest(network)};
  const ledger::Governors governors;
  const auto encoded =
      ledger::Certificate{statement, {governors.vote(statement, 0), governors.vote(statement, 1)}}
          .encode();
  return Bytes(encoded->begin(), encoded->end());
}

ChainServices::ChainServices(const ledger::Genesis& genesis, const Clock* clock)
    : clock_(clock != nullptr ? *clock : system_clock_), context_(genesis) {
  const auto identity = web_client::ServerIdentity::create();
  const system::SocketAddress any_port{system::IpAddress::v4(127, 0, 0, 1), 0};
  std::array<system::SocketAddress, COUNT> addresses;
  for (std::size_t i = 0; i < COUNT; ++i) {
    services_[i].server = must(web_client::WebServer::start(
        any_port, identity.certificate_and_key,
        [this, i](const auto& request) { return answer(i, request); }));
    addresses[i] = services_[i].server->address();
  }
  const std::string& root = identity.root_certificate;
  launch_ = launch_config::LaunchConfig{
      .context = context_,
      .genesis = genesis.encode(),
      .wallet = launch_config::LocalWallet{Bytes(root.begin(), root.end()), addresses}};
  release_ = release_chain(launch_).value();
}

void ChainServices::serve(const ChainForWallets& chain) {
  for (std::size_t i = 0; i < COUNT; ++i) serve(i, chain);
}

void ChainServices::serve(std::size_t service, const ChainForWallets& chain) {
  const std::lock_guard held(mutex_);
  services_[service].chain = std::make_shared<ChainForWallets>(chain);
  set_fault(services_[service], Fault::none);
}

void ChainServices::disturb(std::size_t service, Fault fault) {
  const std::lock_guard held(mutex_);
  set_fault(services_[service], fault);
}

void ChainServices::set_fault(Service& service, Fault fault) {
  service.fault = fault;
  const int pause = fault == Fault::narrow ? 160 : fault == Fault::creeps ? 1500 : 0;
  service.server->read_slowly(std::chrono::milliseconds(pause));
}

ChainServices::Answer ChainServices::answer(std::size_t number,
                                            const web_client::WebServer::Request& request) {
  std::string_view target = request.target;
  std::unique_lock held(mutex_);
  Service& service = services_[number];
  const auto chain = service.chain;
  const Fault fault = service.fault;
  held.unlock();
  if (fault == Fault::dead) return {.hang_up = true};
  if (fault == Fault::busy) return {.status = 503};
  if (!target.starts_with(WALLET_PREFIX)) return {};
  target.remove_prefix(WALLET_PREFIX.size());
  const bool pays = target == "transactions";
  const bool is_short = pays || target == "head" || target.starts_with("checkpoint");
  if ((fault == Fault::slow && !is_short) || (fault == Fault::mute && pays)) {
    while (!service.server->stopping()) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return {.hang_up = true};
  }
  if (pays) return payment_answer(fault, request);
  std::uint64_t now = clock_.unix_seconds();
  if (fault == Fault::early) now += 45;
  if (fault == Fault::late) now -= 420;
  Answer answer = chain_answer(*chain, target, now);
  if (fault == Fault::damaged && target.starts_with("receipts") && !answer.body.empty()) {
    answer.body[answer.body.size() / 2] ^= 1;
  }
  return answer;
}

ChainServices::Answer ChainServices::payment_answer(Fault fault,
                                                    const web_client::WebServer::Request& request) {
  ++payments_received_;
  if (fault == Fault::refuses) return {.status = 400};
  if (fault == Fault::forgets) {
    return take_payment(context_, request,
                        [&](ByteView packet) { return statement_of(context_, packet); });
  }
  Answer answer = take_payment(context_, request, submit_);
  answer.hang_up = fault == Fault::silent;
  return answer;
}

ChainServices::Answer ChainServices::chain_answer(const ChainForWallets& chain,
                                                  std::string_view target, std::uint64_t now) {
  const Id& network = context_.rules.network_id;
  const auto binding = context_.binding();
  const auto id = [&](std::size_t i) { return to_hex(ByteView(binding).subspan(i * 32, 32)); };
  if (target == "head") {
    const auto json = to_json(JsonObject{
        {"version", 2},
        {"network", id(0)},
        {"genesis", id(1)},
        {"rules", id(2)},
        {"profile", id(3)},
        {"fee_mode", 0},
        {"height", chain.height()},
        {"tip", chain.blocks.empty() ? id(1) : to_hex(id_of(chain.blocks.back(), network))},
        {"published_unix_seconds", now}});
    return {200, Bytes(json.begin(), json.end())};
  }
  if (target.starts_with("checkpoint")) {
    return chain.certificate ? Answer{200, *chain.certificate} : Answer{};
  }
  if (target.starts_with("headers")) {
    const auto height = u64_from_decimal(parameter(target, "height="));
    const auto tip = from_hex<32>(parameter(target, "tip="));
    const auto from = u64_from_decimal(parameter(target, "from="));
    const auto limit = u64_from_decimal(parameter(target, "limit="));
    if (!height || !tip || !from || !limit || *height > chain.height() || *from == 0 ||
        *from > *height || id_of(chain.blocks[*height - 1], network) != *tip) {
      return {};
    }
    ++header_pages_served_;
    HeaderPage page{{*height, *tip}, {}};
    for (std::uint64_t i = *from; i <= std::min(*height, *from + *limit - 1); ++i) {
      page.headers.push_back(ledger::Header::decode(chain.blocks[i - 1].header, network).value());
    }
    return {200, must(page.encode(context_))};
  }
  if (target.starts_with("receipts/")) {
    target.remove_prefix(9);
    const auto height = u64_from_decimal(target.substr(0, target.find('/')));
    if (!height || *height == 0 || *height > chain.height()) return {};
    ++receipts_served_;
    return {200, chain.blocks[*height - 1].receipt};
  }
  return {};
}

}  // namespace korvane::wallet
