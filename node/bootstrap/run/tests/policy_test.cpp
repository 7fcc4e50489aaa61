#include "node/bootstrap/run/policy.hpp"

#include <gtest/gtest.h>

#include "foundation/values/testing/results.hpp"

namespace korvane::bootstrap {

TEST(SignedBootstrapPolicy, AcceptsOneFormAndSaysWhatElseIsWrong) {
  const std::string sound =
      R"({"version":1,"work_floor":"36893488147419103232","max_headers":96,)"
      R"("max_payload_bytes":"549755813888","max_rounds":1000000,"max_seconds":36000})";
  const auto policy = must(SignedBootstrapPolicy::decode(bytes_of(sound)));
  EXPECT_EQ(policy.work_floor, U512(2) << 64);
  EXPECT_EQ(policy.max_headers, 96u);
  EXPECT_EQ(policy.max_payload_bytes, std::uint64_t{1} << 39);

  const std::string shape = "explicit versioned signed bootstrap policy required";
  const std::string floor = "canonical nonzero decimal work floor required";
  const std::string payload = "signed bootstrap payload or work floor rejected";
  const struct {
    std::string from, to, refusal;
  } cases[] = {
      {"{", "", "signed bootstrap policy malformed"},
      {"\"version\":1", "\"version\":1.0", shape},
      {"\"version\":1", "\"version\":1,\"more\":1", shape},
      {"\"work_floor\"", "\"floor\"", "explicit nonzero work floor required"},
      {"\"36893488147419103232\"", "7", "explicit nonzero work floor required"},
      {"36893488147419103232", "0", floor},
      {"36893488147419103232", "007", floor},
      {"36893488147419103232", "1e3", floor},
      {"36893488147419103232", std::string(155, '9'), "signed bootstrap work floor overflow"},
      {"\"max_headers\":96", "\"max_headers\":95", "signed bootstrap header cap rejected"},
      {"\"max_headers\":96", "\"max_headers\":1000001", "signed bootstrap header cap rejected"},
      {"\"549755813888\"", "1024", "bootstrap byte and work bounds require decimal strings"},
      {"549755813888", "01", "canonical decimal bootstrap bound required"},
      {"549755813888", "18446744073709551616", "bootstrap decimal bound overflow"},
      {"549755813888", "549755813889", payload},
      {"549755813888", "0", payload},
      {"\"max_rounds\":1000000", "\"max_rounds\":0", "signed bootstrap round cap rejected"},
      {"36000", "36001", "signed bootstrap elapsed cap rejected"},
  };
  for (const auto& [from, to, text] : cases) {
    std::string file = sound;
    file.replace(file.find(from), from.size(), to);
    EXPECT_EQ(refusal(SignedBootstrapPolicy::decode(bytes_of(file))), text) << to;
  }
}

}  // namespace korvane::bootstrap
