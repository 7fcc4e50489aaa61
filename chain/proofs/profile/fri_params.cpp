#include "chain/proofs/profile/fri_params.hpp"

#include "foundation/system/machine/entropy.hpp"
#include "foundation/values/bytes/secret.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::proofs {

BuiltinFriConfig FriParams::config(WorkerPool& pool) const {
  constexpr SuiteIdV1 SUITE =
      SuiteIdV1::experimental_koala_bear_d8_poseidon2_w24_random_codeword_fri;
  const FriConfigV1 descriptor{.log_blowup = log_blowup,
                               .log_final_poly_len = 0,
                               .max_log_arity = max_log_arity,
                               .num_queries = num_queries,
                               .batch_pow_bits = batch_pow_bits,
                               .commit_pow_bits = commit_pow_bits,
                               .query_pow_bits = query_pow_bits,
                               .input_cap_height = stark::INPUT_CAP_HEIGHT,
                               .commit_cap_height = stark::FOLD_CAP_HEIGHT,
                               .num_random_codewords = stark::RANDOM_CODEWORDS,
                               .salt_elements = spec(SUITE).salt_elements,
                               .suite = SUITE};
  SecretArray<32> seed;
  KORVANE_REQUIRE(system::fill_random(seed.view()), "the system gives random bytes");
  const std::span<const std::uint8_t, 32> fixed = seed.view();
  auto config = experimental_koala_bear_d8_poseidon2_w24_random_codeword(
      descriptor, VerifierLimits{}, stark::RandomElements(fixed), pool);
  KORVANE_REQUIRE(config, "valid FRI parameters");
  return *std::move(config);
}

}  // namespace korvane::proofs
