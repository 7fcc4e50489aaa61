#include "chain/stark/field/random_elements.hpp"

#include <algorithm>
#include <cstring>

#include "chain/stark/field/kernels.hpp"
#include "foundation/values/bytes/secret.hpp"

namespace korvane::stark {

struct RandomElements::State {
  static constexpr std::size_t BLOCKS_AT_ONCE = 16;
  static constexpr std::size_t ROOM = 16 * BLOCKS_AT_ONCE;

  std::array<std::uint32_t, 8> key{};
  std::uint64_t next_block = 0;
  std::array<Field, ROOM> waiting{};  // from `begin` to `end`: made, but not yet given out
  std::size_t begin = 0, end = 0;

  std::size_t make(std::size_t blocks, Field* out) {
    const std::uint64_t first = next_block;
    next_block += blocks;
    return make_random_elements(key, first, blocks, out);
  }
};

void RandomElements::Wipe::operator()(State* state) const {
  wipe_value(*state);
  delete state;
}

RandomElements::RandomElements(std::span<const std::uint8_t, 32> seed) : state_(new State) {
  std::memcpy(state_->key.data(), seed.data(), seed.size());
}

void RandomElements::fill(std::span<Field> elements) {
  State& state = *state_;
  while (!elements.empty()) {
    if (state.begin == state.end) {
      if (const std::size_t times = elements.size() / State::ROOM; times > 0) {
        elements = elements.subspan(state.make(times * State::BLOCKS_AT_ONCE, elements.data()));
        continue;
      }
      state.begin = 0;
      state.end = state.make(State::BLOCKS_AT_ONCE, state.waiting.data());
    }
    const std::size_t count = std::min(elements.size(), state.end - state.begin);
    std::copy_n(state.waiting.begin() + static_cast<std::ptrdiff_t>(state.begin), count,
                elements.begin());
    state.begin += count;
    elements = elements.subspan(count);
  }
}

Field RandomElements::next() {
  Field element;
  fill({&element, 1});
  return element;
}

}  // namespace korvane::stark
