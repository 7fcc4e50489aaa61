#include "chain/stark/testing/timed_scheme.hpp"

namespace korvane::stark {

void TimedScheme::record(std::string step) {
  const auto now = Clock::now();
  steps_.emplace_back(std::move(step),
                      std::chrono::duration<double, std::milli>(now - last_).count());
  last_ = now;
}

template <class Operation>
auto TimedScheme::measured(std::string step, Operation operation) {
  auto result = operation();
  record(std::move(step));
  return result;
}

Result<Committed> TimedScheme::commit(const Matrix& trace) {
  last_ = Clock::now();
  return measured("trace", [&] { return inner_.commit(trace); });
}

Result<Committed> TimedScheme::commit_preprocessing(const Matrix& trace) {
  return measured("preprocessing", [&] { return inner_.commit_preprocessing(trace); });
}

Result<Polynomials> TimedScheme::mask_quotient(std::span<const Matrix> chunks) {
  record("constraints");  // computed by the prover between two calls
  return measured("quotient's masks", [&] { return inner_.mask_quotient(chunks); });
}

Result<Committed> TimedScheme::commit_polynomials(Polynomials polynomials) {
  return measured("quotient", [&] { return inner_.commit_polynomials(std::move(polynomials)); });
}

Result<Committed> TimedScheme::commit_randomization(std::size_t trace_height) {
  return measured("random columns", [&] { return inner_.commit_randomization(trace_height); });
}

Result<Opening> TimedScheme::open(std::span<const OpeningRound> rounds, Challenger& challenger) {
  return measured("openings and work", [&] { return inner_.open(rounds, challenger); });
}

Result<> TimedScheme::verify(std::span<const ClaimedRound> rounds, const OpeningProof& proof,
                             unsigned log_height, Challenger& challenger) const {
  return inner_.verify(rounds, proof, log_height, challenger);
}

}  // namespace korvane::stark
