#pragma once

#include <string>

#include "desktop/updates/manifest/manifest.hpp"

namespace korvane::updates {

// Signs releases for tests, in the form of `minisign`.
class Signer {
 public:
  explicit Signer(std::uint8_t seed = 1);

  std::string public_key() const;  // the second line of minisign.pub
  Maker maker(std::string origin) const;
  std::string sign(ByteView content, const std::string& trusted_comment) const;
  SignedPolicy sign_manifest(const std::string& manifest, std::uint64_t revision) const;

 private:
  Bytes id_;
  crypto::Ed25519Key key_;
};

// The content of a manifest. Its archive needn't exist.
struct ReleaseNote {
  std::uint64_t revision = 1;
  std::string version = "1.0.0";
  std::optional<std::uint64_t> deadline = {};
  std::uint64_t rollout = 100;
  std::uint64_t size = 1;
  std::string sha256 = std::string(64, '0');

  std::string manifest(const std::string& origin) const;
};

}  // namespace korvane::updates
