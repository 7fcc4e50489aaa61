#pragma once

#include <functional>
#include <span>

#include "chain/stark/field/digest.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::block_building {

// Fills memory with random bytes. Returns false if there are none.
using FillRandom = std::function<bool(std::span<std::uint8_t>)>;

// Every field element is equally likely. Fails if the operating system gives no random bytes.
Result<> fill_random_elements(std::span<stark::Field> elements);
Result<> fill_random_elements(std::span<stark::Field> elements, const FillRandom& random_bytes);

Result<stark::Digest> random_digest();

}  // namespace korvane::block_building
