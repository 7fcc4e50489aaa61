#pragma once

#include <cstddef>
#include <cstdint>

#include "chain/proofs/profile/fri_suite.hpp"

namespace korvane::proofs {

// The parameters of the proof system that are chosen for each relation.
struct FriParams {
  std::uint32_t log_blowup = 0;
  std::uint32_t num_queries = 0;
  std::uint32_t query_pow_bits = 0;
  std::uint32_t commit_pow_bits = 0;
  std::uint32_t batch_pow_bits = 0;
  std::uint32_t max_log_arity = 0;

  bool operator==(const FriParams&) const = default;

  stark::Parameters with_salts(std::size_t salt_elements) const {
    return {log_blowup,      num_queries,    batch_pow_bits,
            commit_pow_bits, query_pow_bits, salt_elements};
  }

  // Returns the least number of rows with which a trace stays hidden.
  std::size_t hiding_min_height() const { return with_salts(0).smallest_height(2); }

  // Makes a configuration for proofs without salts, which are bound to no network. Each proof needs
  // its own configuration, because two must not share masks; verifications may share one.
  BuiltinFriConfig config(WorkerPool& pool) const;
};

}  // namespace korvane::proofs
