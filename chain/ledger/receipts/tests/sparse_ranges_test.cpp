#include "chain/ledger/receipts/sparse_ranges.hpp"

#include <gtest/gtest.h>

namespace korvane::ledger {
namespace {

constexpr std::uint64_t GREATEST = ~std::uint64_t{0};

// 9,000,000 bytes, of which the first three chunks and the last, which is short, were disclosed.
struct Disclosure {
  Disclosure() {
    for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<std::uint8_t>(i / 7);
    sparse.total_length = 9'000'000;
    for (const std::uint64_t index : {0u, 1u, 2u}) {
      sparse.chunks.push_back({index, ByteView(bytes).subspan(index * 1024, 1024)});
    }
    sparse.chunks.push_back({8789, ByteView(bytes).first(64)});
  }
  Disclosure(const Disclosure&) = delete;

  Bytes bytes = Bytes(3072);
  DisclosedChunks sparse;
};

TEST(DisclosedChunks, ReadsAcrossChunksAndNotWhatIsConcealed) {
  const Disclosure disclosure;
  const struct {
    std::uint64_t start, size;
    std::string text;
  } cases[] = {
      {1020, 10, ""},
      {0, 3072, ""},
      {8'999'990, 10, ""},
      {9'000'000, 0, ""},
      {5000, 0, ""},
      {3071, 2, "Required compact data was concealed."},
      {4096, 1, "Required compact data was concealed."},
      {0, 8 << 20, "Required compact data was concealed."},
      {0, (8 << 20) + 1, "Compact range exceeds limit."},
      {8'999'990, 11, "Compact range exceeds limit."},
      {GREATEST, 2, "Compact range overflow."},
  };
  for (const auto& [start, size, text] : cases) {
    SCOPED_TRACE(start);
    const auto read = disclosure.sparse.read(start, size);
    EXPECT_EQ(read ? "" : read.error().text, text);
    if (!read) continue;
    const std::size_t from = start < 3072 ? start : start - 8789 * 1024;
    EXPECT_TRUE(size == 0 ? read->empty()
                          : equal(*read, ByteView(disclosure.bytes).subspan(from, size)));
  }
}

TEST(DisclosedChunks, HoldsNothingThatItsRangesDoNotNeed) {
  const Disclosure disclosure;
  const std::string extra = "Noncanonical compact disclosure includes extra historical data.";
  const struct {
    std::vector<ByteRange> ranges;
    std::string text;
  } cases[] = {
      {{{8'999'999, 1}, {0, 1}, {1023, 1026}, {70'000, 0}}, ""},  // any order, overlapping, empty
      {{{0, 3072}}, extra},                                       // the last chunk is too much
      {{{0, 3073}, {8'999'999, 1}}, extra},                       // chunk 3 is missing
      {{{0, GREATEST}}, extra},
      {{{GREATEST, 1}}, extra},
      {{}, extra},
      {{{GREATEST, 2}}, "Compact range overflow."},
  };
  for (const auto& [ranges, text] : cases) {
    const auto result = disclosure.sparse.require_exact_ranges(ranges);
    EXPECT_EQ(result ? "" : result.error().text, text);
  }
  EXPECT_TRUE(DisclosedChunks().require_exact_ranges({}));
}

}  // namespace
}  // namespace korvane::ledger
