#pragma once

// The field's hash, one state in each lane.

constexpr std::size_t STATE_VECTORS = (WIDTH + L - 1) / L * L;

inline void mix_groups(V* s) {
  V sums[4];
#pragma GCC unroll 6
  for (std::size_t g = 0; g < WIDTH; g += 4) {
    const V a = s[g], b = s[g + 1], c = s[g + 2], d = s[g + 3];
    const V ab = add(a, b), cd = add(c, d), all = add(ab, cd);
    const V all_b = add(all, b), all_d = add(all, d);
    s[g] = add(all_b, ab);
    s[g + 1] = add(all_b, add(c, c));
    s[g + 2] = add(all_d, cd);
    s[g + 3] = add(all_d, add(a, a));
#pragma GCC unroll 4
    for (std::size_t i = 0; i < 4; ++i) sums[i] = g == 0 ? s[i] : add(sums[i], s[g + i]);
  }
#pragma GCC unroll 24
  for (std::size_t i = 0; i < WIDTH; ++i) s[i] = add(s[i], sums[i % 4]);
}

// sum ± a / 2^K. The division leaves the upper bits, less the lower ones times ORDER / 2^K; for
// these, ORDER − 1 is 127 · 2^24.
template <unsigned K>
inline V lower_part(V a) {
  return low_product(a & V::all((std::uint32_t{1} << K) - 1),
                     V::all(std::uint32_t{127} << (24 - K)));
}
template <unsigned K>
inline V plus_part(V sum, V a) {
  return add(subtract(sum, lower_part<K>(a)), right<K>(a));
}
template <unsigned K>
inline V minus_part(V sum, V a) {
  return subtract(add(sum, lower_part<K>(a)), right<K>(a));
}

inline void mix_sum(V* s) {
  V part[4] = {s[1], s[2], s[3], s[4]};
#pragma GCC unroll 24
  for (std::size_t i = 5; i < WIDTH; ++i) part[i % 4] = add(part[i % 4], s[i]);
  const V others = add(add(part[0], part[1]), add(part[2], part[3]));
  const V sum = add(others, s[0]);
  s[0] = subtract(others, s[0]);
  s[1] = add(sum, s[1]);
  s[2] = add(sum, add(s[2], s[2]));
  s[3] = plus_part<1>(sum, s[3]);
  s[4] = add(add(sum, s[4]), add(s[4], s[4]));
  const V twice_5 = add(s[5], s[5]);
  s[5] = add(sum, add(twice_5, twice_5));
  s[6] = minus_part<1>(sum, s[6]);
  s[7] = subtract(subtract(sum, s[7]), add(s[7], s[7]));
  const V twice_8 = add(s[8], s[8]);
  s[8] = subtract(sum, add(twice_8, twice_8));
  s[9] = plus_part<8>(sum, s[9]);
  s[10] = plus_part<2>(sum, s[10]);
  s[11] = plus_part<3>(sum, s[11]);
  s[12] = plus_part<4>(sum, s[12]);
  s[13] = plus_part<5>(sum, s[13]);
  s[14] = plus_part<6>(sum, s[14]);
  s[15] = plus_part<24>(sum, s[15]);
  s[16] = minus_part<8>(sum, s[16]);
  s[17] = minus_part<3>(sum, s[17]);
  s[18] = minus_part<4>(sum, s[18]);
  s[19] = minus_part<5>(sum, s[19]);
  s[20] = minus_part<6>(sum, s[20]);
  s[21] = minus_part<7>(sum, s[21]);
  s[22] = minus_part<9>(sum, s[22]);
  s[23] = minus_part<24>(sum, s[23]);
}

inline void full_round(V* s, const std::uint32_t* constants) {
#pragma GCC unroll 24
  for (std::size_t i = 0; i < WIDTH; ++i) s[i] = cube(s[i] + V::all(constants[i]));
  mix_groups(s);
}

__attribute__((noinline)) void permute_lanes(V* state) {
  V s[WIDTH];
#pragma GCC unroll 24
  for (std::size_t i = 0; i < WIDTH; ++i) s[i] = state[i];
  mix_groups(s);
#pragma GCC unroll 1
  for (std::size_t r = 0; r < 4; ++r) full_round(s, ROUND_WORDS.first[r]);
#pragma GCC unroll 1
  for (std::size_t r = 0; r < PARTIAL_ROUNDS; ++r) {
    s[0] = cube(s[0] + V::all(ROUND_WORDS.partial[r]));
    mix_sum(s);
  }
#pragma GCC unroll 1
  for (std::size_t r = 0; r < 4; ++r) full_round(s, ROUND_WORDS.last[r]);
#pragma GCC unroll 24
  for (std::size_t i = 0; i < WIDTH; ++i) state[i] = s[i];
}

void permute_all(std::uint32_t* states, std::size_t count) {
  for (std::size_t done = 0; done < count; done += L, states += L * WIDTH) {
    const std::size_t rows = least(L, count - done);
    V s[STATE_VECTORS];
    load_columns(states, WIDTH, rows, WIDTH, s);
    permute_lanes(s);
    store_columns(s, rows, WIDTH, states, WIDTH);
  }
}

void compress_pairs(const std::uint32_t* children, std::size_t count, std::uint32_t* parents) {
  for (std::size_t done = 0; done < count; done += L) {
    const std::size_t rows = least(L, count - done);
    V s[STATE_VECTORS];
    load_columns(children + done * WIDTH, WIDTH, rows, WIDTH, s);
    permute_lanes(s);
    store_columns(s, rows, RATE, parents + done * RATE, RATE);
  }
}

void hash_rows(const std::uint32_t* rows, std::size_t stride, std::size_t elements,
               std::size_t count, std::uint32_t* digests) {
  for (std::size_t done = 0; done < count; done += L) {
    const std::size_t batch = least(L, count - done);
    V s[STATE_VECTORS];
    for (V& v : s) v = V::all(0);
    for (std::size_t c = 0; c < elements; c += RATE) {
      const std::size_t taken = least(RATE, elements - c);
      V block[(RATE + L - 1) / L * L];
      load_columns(rows + done * stride + c, stride, batch, taken, block);
      for (std::size_t i = 0; i < taken; ++i) s[i] = block[i];
      permute_lanes(s);
    }
    store_columns(s, batch, RATE, digests + done * RATE, RATE);
  }
}

std::uint32_t search_work(const std::uint32_t* state, std::size_t position, unsigned bits,
                          std::uint32_t first, std::uint32_t count) {
  std::uint32_t words[L];
  for (std::size_t i = 0; i < L; ++i) {
    words[i] =
        multiply_word(static_cast<std::uint32_t>((std::uint64_t{first} + i) % ORDER), SQUARE_OF_R);
  }
  V candidate = V::load(words);
  const V step = V::all(multiply_word(L, SQUARE_OF_R));
  const V mask = V::all((std::uint32_t{1} << bits) - 1);
  for (std::uint32_t done = 0; done < count; done += L) {
    V s[WIDTH];
    for (std::size_t i = 0; i < WIDTH; ++i) s[i] = V::all(state[i]);
    s[position] = candidate;
    permute_lanes(s);
    if (const unsigned found = zeros(canonical(s[RATE - 1]) & mask)) {
      const std::uint32_t index = done + static_cast<std::uint32_t>(__builtin_ctz(found));
      return first + (index < count ? index : count);
    }
    if (count - done <= L) break;
    candidate = add(candidate, step);
  }
  return first + count;
}
