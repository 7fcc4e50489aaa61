#pragma once

#include "chain/addresses/recipient_chain.hpp"
#include "foundation/crypto/keys/ed25519.hpp"

namespace korvane::addresses {

// The network that this build is made for. public_network.cmake says where the values come from.
struct PublicNetwork {
  Chain chain;
  crypto::Ed25519PublicKey directory_key;  // signs the directory of short addresses
};
const PublicNetwork& public_network();

}  // namespace korvane::addresses
