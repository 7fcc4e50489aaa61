#include "desktop/safes/standard/index.hpp"

#include <gtest/gtest.h>

#include "foundation/values/bytes/endian.hpp"

namespace korvane::safes {
namespace {

ItemId id(std::uint32_t number) {
  ItemId id;
  store_be(id.data(), number);
  return id;
}

Entry file(std::uint32_t number, std::string name, std::uint64_t size = 5,
           std::optional<ItemId> parent = std::nullopt) {
  return {id(number), std::move(name), parent, size, id(1000 + number), false};
}

Entry folder(std::uint32_t number, std::string name, std::optional<ItemId> parent = std::nullopt) {
  return {id(number), std::move(name), parent, 0, {}, true};
}

std::string outcome(const std::vector<Entry>& entries) {
  const auto encoded = encode_index(entries);
  if (!encoded) return std::string(text(encoded.error()));
  return decode_index(*encoded) == entries ? "" : "differs";
}

const std::string INVALID_FORMAT(text(SafeError::invalid_format));
const std::string INVALID_NAME(text(SafeError::invalid_name));
const std::string LIMIT(text(SafeError::limit));

TEST(Index, HoldsATreeOfDistinctNames) {
  constexpr std::uint64_t GIB = std::uint64_t{1} << 30;
  auto same_content = file(2, "b");
  same_content.content_id = id(1001);
  const struct {
    std::vector<Entry> entries;
    std::string outcome;
  } cases[] = {
      {{}, ""},
      {{folder(1, "a"), file(2, "a", 0, id(1)), file(3, "b", GIB), file(4, "c", GIB + 1)}, ""},
      {{file(1, std::string(255, 'n'))}, ""},
      {{file(1, "a"), file(1, "b")}, INVALID_FORMAT},
      {{file(2, "a"), file(1, "b")}, INVALID_FORMAT},
      {{file(0, "zero id")}, INVALID_FORMAT},
      {{file(1, "a"), file(2, "a")}, INVALID_FORMAT},
      {{file(1, "a"), same_content}, INVALID_FORMAT},
      {{file(1, "a", 5, id(7))}, INVALID_FORMAT},
      {{file(1, "a"), file(2, "b", 5, id(1))}, INVALID_FORMAT},
      {{folder(1, "a", id(1))}, INVALID_FORMAT},
      {{folder(1, "a", id(2)), folder(2, "b", id(1))}, INVALID_FORMAT},
      {{file(1, "")}, INVALID_FORMAT},
      {{file(1, std::string(256, 'n'))}, INVALID_FORMAT},
      {{file(1, "\xc0\xaf")}, INVALID_FORMAT},
      {{file(1, "a/b")}, INVALID_NAME},
      {{file(1, "..")}, INVALID_NAME},
      {{file(1, std::string("a\0b", 3))}, INVALID_NAME},
      // The number of pieces must not wrap to none: the file would come out empty.
      {{file(1, "a", ~std::uint64_t{0})}, LIMIT},
      {{file(1, "a", 0xffffffff * GIB)}, ""},
      {{file(1, "a", 0xffffffff * GIB + 1)}, LIMIT},
  };
  for (const auto& [entries, expected] : cases) {
    EXPECT_EQ(outcome(entries), expected) << (entries.empty() ? "" : entries.back().name);
  }
}

TEST(Index, RefusesFoldersThatAreTooDeep) {
  for (const bool from_the_top : {true, false}) {
    std::vector<Entry> entries;
    for (std::uint32_t i = 1; i <= 128; ++i) {
      // In one order the check meets folders whose depth it already knows, in the other it meets
      // none.
      const std::uint32_t parent = from_the_top ? i - 1 : i + 1;
      const bool top = from_the_top ? i == 1 : i == 128;
      entries.push_back(folder(i, "f", top ? std::nullopt : std::optional(id(parent))));
    }
    EXPECT_EQ(outcome(entries), "");
    entries.push_back(file(200, "too deep", 5, id(from_the_top ? 128 : 1)));
    EXPECT_EQ(outcome(entries), INVALID_FORMAT);
  }
}

TEST(Index, RefusesEveryOtherForm) {
  const SecretBytes good = *encode_index({folder(1, "a"), file(2, "bc", 70000)});
  ASSERT_TRUE(decode_index(good));
  const auto refused = [](ByteView bytes) { return !decode_index(bytes); };
  for (std::size_t size = 0; size < good.size(); ++size) {
    EXPECT_TRUE(refused(ByteView(good).first(size))) << size;
  }
  SecretBytes longer = good.clone();
  longer.resize(good.size() + 16);
  EXPECT_TRUE(refused(longer));
  // Changes padding, kinds, counts of pieces and a folder's size.
  for (const std::size_t at : {0u, 3u, 4u, 7u, 40u, 41u, 44u, 48u, 57u + 32, 57u + 33, 57u + 36}) {
    SecretBytes changed = good.clone();
    changed[at] ^= 0x10;
    EXPECT_TRUE(refused(changed)) << at;
  }
  SecretBytes many(8);
  store_le(many.data(), std::uint32_t{MOST_ENTRIES + 1});
  EXPECT_EQ(decode_index(many).error(), SafeError::limit);
}

}  // namespace
}  // namespace korvane::safes
