#include <gtest/gtest.h>

#include "foundation/system/testing/temporary_directory.hpp"
#include "foundation/values/json/json.hpp"
#include "foundation/values/testing/results.hpp"
#include "node/identity/testing/known_identities.hpp"
#include "node/mesh/policy/schedule.hpp"
#include "node/mesh/testing/signed_policy.hpp"
#include "node/service_files/run/publication.hpp"

namespace korvane::mesh::policy {

namespace {

const identity::PeerBinding BINDING = identity::test_binding();

std::optional<Error> code(const auto& outcome) {
  return outcome ? std::nullopt : std::optional(outcome.error());
}

Values::Bootstrap seed(std::uint8_t node, const std::string& address) {
  const auto descriptor = identity::test_identity(node).descriptor().value();
  return {system::SocketAddress::parse(address).value(), to_hex(descriptor.encoded())};
}

class Policy : public testing::Test {
 protected:
  Outcome<Verified> decode(const Packet& packet) const {
    return Verified::decode(packet.encode(), BINDING, signers.roster());
  }
  Outcome<Verified> decode(std::string_view text) const {
    return Verified::decode(bytes_of(text), BINDING, signers.roster());
  }
  // A valid policy.
  Verified policy(std::uint64_t sequence, std::uint64_t height = 0) const {
    Values values = signers.values(BINDING, sequence);
    values.effective_height = height;
    return decode(signers.sign(values)).value();
  }

  const Signers signers;
};

}  // namespace

TEST_F(Policy, IsAcceptedIfValidOtherwiseTheFirstFaultIsReported) {
  const struct {
    std::string name;
    std::optional<Error> error;
    std::function<void(Values&)> change;
  } cases[] = {
      {"as it is", {}, [](Values&) {}},
      {"longest hint", {}, [](Values& v) { v.upgrade_hint = std::string(240, 'a'); }},
      {"letters in the hint", {}, [](Values& v) { v.upgrade_hint = "Größe \"2\"\\"; }},
      {"seeds",
       {},
       [](Values& v) { v.bootstrap = {{seed(1, "5.1.1.1:1"), seed(2, "[2a00::1]:1")}}; }},
      {"version", Error::foreign, [](Values& v) { v.version = 2; }},
      {"network", Error::foreign, [](Values& v) { v.network.bytes[0] ^= 1; }},
      {"genesis", Error::foreign, [](Values& v) { v.genesis.bytes[0] ^= 1; }},
      {"roster", Error::foreign, [](Values& v) { v.roster.bytes[0] ^= 1; }},
      {"sequence", Error::invalid, [](Values& v) { v.sequence = 0; }},
      {"limit", Error::invalid, [](Values& v) { v.limits.minimum_protocol = 3; }},
      {"slow before stalled", Error::invalid,
       [](Values& v) { v.limits.stall_seconds = 30, v.limits.slow_source_seconds = 29; }},
      {"long hint", Error::invalid, [](Values& v) { v.upgrade_hint = std::string(241, 'a'); }},
      {"tab in the hint", Error::invalid, [](Values& v) { v.upgrade_hint = "a\tb"; }},
      {"U+0085 in the hint", Error::invalid, [](Values& v) { v.upgrade_hint = "a\xc2\x85"; }},
      {"no seeds in the list", Error::invalid, [](Values& v) { v.bootstrap.emplace(); }},
      {"seven seeds", Error::invalid,
       [](Values& v) { v.bootstrap.emplace(7, seed(1, "5.1.1.1:1")); }},
      {"private seed", Error::bootstrap_unconfirmed,
       [](Values& v) { v.bootstrap = {{seed(1, "10.1.1.1:1")}}; }},
      {"two seeds with one address", Error::bootstrap_unconfirmed,
       [](Values& v) { v.bootstrap = {{seed(1, "5.1.1.1:1"), seed(2, "5.1.1.1:2")}}; }},
      {"one seed with two addresses", Error::bootstrap_unconfirmed,
       [](Values& v) { v.bootstrap = {{seed(1, "5.1.1.1:1"), seed(1, "5.1.1.2:1")}}; }},
      {"short descriptor", Error::malformed,
       [](Values& v) {
         v.bootstrap = {{seed(1, "5.1.1.1:1")}};
         v.bootstrap->front().descriptor.resize(10916);
       }},
  };
  for (const auto& [name, error, change] : cases) {
    Values values = signers.values(BINDING, 1);
    change(values);
    const Packet packet = signers.sign(values);
    const auto decoded = decode(packet);
    EXPECT_EQ(code(decoded), error) << name;
    if (decoded) {
      EXPECT_EQ(decoded->packet(), packet) << name;
      EXPECT_EQ(decoded->bootstrap().size(), values.bootstrap ? values.bootstrap->size() : 0);
    }
  }
}

TEST_F(Policy, NeedsTwoOfThreeSigners) {
  const Values values = signers.values(BINDING, 1);
  const struct {
    std::array<std::uint8_t, 2> slots;
    std::optional<Error> error;
  } pairs[] = {{{0, 1}, {}},
               {{0, 2}, {}},
               {{1, 2}, {}},
               {{0, 0}, Error::bad_signature},
               {{2, 1}, Error::bad_signature},
               {{1, 3}, Error::bad_signature}};
  for (const auto& [slots, error] : pairs) {
    EXPECT_EQ(code(decode(signers.sign(values, slots))), error) << int{slots[0]} << int{slots[1]};
  }
  Packet packet = signers.sign(values);
  packet.values.sequence = 2;
  EXPECT_EQ(code(decode(packet)), Error::bad_signature);
  packet = signers.sign(values);
  for (char& letter : packet.signatures[1].bytes) letter = static_cast<char>(std::toupper(letter));
  EXPECT_EQ(code(decode(packet)), Error::malformed);
}

TEST_F(Policy, IsJudgedByItsValuesNotByItsText) {
  const Bytes encoded = signers.sign(signers.values(BINDING, 1)).encode();
  const std::string text(text_of(encoded));
  const auto with = [&](std::string_view from, std::string_view to) {
    std::string changed = text;
    const auto at = changed.find(from);
    EXPECT_NE(at, std::string::npos) << from;
    return changed.replace(at, from.size(), to);
  };
  EXPECT_FALSE(code(decode(with("{\"version\":1,", "{ \"version\" : 1 ,\n"))));
  EXPECT_FALSE(code(decode(with("\"bootstrap\":null,", ""))));
  EXPECT_FALSE(code(decode(to_json(sort_keys(parse_json(encoded, encoded.size()).value())))));
  EXPECT_FALSE(code(decode(text + std::string(Packet::MOST_BYTES - text.size(), ' '))));

  EXPECT_EQ(code(decode(text + std::string(Packet::MOST_BYTES + 1 - text.size(), ' '))),
            Error::invalid);
  for (const std::string& other :
       {with("\"version\":1", "\"version\":1,\"more\":1"), with(",\"upgrade_hint\":\"\"", ""),
        with("\"slot\":0", "\"slot\":256"), with("\"inbound\":128", "\"inbound\":128.0"),
        with("\"inbound\":128", "\"inbound\":128,\"inbound\":128"), text + "1", std::string()}) {
    EXPECT_EQ(code(decode(other)), Error::malformed) << other.substr(0, 80);
  }
}

TEST_F(Policy, TakesEffectAtItsHeightAndOutlivesARestart) {
  const system::TemporaryDirectory directory;
  const auto open = [&](std::uint64_t height) {
    return PersistentSchedule::open(directory.path(), BINDING, signers.roster(), height).value();
  };
  PersistentSchedule schedule = open(0);
  EXPECT_EQ(schedule.limits(), Limits());
  EXPECT_TRUE(schedule.accept(policy(5), 10, {}));
  EXPECT_TRUE(schedule.accept(policy(7, 20), 10, {}));
  EXPECT_EQ(code(schedule.accept(policy(7), 10, {})), Error::already_seen);
  EXPECT_TRUE(schedule.accept(policy(8, 30), 10, {}));
  EXPECT_TRUE(schedule.advance(29));
  EXPECT_EQ(schedule.active()->values().sequence, 5);

  schedule = open(29);
  EXPECT_EQ(schedule.active()->values().sequence, 5);
  EXPECT_EQ(schedule.pending()->values().sequence, 8);
  schedule = open(30);
  EXPECT_EQ(schedule.active()->values().sequence, 8);
  EXPECT_FALSE(schedule.pending());
  EXPECT_EQ(open(0).active()->values().sequence, 8);
}

TEST_F(Policy, WithSeedsNeedsOneThatThisNodeHasReached) {
  Values values = signers.values(BINDING, 1);
  values.bootstrap = {{seed(1, "5.1.1.1:1"), seed(2, "5.1.1.2:1")}};
  const Verified policy = decode(signers.sign(values)).value();
  const auto route = [&](std::uint8_t node, const std::string& address) {
    return std::pair(system::SocketAddress::parse(address).value(),
                     identity::test_identity(node).fingerprint());
  };
  Schedule schedule;
  EXPECT_EQ(code(schedule.accept(policy, 0, {})), Error::bootstrap_unconfirmed);
  EXPECT_EQ(code(schedule.accept(policy, 0, {route(1, "5.1.1.2:1")})),
            Error::bootstrap_unconfirmed);
  EXPECT_FALSE(code(schedule.accept(policy, 0, {route(2, "5.1.1.2:1")})));
}

TEST_F(Policy, OnDiskIsCheckedAtEachStart) {
  const system::TemporaryDirectory directory;
  const auto stored = [](const std::string& active, const std::string& pending) {
    return "{\"active\":" + active + ",\"pending\":" + pending + "}";
  };
  const auto packet = [](const Signers& by, std::uint64_t sequence, std::uint8_t network = 1) {
    const Bytes bytes = by.sign(by.values(identity::test_binding(network), sequence)).encode();
    return std::string(text_of(bytes));
  };
  const Signers former(2);
  const struct {
    std::string name, content;
    std::optional<Error> error;
    std::optional<std::uint64_t> active;
  } cases[] = {
      {"nothing", "{}", {}, {}},
      {"one", stored(packet(signers, 3), "null"), {}, 3},
      {"of a former roster", stored(packet(former, 3), "null"), {}, {}},
      {"the new roster's first one", stored(packet(former, 3), packet(signers, 1)), {}, 1},
      {"of another network", stored(packet(signers, 3, 2), "null"), Error::foreign, {}},
      {"in no order", stored(packet(signers, 3), packet(signers, 3)), Error::already_seen, {}},
      {"damaged", stored(packet(signers, 3), "{}"), Error::malformed, {}},
      {"empty", "", Error::unavailable, {}},
  };
  for (const auto& [name, content, error, active] : cases) {
    must(service_files::publish_service_bytes(directory.path(), "mesh-network-policy.json",
                                              bytes_of(content)));
    const auto schedule = PersistentSchedule::open(directory.path(), BINDING, signers.roster(), 0);
    EXPECT_EQ(code(schedule), error) << name;
    if (!schedule) continue;
    EXPECT_EQ(schedule->active().has_value(), active.has_value()) << name;
    if (active && schedule->active()) {
      EXPECT_EQ(schedule->active()->values().sequence, *active) << name;
    }
  }
}

TEST_F(Policy, HoldsOnlyOnceItIsOnTheDisk) {
  std::optional<system::TemporaryDirectory> directory(std::in_place);
  auto schedule = PersistentSchedule::open(directory->path(), BINDING, signers.roster(), 0).value();
  directory.reset();
  EXPECT_EQ(code(schedule.accept(policy(1), 0, {})), Error::unavailable);
  EXPECT_FALSE(schedule.active());
}

}  // namespace korvane::mesh::policy
