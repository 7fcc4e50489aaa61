#include "chain/proofs/profile/fri_suite.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "foundation/concurrency/threads/worker_pool.hpp"

namespace korvane::proofs {
namespace {

using enum SuiteIdV1;

const FriConfigV1 GOOD{.log_blowup = 7,
                       .max_log_arity = 1,
                       .num_queries = 41,
                       .batch_pow_bits = 20,
                       .query_pow_bits = 20,
                       .input_cap_height = 1,
                       .commit_cap_height = 2,
                       .num_random_codewords = 8,
                       .suite = experimental_koala_bear_d8_poseidon2_w24_random_codeword_fri};

TEST(FriSuite, ChecksDescriptorsInOrder) {
  const struct {
    std::function<void(FriConfigV1&)> change;
    std::string error;
  } cases[] = {
      {[](auto&) {}, ""},
      {[](auto& c) { c.suite = koala_bear_d4_poseidon2_whir, c.num_queries = 0; },
       "DescriptorFamilyMismatch { suite: KoalaBearD4Poseidon2Whir, expected: \"FRI\" }"},
      {[](auto& c) { c.num_random_codewords = 7, c.salt_elements = 1; },
       "InvalidParameter { component: \"num_random_codewords\", value: 7 }"},
      {[](auto& c) { c.suite = baby_bear_d4_poseidon2_binary_fri; },
       "InvalidParameter { component: \"num_random_codewords\", value: 8 }"},
      {[](auto& c) { c.salt_elements = 1; },
       "InvalidParameter { component: \"salt_elements\", value: 1 }"},
      {[](auto& c) { c.suite = koala_bear_d4_poseidon2_salted_fri, c.salt_elements = 4; }, ""},
      {[](auto& c) { c.input_cap_height = 16; }, ""},
      {[](auto& c) { c.input_cap_height = 17; },
       "LimitExceeded { component: \"input cap roots\", actual: 131072, limit: 65536 }"},
      {[](auto& c) { c.input_cap_height = 64, c.num_queries = 4097; },
       "ArithmeticOverflow { component: \"input cap roots\" }"},
      {[](auto& c) {
         c.suite = koala_bear_d4_poseidon2_quaternary_fri;
         c.num_random_codewords = 0;
         c.input_cap_height = 8;
         c.commit_cap_height = 9;
       },
       "LimitExceeded { component: \"commit cap roots\", actual: 262144, limit: 65536 }"},
      {[](auto& c) { c.num_queries = 4096; }, ""},
      {[](auto& c) { c.num_queries = 4097; },
       "LimitExceeded { component: \"queries per round\", actual: 4097, limit: 4096 }"},
      {[](auto& c) { c.num_random_codewords = (1 << 20) + 1; },
       "LimitExceeded { component: \"num_random_codewords\", actual: 1048577, limit: 1048576 }"},
      {[](auto& c) { c.num_queries = 0; }, "NativeFri(ZeroQueries)"},
      {[](auto& c) { c.max_log_arity = 64; },
       "NativeFri(LogNotRepresentable { name: \"max_log_arity\" })"},
      {[](auto& c) { c.commit_pow_bits = 31, c.query_pow_bits = 31; },
       "NativeFri(PowBitsOutOfRange { name: \"commit\" })"},
      {[](auto& c) { c.log_blowup = 24; }, ""},
      {[](auto& c) { c.log_blowup = 25; }, "NativeFri(HeightExceedsTwoAdicity)"},
      {[](auto& c) { c.log_blowup = 32, c.log_final_poly_len = 32; },
       "NativeFri(HeightExceedsWord)"},
      {[](auto& c) { c.max_log_arity = 25; }, "NativeFri(MaxArityExceedsTwoAdicity)"},
  };
  for (const auto& [change, error] : cases) {
    FriConfigV1 descriptor = GOOD;
    change(descriptor);
    const auto valid = descriptor.validate();
    EXPECT_EQ(valid ? "" : text(valid.error()), error);
  }
}

TEST(FriSuite, BuildsOnlyWhatTheProvingLibraryHas) {
  WorkerPool pool("test", 1);
  const auto refusal = [&](const FriConfigV1& descriptor) {
    const auto config = experimental_koala_bear_d8_poseidon2_w24_random_codeword(
        descriptor, {}, stark::RandomElements(Id{}.bytes), pool);
    return config ? "" : text(config.error());
  };
  FriConfigV1 other = GOOD;
  other.suite = koala_bear_d4_poseidon2_whir;
  EXPECT_EQ(refusal(other),
            "WrongFactorySuite { expected: ExperimentalKoalaBearD8Poseidon2W24RandomCodewordFri, "
            "actual: KoalaBearD4Poseidon2Whir }");
  FriConfigV1 higher = GOOD;
  higher.commit_cap_height = 3;
  EXPECT_EQ(refusal(higher), "InvalidParameter { component: \"commit_cap_height\", value: 3 }");
}

// One suite of each kind.
TEST(FriSuite, KnowsSuitesAndTheirPermutations) {
  using enum SuiteFamily;
  using enum SuiteField;
  const struct {
    SuiteIdV1 id;
    SuiteSpecV1 suite;
    PermConfig permutation;
  } cases[] = {
      {baby_bear_d4_poseidon1_binary_fri,
       {1, 4, 16, 8, 16, 8, 8, 2, 0, fri, baby_bear, false, false},
       {false, 4, 16, 7, 1, 4, 13, baby_bear}},
      {koala_bear_d5_poseidon2_quaternary_fri,
       {1, 5, 16, 8, 32, 24, 8, 4, 0, fri, koala_bear, true, true},
       {true, 1, 32, 3, 0, 4, 31, koala_bear}},
      {goldilocks_d2_poseidon2_quaternary_fri,
       {1, 2, 8, 4, 16, 12, 4, 4, 0, fri, goldilocks, false, true},
       {true, 2, 16, 7, 1, 4, 22, goldilocks}},
      {koala_bear_d4_poseidon2_salted_fri,
       {1, 4, 16, 8, 16, 8, 8, 2, 4, salted_fri, koala_bear, false, true},
       {true, 4, 16, 3, 0, 4, 20, koala_bear}},
      {experimental_koala_bear_d8_poseidon2_w24_random_codeword_fri,
       {1, 8, 24, 12, 24, 12, 12, 2, 0, random_codeword_fri, koala_bear, false, true},
       {true, 1, 24, 3, 0, 4, 23, koala_bear}},
  };
  for (const auto& [id, suite, permutation] : cases) {
    EXPECT_EQ(spec(id), suite) << text(id);
    EXPECT_EQ(permutation_of(id), permutation) << text(id);
  }
}

}  // namespace
}  // namespace korvane::proofs
