#include <cstdlib>

#include "node/recipient_directory/frames.hpp"

using namespace korvane;
using namespace korvane::recipient_directory;

// What is decoded must encode to the same bytes again.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const ByteView bytes(data, size);
  const auto frame = decode(bytes);
  if (frame && !equal(encode(*frame), bytes)) std::abort();
  return 0;
}
