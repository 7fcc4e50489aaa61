#include "foundation/crypto/passwords/normalise.hpp"

#include <gtest/gtest.h>

#include <string>

namespace korvane::crypto {
namespace {

std::string repeated(std::string_view text, int times) {
  std::string result;
  while (times-- > 0) result += text;
  return result;
}

TEST(Normalise, GivesOneFormForEachPassword) {
  const struct {
    std::string typed, kept;
  } cases[] = {
      {" Plain words, 123! ", " Plain words, 123! "},
      {"e\u0301", "\u00e9"},
      {"\u212b", "\u00c5"},                 // the angstrom sign becomes the letter
      {"a\u00a0b\u3000c\u2009", "a b c "},  // every space is the plain one
      {"\uff21\ufb01\u00b2",
       "\uff21\ufb01\u00b2"},  // wide letters, ligatures and small digits stay
      {"\u00df\u03c2", "\u00df\u03c2"},
      {"\U0001f511", "\U0001f511"},
      {"col\u00b7lecci\u00f3", "col\u00b7lecci\u00f3"},
      {"co\u00b7l", ""},  // a middle dot stands only between two l
      {"\u0375\u03b1", "\u0375\u03b1"},
      {"\u0375a", ""},
      {"\u05d0\u05f3", "\u05d0\u05f3"},
      {"\u05f3\u05d0", ""},
      {"\u30a2\u30fbb", "\u30a2\u30fbb"},
      {"a\u30fbb", ""},
      {"\u0661\u0662", "\u0661\u0662"},
      {"\u0661\u06f2", ""},  // digits that look alike
      {"\u0915\u094d\u200d\u0937", "\u0915\u094d\u200d\u0937"},
      {"\u0646\u0627\u0645\u0647\u200c\u0627\u06cc", "\u0646\u0627\u0645\u0647\u200c\u0627\u06cc"},
      {"\u0627\u200c\u0627", ""},  // letters that would not join anyway
      {"a\u200db", ""},
      {"\u0640", ""},
      {"\u1100\u1161", ""},  // old Korean letters
      {"a\u00adb", ""},
      {"\ufeffa", ""},
      {"line\nbreak", ""},
      {std::string("a\0b", 3), ""},
      {"\u0378", ""},  // unassigned
      {"\ue000", ""},
      {"\xff", ""},
      {"\xed\xa0\x80", ""},
      {"\xc1\xa1", ""},  // a second form of "a"
  };
  for (const auto& [typed, kept] : cases) {
    const auto normalised = normalise_password(typed);
    EXPECT_EQ(normalised ? normalised->text() : "", kept) << typed;
  }
}

TEST(Normalise, KeepsTheBounds) {
  const struct {
    std::string typed;
    std::size_t size;
  } cases[] = {
      {"", 0},
      {repeated("a", 1024), 1024},
      {repeated("a", 1025), 0},
      {repeated("\U0001d15e", 128), 1024},  // each character becomes two
      {repeated("\U0001d15e", 129), 0},
      {repeated("\u2000", 1024), 1024},  // each character becomes shorter
      {repeated("\u2000", 1025), 0},
      {repeated("a", 4097), 0},
  };
  for (const auto& [typed, size] : cases) {
    const auto normalised = normalise_password(typed);
    EXPECT_EQ(normalised ? normalised->size() : 0, size) << typed.size();
  }
}

}  // namespace
}  // namespace korvane::crypto
