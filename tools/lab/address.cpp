#include "chain/addresses/identifiers.hpp"
#include "chain/addresses/public_network.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {
namespace {

using namespace addresses;

Result<> address(const Call& call) {
  if (call.arguments().size() != 1) give_up("give one full address, which begins with \"pevf1\"");
  const Id& ours = public_network().chain.genesis;
  const Id genesis = need(addresses::network(call.text("--genesis", to_hex(ours))));

  const FullAddress read = KORVANE_TRY(read_full(call.arguments()[0]));
  const Chain chain{read.network, genesis};
  const ChainRecipient recipient = KORVANE_TRY(chain.from_full(call.arguments()[0]));
  say("network        {}", recipient.network_hex);
  say("owner          {}", to_hex(ByteView(read.address).first(48)));
  say("key            {}", to_hex(ByteView(read.address).subspan(48)));
  say("short address  {}", recipient.short_address);
  return {};
}

const Subcommand ADDRESS{
    "address",
    "Shows what a full address says",
    address,
    {{"--genesis", "ID", "genesis of the chain on which the short address is to hold"}},
    "TEXT"};

}  // namespace
}  // namespace korvane::lab
