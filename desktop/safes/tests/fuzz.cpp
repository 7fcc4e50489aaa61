#include <cstdlib>

#include "desktop/safes/fixed_size/index.hpp"
#include "desktop/safes/standard/records.hpp"

using namespace korvane;
using namespace korvane::safes;

// The first byte chooses the decoder. What is decoded must encode to the same bytes again: a safe
// may come from a stranger, together with its password.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  const ByteView bytes(data + 1, size - 1);
  switch (data[0]) {
    case 0:
      if (const auto entries = decode_index(bytes)) {
        const auto encoded = encode_index(*entries);
        if (!encoded || !equal(*encoded, bytes)) std::abort();
      }
      break;
    case 1:
      if (const auto record = CommitRecord::decode(bytes, SafeKind::standard, 1)) {
        const auto encoded = record->encode(Id{}.bytes);
        if (!equal(ByteView(encoded).first(192), bytes.first(192))) std::abort();
      }
      break;
    case 2:
      if (const auto entries = index::decode(2100, bytes)) {
        const auto encoded = index::encode(2100, *entries);
        if (!encoded || !equal(*encoded, bytes)) std::abort();
      }
      break;
    default:
      break;
  }
  return 0;
}
