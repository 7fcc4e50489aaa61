#pragma once

#include "chain/proofs/notes/encryption.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::ledger {

// A payment address as governance writes it: 48 bytes of owner digest, then the encapsulation key.
using GovernanceAddress = FixedBytes<1232>;

GovernanceAddress encode_address(const proofs::PaymentAddress& address);
Result<proofs::PaymentAddress> decode_address(ByteView bytes);

}  // namespace korvane::ledger
