#include <gtest/gtest.h>

#include "chain/proofs/proving/native_prover.hpp"
#include "chain/proofs/testing/marked_proofs.hpp"
#include "chain/proofs/testing/network_cases.hpp"
#include "foundation/concurrency/threads/worker_pool.hpp"

namespace korvane::proofs {
namespace {

std::string outcome(const Verification& verification) {
  return verification ? "accepted" : text(verification.error());
}

const std::string FRAME = "salted native proof frame rejected";

// One proof of each relation for a network, and whatever anybody could try with them.
struct NativeProofs : testing::Test {
  static WorkerPool& pool() {
    static WorkerPool workers("test", 8);
    return workers;
  }
};

TEST_F(NativeProofs, HoldForOneStatementInOneNetwork) {
  const auto prover = NativeProver::for_genesis(SAMPLE_GENESIS, pool());
  const auto verifier = NativeVerifier::for_genesis(SAMPLE_GENESIS, pool());
  ASSERT_TRUE(prover && verifier);
  const SamplePayment payment;
  const auto frame = prover->transaction(payment.witness(), payment.transaction, payment.context);
  ASSERT_TRUE(frame) << frame.error().text;
  EXPECT_EQ(outcome(verifier->transaction(payment.with(*frame))), "accepted");
}

}  // namespace
}  // namespace korvane::proofs
