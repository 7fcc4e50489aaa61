#include "chain/proofs/profile/salts/salted_scheme.hpp"

#include <gtest/gtest.h>

#include <stdexcept>

#include "chain/stark/testing/relations.hpp"
#include "foundation/concurrency/threads/worker_pool.hpp"

namespace korvane::proofs {
namespace {

using Outcome = std::expected<int, char>;

TEST(PrivateOperations, RunOnlyInsideTheOneEntry) {
  GateOwner owner;
  const GateHandle handle = owner.handle();
  const auto refusal = [](const auto& access) { return std::get<GateError>(access.error()); };
  const auto succeed = [] { return Outcome(1); };
  const auto never = []() -> Outcome { throw std::logic_error("called"); };

  EXPECT_EQ(refusal(handle.access(false, never)), GateError::inactive);
  const auto run = owner.run([&] {
    EXPECT_EQ(owner.run([] { return 0; }).error(), GateError::active);
    EXPECT_EQ(handle.access(false, succeed), 1);
    const auto nested = handle.access(false, [&] {
      EXPECT_EQ(refusal(handle.access(false, never)), GateError::busy);
      EXPECT_EQ(owner.run([] { return 0; }).error(), GateError::busy);
      return Outcome(2);
    });
    EXPECT_EQ(nested, 2);
    // A final operation that fails may be tried again.
    const auto failed = handle.access(true, [] { return Outcome(std::unexpect, 'x'); });
    EXPECT_EQ(std::get<1>(failed.error()), 'x');
    EXPECT_EQ(handle.access(true, succeed), 1);
    EXPECT_EQ(refusal(handle.access(false, never)), GateError::spent);
    return 5;
  });
  EXPECT_EQ(run, 5);
  EXPECT_EQ(refusal(handle.access(false, never)), GateError::spent);
  EXPECT_EQ(owner.run([] { return 0; }).error(), GateError::spent);
}

TEST(PrivateOperations, AnExceptionClosesTheGate) {
  const auto leave = []() -> Outcome { throw std::runtime_error("left"); };
  GateOwner owner;
  EXPECT_THROW((void)owner.run(leave), std::runtime_error);
  EXPECT_EQ(owner.run([] { return 0; }).error(), GateError::spent);

  GateOwner other;
  const GateHandle handle = other.handle();
  EXPECT_THROW((void)other.run([&] { return handle.access(false, leave); }), std::runtime_error);
  EXPECT_EQ(std::get<GateError>(handle.access(false, leave).error()), GateError::poisoned);
}

TEST(PrivateStreams, DifferAndNeedTheOperatingSystem) {
  EXPECT_FALSE(streams_from_os([](std::span<std::uint8_t>) { return false; }));
  auto streams = streams_from_os([](std::span<std::uint8_t> out) {
    std::ranges::fill(out, std::uint8_t{1});
    return true;
  });
  ASSERT_TRUE(streams);
  WorkerPool pool("test", 1);
  std::array<std::array<stark::Field, 8>, 3> drawn;
  streams->masks.fill(drawn[0]);
  streams->input_salts.take(8, pool).read(0, drawn[1]);
  streams->fold_salts.take(8, pool).read(0, drawn[2]);
  EXPECT_NE(drawn[0], drawn[1]);
  EXPECT_NE(drawn[1], drawn[2]);
  EXPECT_NE(drawn[0], drawn[2]);
}

TEST(SaltedScheme, PublicSideCommitsToPreprocessedColumnsOnly) {
  WorkerPool pool("test", 2);
  const PublicPreprocessing preprocessing({{.log_blowup = 1, .num_queries = 2, .max_log_arity = 1}},
                                          pool);
  SaltedScheme scheme = preprocessing.scheme();
  const stark::Matrix trace = stark::FibonacciProducts(64).preprocessed_trace();
  const auto first = scheme.commit_preprocessing(trace);
  const auto second = scheme.commit_preprocessing(trace);
  ASSERT_TRUE(first && second);
  EXPECT_EQ(first->cap(), second->cap());

  EXPECT_EQ(scheme.commit(trace).error().text, "Inactive");
  EXPECT_EQ(scheme.commit_randomization(64).error().text, "Inactive");
}

}  // namespace
}  // namespace korvane::proofs
