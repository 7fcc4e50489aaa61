#pragma once

#include <string_view>
#include <vector>

#include "foundation/crypto/keys/ed25519.hpp"

namespace korvane::peers {

struct ForgedCertificate {
  std::string_view damage;
  Bytes certificate;
};

// Returns a certificate that is valid for the longest allowed time, and then others that a node
// must refuse. All but the last two are signed by `key`.
std::vector<ForgedCertificate> forged_certificates(const crypto::Ed25519Key& key,
                                                   const crypto::Ed25519Key& other,
                                                   std::uint64_t now);

}  // namespace korvane::peers
