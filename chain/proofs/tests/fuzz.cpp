#include <cstdlib>

#include "chain/proofs/notes/public_transaction.hpp"

using namespace korvane;

// The first byte chooses the decoder. What is decoded must encode to the same bytes again.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  const ByteView bytes(data + 1, size - 1);
  switch (data[0]) {
    case 0:
      if (const auto decoded = proofs::PublicTransaction::decode(bytes)) {
        if (!equal(decoded->encode(), bytes)) std::abort();
      }
      break;
    case 1:
      if (bytes.size() == proofs::NOTE_PLAINTEXT_BYTES) {
        const proofs::NotePlaintext plaintext(bytes.first<proofs::NOTE_PLAINTEXT_BYTES>());
        if (proofs::decode_note({}, {}, plaintext)) std::abort();  // nothing commits to zeros
      }
      break;
    default:
      break;
  }
  return 0;
}
