#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "foundation/values/bytes/bytes.hpp"

// What names the way in which a network proves. It stands in every genesis, so that two programs
// whose proving code differs in one letter never share a network.
namespace korvane::proofs {

// Of a relation, known without making a trace or a key.
struct TrustedAirShape {
  std::uint64_t main_width;
  std::uint64_t preprocessed_width;
  std::uint64_t public_values;
  std::uint64_t base_height;  // rows of the trace
  std::uint64_t constraint_degree;

  bool operator==(const TrustedAirShape&) const = default;
};
struct TrustedAirShapes {
  TrustedAirShape transaction, settlement;
};
TrustedAirShapes trusted_air_shapes();

Id issuance_profile_id();

Id profile_fingerprint_from_keys(std::string_view suite, std::uint16_t version,
                                 std::string_view revision, ByteView transaction_key,
                                 ByteView settlement_key, const TrustedAirShapes& shapes);

// Of the frozen relations: keys, suite, revision, dimensions. Computed once.
Id legacy_profile_fingerprint();

// The proving sources, and a text that names the libraries they compute with.
std::span<const ByteView> proving_texts();
// Line ends do not count.
Id identity_of_texts(std::span<const ByteView> texts);
// Of all proving texts. Computed once.
Id air_identity();

// Both together with the profiles in force. This is what a genesis holds.
Id protocol_profile_fingerprint();

}  // namespace korvane::proofs
