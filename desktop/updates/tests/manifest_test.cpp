#include "desktop/updates/manifest/manifest.hpp"

#include <gtest/gtest.h>

#include "desktop/updates/testing/signer.hpp"
#include "foundation/crypto/hashing/blake2.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::updates {
namespace {

constexpr const char* ORIGIN = "https://updates.example";

std::string replaced(std::string text, std::string_view from, std::string_view to) {
  const std::size_t at = text.find(from);
  EXPECT_NE(at, std::string::npos) << from;
  return at == std::string::npos ? text : text.replace(at, from.size(), to);
}

TEST(Version, HasOneForm) {
  EXPECT_EQ(Version::parse("4294967295.0.10"), (Version{4294967295, 0, 10}));
  EXPECT_LT(*Version::parse("1.9.0"), *Version::parse("1.10.0"));
  for (const auto* text : {"", "1.2", "1.2.3.4", "01.2.3", "1.2.", "1..3", "+1.2.3", "1.2.3-rc1",
                           "4294967296.0.0", "1.2.3 "}) {
    EXPECT_FALSE(Version::parse(text)) << text;
  }
}

TEST(Manifest, IsTakenOnlyIfItIsExactlyRight) {
  const Signer signer;
  const Maker maker = signer.maker(ORIGIN);
  const std::string good = ReleaseNote{.deadline = 100}.manifest(ORIGIN);
  const auto answer = [&](const std::string& manifest, std::uint64_t revision = 1) {
    return refusal(maker.authenticate(signer.sign_manifest(manifest, revision)));
  };
  const Policy policy = must(maker.authenticate(signer.sign_manifest(good, 1)));
  EXPECT_EQ(policy.manifest.deadline_height, 100u);
  EXPECT_EQ(policy.manifest.own()->version, "1.0.0");
  EXPECT_EQ(answer(ReleaseNote{}.manifest(ORIGIN)), "");
  EXPECT_EQ(answer(good, 2), "manifest_invalid");  // signed for another revision

  const struct {
    std::string from, to;
  } cases[] = {
      {"\"schema\":1", "\"schema\":2"},
      {"\"schema\":1", "\"schema\":1,\"more\":1"},
      {"\"revision\":1", "\"revision\":1,\"revision\":1"},
      {"stable", "beta"},
      {"aaaaaaaa", "aaaaaaaA"},
      {"Better.", " \\n"},
      {"Better.", "a\\rb"},
      {"Better.", "a\\u0085b"},
      {"\"consensus\"", "\"Consensus\""},
      {"\"consensus\"", "null"},
      {"\"deadline_height\":100,", ""},
      {"\"deadline_height\":100", "\"deadline_height\":0"},
      {"\"mandatory\":true", "\"mandatory\":false"},
      {":100,\"platforms\"", ":101,\"platforms\""},
      {":100,\"platforms\"", ":256,\"platforms\""},
      {"\"linux-x86_64-baseline\":{", "\"amiga\":{"},
      // The archive is for another processor.
      {"\"linux-x86_64-baseline\":{", "\"linux-x86_64-v3\":{"},
      {"linux-tar-gz", "nsis"},
      {"\"size\":1", "\"size\":0"},
      {"https://updates.example/", "https://updates.example.org/"},
      {"/1.0.0/", "/1.0.1/"},
      {"\"file\":\"korvane", "\"file\":\".korvane"},
  };
  for (const auto& [from, to] : cases) {
    EXPECT_EQ(answer(replaced(good, from, to)), "manifest_invalid") << from << " → " << to;
  }
  EXPECT_EQ(answer(replaced(ReleaseNote{}.manifest(ORIGIN), "Better.", "a\\tb\\n")), "");
}

TEST(Signature, IsOfTheKeyAndCoversItsComment) {
  const Signer signer, other(2);
  const Trust trust = *Trust::parse(signer.public_key());
  const Bytes content(bytes_of("archive").begin(), bytes_of("archive").end());
  const auto digest = crypto::Blake2b().update(content).finish();
  const std::string comment = "pelmira:update-package:v1\tversion:1.0.0";
  const std::string good = signer.sign(content, comment);
  const auto signs = [&](const std::string& text) {
    return signs_package(trust, digest, bytes_of(text), "1.0.0");
  };
  EXPECT_TRUE(signs(good));
  EXPECT_FALSE(signs_package(trust, digest, bytes_of(good), "1.0.1"));
  EXPECT_FALSE(signs(other.sign(content, comment)));
  EXPECT_FALSE(signs(signer.sign(content, replaced(comment, "\t", " "))));
  const std::string as_newer = replaced(good, "1.0.0", "1.0.1");
  EXPECT_FALSE(signs_package(trust, digest, bytes_of(as_newer), "1.0.1")) << "an older archive";
  EXPECT_FALSE(signs(good + "\n"));
  EXPECT_FALSE(signs(good.substr(0, good.size() - 1)));
  EXPECT_FALSE(signs(replaced(good, "\n", "\r\n")));
  EXPECT_FALSE(signs(replaced(good, "\nRUQB", "\nRWQB")));  // the older form of signatures
  for (const auto* key : {"", "RWQB", "not base64"}) EXPECT_FALSE(Trust::parse(key)) << key;
}

}  // namespace
}  // namespace korvane::updates
