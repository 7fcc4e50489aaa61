#include "desktop/updates/testing/signer.hpp"

#include <fmt/format.h>

#include "foundation/crypto/hashing/blake2.hpp"
#include "foundation/values/bytes/base64.hpp"
#include "foundation/values/json/json.hpp"

namespace korvane::updates {

namespace {

Bytes joined(std::initializer_list<ByteView> parts) {
  Bytes all;
  for (const ByteView part : parts) all.insert(all.end(), part.begin(), part.end());
  return all;
}

FixedBytes<32> seed_of(std::uint8_t number) {
  FixedBytes<32> seed;
  seed.bytes.fill(number);
  return seed;
}

}  // namespace

Signer::Signer(std::uint8_t seed) : id_(8, seed), key_(seed_of(seed).bytes) {}

std::string Signer::public_key() const {
  return to_base64(joined({bytes_of("Ed"), id_, key_.public_key()}));
}

Maker Signer::maker(std::string origin) const {
  return {Trust::parse(public_key()).value(), std::move(origin)};
}

std::string Signer::sign(ByteView content, const std::string& trusted_comment) const {
  const auto signature = key_.sign(crypto::Blake2b().update(content).finish());
  const auto global = key_.sign(joined({signature, bytes_of(trusted_comment)}));
  return fmt::format("untrusted comment: of a test\n{}\ntrusted comment: {}\n{}\n",
                     to_base64(joined({bytes_of("ED"), id_, signature})), trusted_comment,
                     to_base64(global));
}

SignedPolicy Signer::sign_manifest(const std::string& manifest, std::uint64_t revision) const {
  const std::string comment = fmt::format("pelmira:update-manifest:v1\trevision:{}", revision);
  return {to_base64(bytes_of(manifest)), to_base64(bytes_of(sign(bytes_of(manifest), comment)))};
}

std::string ReleaseNote::manifest(const std::string& origin) const {
  const std::string file = "korvane-" + version + ".tar.gz";
  const JsonValue reason = deadline ? JsonValue("consensus") : JsonValue();
  const Artifact artifact{version,
                          "x86-64",
                          "linux-tar-gz",
                          file,
                          fmt::format("{}/downloads/updates/{}/{}", origin, version, file),
                          size,
                          sha256};
  return to_json(JsonObject{
      {"schema", 1},
      {"channel", "stable"},
      {"revision", revision},
      {"release_commit", std::string(40, 'a')},
      {"notes", "Better."},
      {"mandatory", deadline.has_value()},
      {"mandatory_reason", reason},
      {"deadline_height", deadline},
      {"rollout_percent", rollout},
      {"platforms", JsonObject{{std::string(PLATFORM_KEYS[OWN_PLATFORM]), artifact.to_json()}}}});
}

}  // namespace korvane::updates
