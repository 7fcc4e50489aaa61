#include "node/peers/bodies/decoded_body.hpp"

namespace korvane::peers {

BodyCodec block_bodies(const ledger::BodyPolicy& policy) {
  return [policy](const ledger::Header& header, Bytes bytes) -> Result<DecodedBody> {
    return DecodedBody(KORVANE_TRY(
        ledger::Body::decode(std::move(bytes), header.chain_id, header.height, policy)));
  };
}

}  // namespace korvane::peers
