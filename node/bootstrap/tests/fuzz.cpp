#include <cstdlib>

#include "chain/ledger/testing/fixture_network.hpp"
#include "foundation/crypto/hashing/blake3.hpp"
#include "node/bootstrap/offers/manifest.hpp"

// The record of an offer, with its binding made right so that the rest is read. What is accepted
// must encode to the same bytes.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace korvane;
  static const ledger::Genesis genesis = ledger::FixtureNetwork().genesis;
  Bytes record(data, data + size);
  const Id binding = crypto::blake3(record);
  record.insert(record.end(), binding.begin(), binding.end());
  const auto manifest = bootstrap::Manifest::decode(record, genesis);
  if (manifest && manifest->encode() != record) std::abort();
  return 0;
}
