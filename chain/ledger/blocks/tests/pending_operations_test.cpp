#include "chain/ledger/blocks/pending_operations.hpp"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "chain/ledger/testing/sample_block.hpp"

namespace korvane::ledger {
namespace {

constexpr std::string_view REFUSED = "public operation input is invalid or noncanonical";

struct Document {
  std::string claims, governance;  // hex texts, each in quotation marks
  std::string height = R"("9")";
  std::string network;
  std::string version = "1";

  std::string text() const {
    return fmt::format(
        R"({{"fund_claims":[{}],"governance":[{}],"height":{},"network":{},"version":{}}})", claims,
        governance, height, network, version);
  }
};

std::string quoted(ByteView bytes) { return fmt::format(R"("{}")", to_hex(bytes)); }

TEST(PendingOperations, AreReadFromOneFormOnly) {
  const FixtureNetwork network;
  const SampleBlock sample(network, 9);
  const Id& network_id = sample.block.network_id;
  const std::string claims[] = {quoted(sample.fund_claims[0].encode()),
                                quoted(sample.fund_claims[1].encode())};
  const std::string actions[] = {quoted(sample.governance_actions[0].encode().value()),
                                 quoted(sample.governance_actions[1].encode().value())};
  const Document good{.claims = claims[0] + "," + claims[1],
                      .governance = actions[0] + "," + actions[1],
                      .network = quoted(network_id)};
  const auto read = [&](std::string_view text, std::uint64_t height = 9) {
    return PendingOperations::decode(bytes_of(text), network_id, height);
  };

  const auto operations = read(good.text());
  ASSERT_TRUE(operations) << operations.error().text;
  EXPECT_EQ(operations->fund_claims, sample.fund_claims);
  EXPECT_EQ(operations->governance_actions, sample.governance_actions);

  const auto with = [&good](std::string Document::* field, std::string value) {
    Document document = good;
    document.*field = std::move(value);
    return document.text();
  };
  std::string upper = good.network;
  upper[20] = 'A';
  const struct {
    std::string document;
    std::string_view text;
  } cases[] = {
      {"", REFUSED},
      {"{", "invalid public operation JSON"},
      {"[]", "expected a public operation object"},
      {"{}", REFUSED},
      {good.text() + " ", REFUSED},
      {with(&Document::version, R"(1,"zero":0)"), REFUSED},
      {with(&Document::version, "2"), REFUSED},
      {with(&Document::version, R"("1")"), REFUSED},
      {with(&Document::version, "1.0"), REFUSED},
      {with(&Document::network, "7"), "expected public hexadecimal bytes"},
      {with(&Document::network, R"("")"), REFUSED},
      {with(&Document::network, R"("0102")"), "public field has the wrong exact width"},
      {with(&Document::network, upper), "public bytes must use lowercase hexadecimal"},
      {with(&Document::network, quoted(Id{})), REFUSED},
      {with(&Document::height, "9"), "integer fields require canonical decimal strings"},
      {with(&Document::height, R"("09")"), REFUSED},
      {with(&Document::height, R"("8")"), REFUSED},
      {with(&Document::height, R"("18446744073709551616")"),
       "public decimal integer exceeds its bound"},
      {with(&Document::claims, claims[1] + "," + claims[0]), REFUSED},
      {with(&Document::claims, claims[0] + "," + claims[0]), REFUSED},
      {with(&Document::claims, R"("00")"), "unsupported or noncanonical public fund claim"},
      {with(&Document::governance, actions[1] + "," + actions[0]), REFUSED},
      {with(&Document::governance, R"("00")"), "truncated governance encoding"},
  };
  for (const auto& [document, text] : cases) {
    const auto result = read(document);
    EXPECT_EQ(result ? "" : result.error().text, text) << document.substr(0, 100);
  }

  // A claim is valid for one height only, even if the document states another.
  const auto late = read(with(&Document::height, R"("10")"), 10);
  EXPECT_EQ(late ? "" : late.error().text, REFUSED);
  EXPECT_FALSE(read(with(&Document::height, R"("0")"), 0));
}

}  // namespace
}  // namespace korvane::ledger
