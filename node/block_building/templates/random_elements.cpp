#include "node/block_building/templates/random_elements.hpp"

#include "foundation/system/machine/entropy.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/bytes/secret.hpp"

namespace korvane::block_building {

Result<> fill_random_elements(std::span<stark::Field> elements, const FillRandom& random_bytes) {
  SecretArray<64> random;
  while (!elements.empty()) {
    if (!random_bytes(random.view())) return fail("operating-system randomness unavailable");
    for (std::size_t at = 0; at < random.size() && !elements.empty(); at += 4) {
      // Skips numbers that are too large for an element. Reducing them would make some elements
      // likelier than others.
      const auto element = stark::Field::from_canonical(load_le<std::uint32_t>(random.data() + at));
      if (!element) continue;
      elements.front() = *element;
      elements = elements.subspan(1);
    }
  }
  return {};
}

Result<> fill_random_elements(std::span<stark::Field> elements) {
  return fill_random_elements(elements, system::fill_random);
}

Result<stark::Digest> random_digest() {
  stark::Digest digest;
  KORVANE_TRY(fill_random_elements(digest.elements));
  return digest;
}

}  // namespace korvane::block_building
