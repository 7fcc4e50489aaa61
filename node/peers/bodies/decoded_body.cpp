#include "node/peers/bodies/decoded_body.hpp"

#include "chain/ledger/blocks/framing.hpp"

namespace korvane::peers {

BodyCodec BodyCodec::for_blocks(const ledger::BodyPolicy& policy) {
  return {
      [policy](const ledger::Header& header, Bytes bytes) -> Result<DecodedBody> {
        auto body = KORVANE_TRY(
            ledger::Body::decode(std::move(bytes), header.chain_id, header.height, policy));
        return DecodedBody(std::move(body));
      },
      [policy](ByteView body) { return ledger::index_pieces(body, policy); },
  };
}

}  // namespace korvane::peers
