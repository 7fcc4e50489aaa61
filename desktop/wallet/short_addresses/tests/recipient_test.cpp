#include "desktop/wallet/short_addresses/recipient.hpp"

#include <gtest/gtest.h>

#include "chain/addresses/recipient_directory.hpp"
#include "chain/addresses/testing/signed_directory.hpp"
#include "desktop/wallet/short_addresses/loopback_publication.hpp"
#include "foundation/values/json/json.hpp"
#include "foundation/web_client/testing/web_server.hpp"

namespace korvane::wallet {
namespace {

using addresses::Descriptor;
using web_client::WebServer;

const WalletScope SCOPE{{{1}}, {{2}}, {}}, TESTS{{{1}}, {{2}}, 1};
const system::SocketAddress ANY_LOOPBACK_PORT{system::IpAddress::v4(127, 0, 0, 1), 0};

Descriptor descriptor_of(const WalletScope& scope, std::uint64_t number) {
  const auto full = addresses::read_full(addresses::sample_address(scope.network, number));
  return Descriptor::new_v2(scope.network_class() != 0, scope.genesis, full->address).value();
}

TEST(Recipient, IsOneOfThisNetwork) {
  const std::string full = addresses::sample_address(SCOPE.network, 1);
  const std::string short_address = descriptor_of(SCOPE, 1).short_address().encode();
  std::string broken = full, upper = full;
  broken.back() = broken.back() == 'a' ? 'b' : 'a';
  std::ranges::transform(upper, upper.begin(), [](char c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
  });
  const std::pair<std::string, std::string> cases[] = {
      {full, ""},
      {short_address, "Paste the recipient's full pevf1 address."},
      {upper, "Paste the recipient's full pevf1 address."},
      {"pevf", "Paste the recipient's full pevf1 address."},
      {broken, "The full address is invalid."},
      {addresses::sample_address({{9}}, 1), "The address is for a different network."},
  };
  for (const auto& [text, message] : cases) {
    const auto recipient = resolve_public_recipient(SCOPE, text);
    EXPECT_EQ(recipient ? "" : recipient.error().message, message) << text.substr(0, 20);
  }
  EXPECT_EQ(resolve_public_recipient(SCOPE, full)->short_address, short_address);
  EXPECT_TRUE(resolve_public_recipient(TESTS, full)->short_address.starts_with("tpe1"));

  EXPECT_TRUE(verified_pair(SCOPE, full, short_address));
  EXPECT_FALSE(verified_pair(TESTS, full, short_address));
  EXPECT_FALSE(verified_pair(SCOPE, addresses::sample_address(SCOPE.network, 2), short_address));
  EXPECT_FALSE(verified_pair(SCOPE, full + std::string(17, ' '), short_address));
}

// A directory as the service of a network of tests has it.
class TestDirectory {
 public:
  explicit TestDirectory(std::uint64_t size) : whole_(true, TESTS.genesis) {
    for (std::uint64_t i = 0; i < size; ++i) add(descriptor_of(TESTS, i));
  }

  WebServer::Answer answer(const WebServer::Request& request) {
    constexpr std::string_view BASE = "/api/v2/wallet/";
    const std::string_view path = std::string_view(request.target).substr(BASE.size());
    if (path == "head") {
      return json(JsonObject{{"version", 2},
                             {"network", to_hex(TESTS.network)},
                             {"genesis", to_hex(TESTS.genesis)},
                             {"rules", std::string(64, 'a')},
                             {"profile", std::string(64, 'b')},
                             {"fee_mode", 0},
                             {"height", 0},
                             {"tip", to_hex(TESTS.genesis)},
                             {"published_unix_seconds", 1}});
    }
    if (request.method == "POST") {
      if (takes) add(Descriptor::decode(ByteView(request.body).last(Descriptor::BYTES)).value());
      return json(JsonObject{{"published", says}});
    }
    const auto snapshot = whole_.snapshot();
    if (path == "directory") {
      return json(JsonObject{{"id", to_hex(snapshot.digest)}, {"count", snapshot.count}});
    }
    const std::size_t offset =
        std::stoul(request.target.substr(request.target.find("&offset=") + 8));
    const std::size_t end = std::min(offset + 64, entries_.size());
    JsonArray page;
    for (std::size_t i = offset; i < end; ++i)
      page.push_back(std::next(entries_.begin(), static_cast<std::ptrdiff_t>(i))->second);
    if (reversed) std::ranges::reverse(page);
    JsonObject whole{{"entries", std::move(page)}};
    if (end < entries_.size()) whole.push_back({"next", end});
    return json(whole);
  }

  bool takes = true, reversed = false;
  JsonValue says = true;

 private:
  static WebServer::Answer json(const JsonObject& object) {
    const std::string text = to_json(object);
    return {200, Bytes(text.begin(), text.end())};
  }
  void add(const Descriptor& descriptor) {
    const auto address = descriptor.short_address();
    EXPECT_TRUE(whole_.insert_expected(address, descriptor.bytes()));
    entries_[address.digest] = JsonArray{address.encode(), to_hex(descriptor.bytes())};
  }

  addresses::Directory whole_;
  std::map<Id, JsonValue> entries_;
};

TEST(LoopbackPublication, IsTrueOnlyIfTheWholeDirectoryHoldsIt) {
  const struct {
    std::uint64_t others;
    bool takes, reversed;
    JsonValue says;
    std::string outcome;
  } cases[] = {
      {0, true, false, true, "published"},
      {64, true, false, true, "published"},
      {3, false, false, true, "not published"},
      {3, true, false, false, "not published"},
      {3, true, true, true, "WALLET_ENDPOINT_PROBE"},
  };
  for (const auto& [others, takes, reversed, says, outcome] : cases) {
    TestDirectory directory(others);
    directory.takes = takes;
    directory.reversed = reversed;
    directory.says = says;
    const auto server = WebServer::start(ANY_LOOPBACK_PORT, "", [&](const auto& request) {
                          return directory.answer(request);
                        }).value();
    const auto published = publish_at_loopback(LoopbackService(server->address()), TESTS,
                                               descriptor_of(TESTS, 100), {});
    EXPECT_EQ(!published   ? published.error().code
              : *published ? "published"
                           : "not published",
              outcome);
  }
}

}  // namespace
}  // namespace korvane::wallet
