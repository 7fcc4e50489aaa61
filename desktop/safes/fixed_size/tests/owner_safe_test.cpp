#include "desktop/safes/fixed_size/owner_safe.hpp"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <map>

#include "desktop/safes/fixed_size/enrollment.hpp"
#include "desktop/safes/fixed_size/tests/forgetful_media.hpp"

namespace korvane::safes {
namespace {

using Files = std::map<std::string, Bytes>;

constexpr std::uint32_t DATA_UNITS = 40;

// The stretched passwords of one safe serve all tests.
struct Made {
  ForgetfulMedia media{DATA_UNITS};
  OwnerSafe owner;
  Made() {
    auto prepared = prepare_owner(media.units(), "owner's", "decoy's").value();
    owner = enroll(media, std::move(prepared), "owner's", "decoy's").value();
  }
};
const Made& made() {
  static const Made safe;
  return safe;
}

// A copy of the safe with an owner and an empty decoy.
struct Safe {
  ForgetfulMedia media = made().media;
  OwnerSafe owner{&media, {}, made().owner.slot};

  Safe() {
    const Wrap& from = made().owner.wrap;
    owner.wrap = {from.key.clone(), from.id, from.epoch,
                  ManagementGrant{from.grant->seed.clone(), from.grant->key.clone()}, from.owner};
  }

  SafeResult<> put(bool decoy, const std::string& name, const Bytes& content,
                   std::uint64_t promised) {
    const system::Descriptor source(memfd_create("source", MFD_CLOEXEC));
    EXPECT_TRUE(system::write_all(source.number(), content));
    return owner.put_file(decoy, name, promised, source);
  }
  SafeResult<> put(bool decoy, const std::string& name, const Bytes& content) {
    return put(decoy, name, content, content.size());
  }

  SafeResult<Files> files(bool decoy) const {
    const Slot slot{owner.wrap.id, media.units(), decoy ? other(owner.slot) : owner.slot};
    const SecretArray<32>& key = decoy ? owner.wrap.grant->key : owner.wrap.key;
    const auto chain = KORVANE_TRY(read_chain(media, slot, slot.metadata_seed(key.view()).view()));
    Files all;
    for (const IndexEntry& entry : chain.entries) {
      Bytes& content = all[entry.name];
      KORVANE_TRY(read_file(media, slot, key.view(), entry, [&](ByteView part) -> SafeResult<> {
        content.insert(content.end(), part.begin(), part.end());
        return {};
      }));
    }
    return all;
  }
};

Bytes content(std::uint64_t seed, std::size_t size) {
  std::mt19937_64 random(seed);
  Bytes bytes(size);
  for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random());
  return bytes;
}

TEST(FixedSafe, PasswordsOpenTheirSlots) {
  const auto& media = made().media;
  const OpenedSlot owner = find_slot(media, "owner's").value();
  EXPECT_EQ(owner.wrap.owner, made().owner.slot);
  EXPECT_TRUE(owner.wrap.grant);
  EXPECT_EQ(owner.chain.root.sequence, 2U);
  const OpenedSlot decoy = find_slot(media, "decoy's").value();
  EXPECT_EQ(decoy.slot.slot, other(made().owner.slot));
  EXPECT_FALSE(decoy.wrap.owner);
  EXPECT_FALSE(decoy.wrap.grant);
  EXPECT_EQ(find_slot(media, "another").error(), SafeError::authentication);
  EXPECT_EQ(prepare_owner(3000, "caf\u00e9", "cafe\u0301").error(), SafeError::invalid_password);
}

TEST(FixedSafe, EitherViewTakesFilesAndKeepsTheOther) {
  Safe safe;
  const Bytes mine = content(1, 200'000), shown = content(2, PLAIN_UNIT_BYTES);
  ASSERT_TRUE(safe.put(false, "a.txt", mine));
  ASSERT_TRUE(safe.put(true, "a.txt", shown));
  ASSERT_TRUE(safe.put(false, "empty", {}));
  const auto first = safe.owner.entries().value();
  EXPECT_EQ(safe.files(false).value(), (Files{{"a.txt", mine}, {"empty", {}}}));
  EXPECT_EQ(safe.files(true).value(), (Files{{"a.txt", shown}}));

  // The same name is the same file with another content.
  const auto find = [](const std::vector<IndexEntry>& entries) {
    return *std::ranges::find(entries, "a.txt", &IndexEntry::name);
  };
  ASSERT_TRUE(safe.put(false, "a.txt", shown));
  const auto second = safe.owner.entries().value();
  EXPECT_EQ(find(first).id, find(second).id);
  EXPECT_NE(find(first).revision, find(second).revision);
  EXPECT_EQ(safe.files(false).value(), (Files{{"a.txt", shown}, {"empty", {}}}));

  EXPECT_EQ(safe.put(false, "b", mine, mine.size() - 1).error(), SafeError::invalid_format);
  EXPECT_EQ(safe.put(false, "b", mine, mine.size() + 1).error(), SafeError::io);
  EXPECT_EQ(safe.put(false, "b/c", mine).error(), SafeError::invalid_name);
  EXPECT_EQ(safe.files(false).value().size(), 2U);
  safe.owner.wrap.grant.reset();
  EXPECT_EQ(safe.put(true, "b", mine).error(), SafeError::read_only);
}

// Until every unit is in use, with files replaced on the way. What a replaced file has left free
// can be used at once, although the index before still names it.
TEST(FixedSafe, TakesFilesUpToTheLastUnit) {
  Safe safe;
  Files mine, shown;
  const auto put = [&](bool decoy, const std::string& name, std::uint64_t seed, std::size_t units) {
    const Bytes bytes = content(seed, units * PLAIN_UNIT_BYTES);
    ASSERT_TRUE(safe.put(decoy, name, bytes)) << name << " " << seed;
    (decoy ? shown : mine)[name] = bytes;
  };
  for (std::uint64_t round = 0; round < 3; ++round) put(false, "large", round, 19);
  for (std::uint64_t round = 0; round < 3; ++round) put(true, "other", 10 + round, 10);
  put(false, "rest", 20, 11);
  EXPECT_EQ(safe.put(false, "more", Bytes(1)).error(), SafeError::limit);
  EXPECT_EQ(safe.put(true, "more", Bytes(1)).error(), SafeError::limit);
  put(true, "empty", 0, 0);
  EXPECT_EQ(safe.files(false).value(), mine);
  EXPECT_EQ(safe.files(true).value(), shown);
}

// The index before the current one serves nothing but a crash.
TEST(FixedSafe, OutlivesDamageToThePreviousIndex) {
  Safe safe;
  const Bytes bytes = content(1, 10);
  ASSERT_TRUE(safe.put(false, "a", bytes));
  const Slot slot{safe.owner.wrap.id, safe.media.units(), safe.owner.slot};
  const auto seed = slot.metadata_seed(safe.owner.wrap.key.view());
  const std::uint32_t previous = read_chain(safe.media, slot, seed.view()).value().root.first;
  ASSERT_TRUE(safe.put(false, "b", bytes));
  safe.media.unit(previous)[5000] ^= 1;
  EXPECT_EQ(safe.files(false).value(), (Files{{"a", bytes}, {"b", bytes}}));
  ASSERT_TRUE(safe.put(false, "c", bytes));

  const std::uint32_t current = read_chain(safe.media, slot, seed.view()).value().root.first;
  safe.media.unit(current)[5000] ^= 1;
  EXPECT_EQ(safe.files(false).error(), SafeError::authentication);
}

// If the root in force cannot be read, the one before it counts, and no unfinished write has
// touched its files.
TEST(FixedSafe, FallsBackToThePreviousRoot) {
  Safe safe;
  const Bytes before = content(1, 19 * PLAIN_UNIT_BYTES), after = content(2, before.size());
  ASSERT_TRUE(safe.put(false, "a", before));
  ASSERT_TRUE(safe.put(false, "a", after));
  safe.media.end_at(2);
  ASSERT_FALSE(safe.put(false, "b", Bytes(2 * PLAIN_UNIT_BYTES)));
  const Slot slot{safe.owner.wrap.id, safe.media.units(), safe.owner.slot};
  const auto seed = slot.metadata_seed(safe.owner.wrap.key.view());
  const auto position = read_chain(safe.media, slot, seed.view()).value().position;
  safe.media.unit(slot.slot)[root_offset(position) + 100] ^= 1;
  EXPECT_EQ(safe.files(false).value(), (Files{{"a", before}}));
}

// Killed at every step, and each write since the last barrier lost, kept or torn: both views hold
// what was last reported, or the file that was on its way as a whole.
TEST(FixedSafe, OutlivesEveryCrash) {
  std::mt19937_64 random(7);
  Safe safe;
  Files held[2];
  std::uint64_t seed = 0;
  for (std::size_t round = 0; round < 40; ++round) {
    for (std::size_t step = 0;; ++step) {
      const bool decoy = random() % 2 == 0;
      const std::string name(1, static_cast<char>('a' + random() % 3));
      const Bytes bytes = content(++seed, random() % 5 * 60'000);
      safe.media.end_at(step);
      const bool reported = safe.put(decoy, name, bytes).has_value();
      safe.media.lose_power(random);

      Files after = held[decoy];
      after[name] = bytes;
      const auto found = safe.files(decoy);
      ASSERT_TRUE(found) << "round " << round << ", step " << step;
      ASSERT_TRUE(*found == after || (!reported && *found == held[decoy]))
          << "round " << round << ", step " << step;
      ASSERT_EQ(safe.files(!decoy).value(), held[!decoy]) << "round " << round << ", step " << step;
      held[decoy] = *found;
      if (reported) break;
    }
  }
}

}  // namespace
}  // namespace korvane::safes
