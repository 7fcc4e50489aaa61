#pragma once

// The kernels, written once over packed types. A source for one instruction set defines these types
// and includes this inside its anonymous namespace, after kernel_table.hpp:
//
//   V  words of 32 bits, V::LANES of them: load, store, load_some, store_some (the first `count`
//   lanes;
//      the others are read as 0 and not written), all(word); + - & ^ and low_product modulo 2^32;
//      smaller(a, b);//      left<k>, right<k>, rotated<k>; exchange<h>(a, b): with the lanes
//      numbered, swaps those lanes of a that have the bit h with those of b that lack it;
//      keep_below(a, limit, out): writes the lanes below the limit one behind the other, and
//      perhaps more behind them up to V::LANES words, returns their number; zeros(a): a mask of the
//      lanes that are 0
//   W  numbers of 64 bits, W::LANES of them: W::all(number); W::each(words): W::LANES words
//   widened;
//      W::word(address): one word in all lower halves, the upper ones are anything; store;
//      + - ^ modulo 2^64; rotated<k>; to_upper: moves the lower half up and leaves
//      0; to_lower: moves the upper half down and leaves anything; product, signed_product: of the
//      lower halves; with_parity(a, b, c) = a ^ b ^ c; chosen(a, b, c) = a ^ (~b & c); folded(a):
//      for a below 2^63 + 2·ORDER^2 a congruent number below 2^63 even(v), odd(v): the even or odd
//      lanes of a V in the lower halves, the upper ones are anything; joined(e, o): the V that has
//      these lanes in the upper halves; wide<i>(v): the i-th part of the lanes, widened
//
// All lanes of a V may be one, which gives the plain version.

constexpr std::uint32_t ORDER = 0x7f000001;
constexpr std::uint32_t ORDER_INVERSE = 0x81000001;  // modulo 2^32
constexpr std::uint32_t WORD_OF_1 = 0x01fffffe;      // 2^32 modulo ORDER
constexpr std::uint32_t SQUARE_OF_R =
    static_cast<std::uint32_t>(std::uint64_t{WORD_OF_1} * WORD_OF_1 % ORDER);
constexpr std::uint64_t ORDER_RAISED = std::uint64_t{ORDER} << 32;
constexpr std::size_t L = V::LANES;
constexpr std::size_t WIDTH = 24, RATE = 12, PARTIAL_ROUNDS = 23;

std::size_t least(std::size_t a, std::size_t b) { return a < b ? a : b; }

// ---- arithmetic

// From between −ORDER and ORDER, and from below 2·ORDER, to below ORDER.
inline V lifted(V a) { return smaller(a, a + V::all(ORDER)); }
inline V lowered(V a) { return smaller(a, a - V::all(ORDER)); }

inline V add(V a, V b) { return lowered(a + b); }
inline V subtract(V a, V b) { return lifted(a - b); }

// The upper halves become number / 2^32 modulo ORDER, between −ORDER and ORDER; the lower halves 0.
// For numbers between −ORDER^2 and ORDER^2.
inline W reduced(W number) {
  const W factor = product(number, W::all(ORDER_INVERSE));
  return number - signed_product(factor, W::all(ORDER));
}

// Factors may lie between −ORDER and ORDER.
inline V multiply(V a, V b) {
  return lifted(
      joined(reduced(signed_product(even(a), even(b))), reduced(signed_product(odd(a), odd(b)))));
}

inline W cube_half(W a) {
  return reduced(signed_product(to_lower(reduced(signed_product(a, a))), a));
}
inline V cube(V a) { return lifted(joined(cube_half(even(a)), cube_half(odd(a)))); }

// The product with 1, which drops a factor 2^32.
inline V canonical(V a) {
  const V factor = low_product(a, V::all(ORDER_INVERSE));
  return lifted(V::all(0) - joined(signed_product(even(factor), W::all(ORDER)),
                                   signed_product(odd(factor), W::all(ORDER))));
}

// The same for one number below 2^63; the result is below ORDER.
std::uint32_t reduce_word(std::uint64_t number) {
  const std::uint32_t factor = static_cast<std::uint32_t>(number) * ORDER_INVERSE;
  const std::uint32_t high = static_cast<std::uint32_t>(number >> 32);
  const std::uint32_t taken = static_cast<std::uint32_t>((std::uint64_t{factor} * ORDER) >> 32);
  const std::uint32_t difference = high >= taken ? high - taken : high + ORDER - taken;
  return difference >= ORDER ? difference - ORDER : difference;
}
std::uint32_t multiply_word(std::uint32_t a, std::uint32_t b) {
  return reduce_word(std::uint64_t{a} * b);
}

// ---- rows and columns

template <std::size_t H>
inline void exchange_all(V* v) {
  if constexpr (H > 0) {
#pragma GCC unroll 16
    for (std::size_t i = 0; i < L; ++i) {
      if ((i & H) == 0) exchange<H>(v[i], v[i + H]);
    }
    exchange_all<H / 2>(v);
  }
}

// L vectors of L lanes: rows become columns.
inline void transpose(V* v) { exchange_all<L / 2>(v); }

// The first `columns` of up to L rows, one vector for each column. `out` has room for a multiple of
// L.
inline void load_columns(const std::uint32_t* from, std::size_t stride, std::size_t rows,
                         std::size_t columns, V* out) {
  for (std::size_t done = 0; done < columns; done += L, out += L) {
    for (std::size_t r = 0; r < L; ++r) {
      out[r] =
          r < rows ? V::load_some(from + r * stride + done, least(L, columns - done)) : V::all(0);
    }
    transpose(out);
  }
}

// The reverse; it changes `in`, which has a multiple of L vectors.
inline void store_columns(V* in, std::size_t rows, std::size_t columns, std::uint32_t* to,
                          std::size_t stride) {
  for (std::size_t done = 0; done < columns; done += L, in += L) {
    transpose(in);
    for (std::size_t r = 0; r < rows; ++r) {
      in[r].store_some(to + r * stride + done, least(L, columns - done));
    }
  }
}

// ---- the field's hash, one state in each lane

constexpr std::size_t STATE_VECTORS = (WIDTH + L - 1) / L * L;

template <class T, class Add>
inline void mix_groups_with(T* s, Add add_two) {
  T sums[4];
#pragma GCC unroll 6
  for (std::size_t g = 0; g < WIDTH; g += 4) {
    const T a = s[g], b = s[g + 1], c = s[g + 2], d = s[g + 3];
    const T ab = add_two(a, b), cd = add_two(c, d), all = add_two(ab, cd);
    const T all_b = add_two(all, b), all_d = add_two(all, d);
    s[g] = add_two(all_b, ab);
    s[g + 1] = add_two(all_b, add_two(c, c));
    s[g + 2] = add_two(all_d, cd);
    s[g + 3] = add_two(all_d, add_two(a, a));
#pragma GCC unroll 4
    for (std::size_t i = 0; i < 4; ++i) sums[i] = g == 0 ? s[i] : add_two(sums[i], s[g + i]);
  }
#pragma GCC unroll 24
  for (std::size_t i = 0; i < WIDTH; ++i) s[i] = add_two(s[i], sums[i % 4]);
}
inline void mix_groups(V* s) { mix_groups_with(s, add); }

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

// ---- the field's hash, one state in all lanes
//
// The transcript permutes one state after the other, so here the latency counts. Elements lie in
// lanes of 64 bits, which hold a whole linear layer without a reduction.

constexpr std::size_t WIDE_STATE = WIDTH / W::LANES;

// For numbers that raised constants were added to (kernel_table.hpp), and which stand for elements
// between 0 and 2·ORDER that went through mix_wide: congruent ones, less than 0.9·ORDER from 0.
inline W narrowed(W a) {
  const W high = right<31>(a);
  return (a & W::all((std::uint64_t{1} << 31) - 1)) - W::all(RAISED_ZERO) + left<24>(high) - high;
}

// Of what `narrowed` gives; the result lies between 0 and 2·ORDER.
inline W cube_wide(W a) {
  const W third = signed_product(to_lower(reduced(signed_product(a, a))), a);
  const W factor = product(third, W::all(ORDER_INVERSE));
  return right<32>(third + W::all(ORDER_RAISED) - signed_product(factor, W::all(ORDER)));
}

// mix_groups without reductions: the result is below 49 times the greatest element.
template <class Wide>
inline void mix_wide(Wide* s) {
  if constexpr (Wide::LANES == 1) {
    mix_groups_with(s, [](Wide a, Wide b) { return a + b; });
  } else {
    Wide sum = Wide::all(0);
#pragma GCC unroll 6
    for (std::size_t i = 0; i < WIDE_STATE; ++i) {
      const Wide next = next_of_four(s[i]), pairs = s[i] + opposite_of_four(s[i]);
      s[i] = pairs + neighbours(pairs) + (s[i] + next + next);
      sum = sum + s[i];
    }
    sum = sum_of_fours(sum);
#pragma GCC unroll 6
    for (std::size_t i = 0; i < WIDE_STATE; ++i) s[i] = s[i] + sum;
  }
}

inline void full_round_wide(W* s, const std::uint32_t* raised_constants) {
#pragma GCC unroll 24
  for (std::size_t i = 0; i < WIDE_STATE; ++i) {
    s[i] = cube_wide(narrowed(s[i] + W::each(raised_constants + i * W::LANES)));
  }
  mix_wide(s);
}

// The elements themselves, below ORDER.
inline void store_state(const W* s, std::uint32_t* to) {
#pragma GCC unroll 24
  for (std::size_t i = 0; i < WIDE_STATE; ++i) {
    const V words = lower_words(narrowed(s[i] + W::all(RAISED_ZERO)));
    store_lower(even(lifted(words)), to + i * W::LANES);
  }
}

// Compilers would make a slower chain of shifts from a product with a constant of few bits.
inline std::uint64_t order() {
  std::uint64_t number = ORDER;
  __asm__("" : "+r"(number));
  return number;
}

// From between −ORDER and ORDER, and from below 2^38, to below ORDER. Compilers make jumps from a
// choice, and the processor cannot foresee these.
inline std::uint64_t lifted_word(std::int64_t a) {
  return static_cast<std::uint64_t>(a + (a >> 63 & std::int64_t{ORDER}));
}
inline std::uint64_t lowered_word(std::uint64_t a) {
  const std::uint64_t rest = a - (a >> 31) * order();  // below 2·ORDER
  return lifted_word(static_cast<std::int64_t>(rest - ORDER));
}

// The argument and the result lie between −ORDER and ORDER.
inline std::int64_t cube_word(std::int64_t a) {
  const std::int64_t p = static_cast<std::int64_t>(order());
  const std::int64_t square = a * a;
  const std::int64_t square_factor = static_cast<std::uint32_t>(square) * ORDER_INVERSE;
  const std::int64_t cube = ((square - square_factor * p) >> 32) * a;
  const auto cube_factor =
      static_cast<std::int32_t>(static_cast<std::uint32_t>(cube) * ORDER_INVERSE);
  return (cube - cube_factor * p) >> 32;
}

// The partial rounds change element 0 in a way that is not linear, and the others only by the sum
// s_r that round r adds to them all. So their sum in round r, and the elements in the end, are
// linear in the first elements and in s_0, s_1, …: both are gathered on the side, as s_r becomes
// known, while only the cubes of element 0 wait for each other.
inline void partial_rounds_wide(W* s) {
  alignas(64) std::uint32_t start[WIDTH];
  store_state(s, start);
  W others[WIDE_STATE], end[WIDE_STATE];
#pragma GCC unroll 24
  for (std::size_t i = 0; i < WIDE_STATE; ++i) {
    others[i] = W::all(0);
    end[i] =
        product(W::each(start + i * W::LANES), W::each(ROUND_WORDS.end_of_start + i * W::LANES));
  }
#pragma GCC unroll 1
  for (std::size_t j = 0; j < WIDTH; j += 2) {
    const W one = W::word(start + j), two = W::word(start + j + 1);
#pragma GCC unroll 24
    for (std::size_t i = 0; i < WIDE_STATE; ++i) {
      const std::uint32_t* const powers = ROUND_WORDS.others_of_start[j] + i * W::LANES;
      others[i] =
          folded(others[i] + product(one, W::each(powers)) + product(two, W::each(powers + WIDTH)));
    }
  }
  alignas(64) std::uint64_t others_of_round[WIDTH];
  const auto add_sum = [&](std::size_t r, std::uint64_t sum) __attribute__((always_inline)) {
    const W added = W::all(sum);
#pragma GCC unroll 24
    for (std::size_t i = 0; i < WIDE_STATE; ++i) {
      const std::uint32_t* const later = ROUND_WORDS.others_of_sum + WIDTH - r + i * W::LANES;
      others[i] = folded(others[i] + product(added, W::each(later)));
      others[i].store(others_of_round + i * W::LANES);
      end[i] = folded(end[i] + product(added, W::each(ROUND_WORDS.end_of_sum[r] + i * W::LANES)));
    }
  };
#pragma GCC unroll 24
  for (std::size_t i = 0; i < WIDE_STATE; ++i) others[i].store(others_of_round + i * W::LANES);
  std::int64_t first = std::int64_t{start[0]} + static_cast<std::int32_t>(ROUND_WORDS.partial[0]);
  std::uint64_t last_sum = 0;         // below 3·ORDER
  std::uint64_t sum_before_last = 0;  // below ORDER
#pragma GCC unroll 1
  for (std::size_t r = 0; r < PARTIAL_ROUNDS; ++r) {
    // The last two sums are not yet, or still on their way, through the lanes: they are added here.
    // To the 23 other elements the very last one is added as it is.
    const std::uint64_t gathered =
        others_of_round[r] + sum_before_last * ROUND_WORDS.others_of_sum_before_last;
    const std::uint64_t factor = static_cast<std::uint32_t>(gathered) * ORDER_INVERSE;
    const std::uint64_t now = (gathered >> 32) + ORDER - (factor * order() >> 32) + 23 * last_sum;
    const auto next =
        static_cast<std::int64_t>(lowered_word(now + (ROUND_WORDS.partial[r + 1] + ORDER)));
    const std::int64_t cubed = cube_word(first);
    const std::int64_t lower = next - ORDER - cubed, upper = next - cubed;
    first = lower < 0 ? upper : lower;
    sum_before_last = lowered_word(last_sum);
    last_sum = lowered_word(now) + static_cast<std::uint64_t>(cubed + ORDER);
    if (r > 0) add_sum(r - 1, sum_before_last);
  }
  add_sum(PARTIAL_ROUNDS - 1, lowered_word(last_sum));
  constexpr std::uint32_t ONE_IN_FRONT[8] = {WORD_OF_1};
  end[0] = end[0] + product(W::all(lifted_word(first)), W::each(ONE_IN_FRONT));
#pragma GCC unroll 24
  for (std::size_t i = 0; i < WIDE_STATE; ++i) {
    const W factor = product(end[i], W::all(ORDER_INVERSE));
    s[i] = right<32>(end[i] + W::all(ORDER_RAISED) - product(factor, W::all(ORDER)));
  }
}

void permute(std::uint32_t* state) {
  if constexpr (L == 1) return permute_all(state, 1);  // nothing to gain without lanes
  W s[WIDE_STATE];
#pragma GCC unroll 24
  for (std::size_t i = 0; i < WIDE_STATE; ++i) s[i] = W::each(state + i * W::LANES);
  mix_wide(s);
#pragma GCC unroll 1
  for (const auto& constants : ROUND_WORDS.first_raised) full_round_wide(s, constants);
  partial_rounds_wide(s);
#pragma GCC unroll 1
  for (const auto& constants : ROUND_WORDS.last_raised) full_round_wide(s, constants);
  store_state(s, state);
}

// ---- SHAKE256, one message in each lane

constexpr std::uint64_t KECCAK_ROUNDS[24] = {
    0x0000000000000001, 0x0000000000008082, 0x800000000000808a, 0x8000000080008000,
    0x000000000000808b, 0x0000000080000001, 0x8000000080008081, 0x8000000000008009,
    0x000000000000008a, 0x0000000000000088, 0x0000000080008009, 0x000000008000000a,
    0x000000008000808b, 0x800000000000008b, 0x8000000000008089, 0x8000000000008003,
    0x8000000000008002, 0x8000000000000080, 0x000000000000800a, 0x800000008000000a,
    0x8000000080008081, 0x8000000000008080, 0x0000000080000001, 0x8000000080008008};

inline void choose(const W* row, W* out) {
#pragma GCC unroll 5
  for (std::size_t x = 0; x < 5; ++x) out[x] = chosen(row[x], row[(x + 1) % 5], row[(x + 2) % 5]);
}

__attribute__((noinline)) void keccak(W* state) {
  W s[25];
#pragma GCC unroll 25
  for (std::size_t i = 0; i < 25; ++i) s[i] = state[i];
#pragma GCC unroll 1
  for (const std::uint64_t constant : KECCAK_ROUNDS) {
    W parity[5], change[5], row[5], next[25];
#pragma GCC unroll 5
    for (std::size_t x = 0; x < 5; ++x) {
      parity[x] = with_parity(with_parity(s[x], s[x + 5], s[x + 10]), s[x + 15], s[x + 20]);
    }
#pragma GCC unroll 5
    for (std::size_t x = 0; x < 5; ++x) {
      change[x] = parity[(x + 4) % 5] ^ rotated<1>(parity[(x + 1) % 5]);
    }
    row[0] = rotated<0>(s[0] ^ change[0]);
    row[1] = rotated<44>(s[6] ^ change[1]);
    row[2] = rotated<43>(s[12] ^ change[2]);
    row[3] = rotated<21>(s[18] ^ change[3]);
    row[4] = rotated<14>(s[24] ^ change[4]);
    choose(row, next + 0);
    row[0] = rotated<28>(s[3] ^ change[3]);
    row[1] = rotated<20>(s[9] ^ change[4]);
    row[2] = rotated<3>(s[10] ^ change[0]);
    row[3] = rotated<45>(s[16] ^ change[1]);
    row[4] = rotated<61>(s[22] ^ change[2]);
    choose(row, next + 5);
    row[0] = rotated<1>(s[1] ^ change[1]);
    row[1] = rotated<6>(s[7] ^ change[2]);
    row[2] = rotated<25>(s[13] ^ change[3]);
    row[3] = rotated<8>(s[19] ^ change[4]);
    row[4] = rotated<18>(s[20] ^ change[0]);
    choose(row, next + 10);
    row[0] = rotated<27>(s[4] ^ change[4]);
    row[1] = rotated<36>(s[5] ^ change[0]);
    row[2] = rotated<10>(s[11] ^ change[1]);
    row[3] = rotated<15>(s[17] ^ change[2]);
    row[4] = rotated<56>(s[23] ^ change[3]);
    choose(row, next + 15);
    row[0] = rotated<62>(s[2] ^ change[2]);
    row[1] = rotated<55>(s[8] ^ change[3]);
    row[2] = rotated<39>(s[14] ^ change[4]);
    row[3] = rotated<41>(s[15] ^ change[0]);
    row[4] = rotated<2>(s[21] ^ change[1]);
    choose(row, next + 20);
#pragma GCC unroll 25
    for (std::size_t i = 0; i < 25; ++i) s[i] = next[i];
    s[0] = s[0] ^ W::all(constant);
  }
#pragma GCC unroll 25
  for (std::size_t i = 0; i < 25; ++i) state[i] = s[i];
}

// Messages of words of 32 bits, as many as a V has lanes. A W holds fewer, so there may be two
// states.
class Sponges {
 public:
  Sponges() {
    for (auto& state : states_) {
      for (W& lane : state) lane = W::all(0);
    }
  }

  void absorb(V words) {
    add_word(0, wide<0>(words));
    if constexpr (STATES == 2) add_word(1, wide<1>(words));
    if (++place_ == BLOCK) permute();
  }

  void finish() {
    for (auto& state : states_) {
      state[place_ / 2] = state[place_ / 2] ^ W::all(std::uint64_t{0x1f} << (place_ % 2 * 32));
      state[16] = state[16] ^ W::all(std::uint64_t{0x80} << 56);
    }
    permute();
  }

  void permute() {
    for (auto& state : states_) keccak(state);
    place_ = 0;
  }

  // Word i of the block of message m is out[i / 2 * 2 * L + 2 * m + i % 2].
  static constexpr std::size_t BLOCK = 34;
  void read(std::uint32_t* out) const {
    for (std::size_t i = 0; i < BLOCK / 2; ++i) {
      for (std::size_t s = 0; s < STATES; ++s)
        states_[s][i].store(out + i * 2 * L + s * 2 * W::LANES);
    }
  }

 private:
  static constexpr std::size_t STATES = L / W::LANES;

  void add_word(std::size_t s, W word) {
    W& lane = states_[s][place_ / 2];
    lane = lane ^ (place_ % 2 == 0 ? word : to_upper(word));
  }

  W states_[STATES][25];
  std::size_t place_ = 0;  // of the next word in the block
};

void hash_rows_shake(const std::uint8_t* header, std::size_t header_bytes,
                     const std::uint32_t* rows, std::size_t stride, std::size_t elements,
                     std::size_t count, std::uint32_t* digests) {
  constexpr std::size_t MOST_WORDS = 64;
  for (std::size_t done = 0; done < count; done += L) {
    const std::size_t batch = least(L, count - done);
    Sponges sponges;
    for (std::size_t i = 0; i < header_bytes; i += 4) {
      std::uint32_t word;
      __builtin_memcpy(&word, header + i, 4);
      sponges.absorb(V::all(word));
    }
    for (std::size_t c = 0; c < elements; c += L) {
      const std::size_t taken = least(L, elements - c);
      V block[L];
      for (std::size_t r = 0; r < L; ++r) {
        block[r] =
            r < batch ? canonical(V::load_some(rows + (done + r) * stride + c, taken)) : V::all(0);
      }
      transpose(block);
      for (std::size_t i = 0; i < taken; ++i) sponges.absorb(block[i]);
    }
    sponges.absorb(V::all(static_cast<std::uint32_t>(elements)));
    sponges.absorb(V::all(static_cast<std::uint32_t>(std::uint64_t{elements} >> 32)));
    sponges.finish();

    std::uint32_t block[Sponges::BLOCK * L];
    std::size_t found[L] = {};
    for (std::size_t used = 0; used < MOST_WORDS; used += Sponges::BLOCK) {
      if (used > 0) sponges.permute();
      sponges.read(block);
      std::size_t fewest = RATE;
      for (std::size_t r = 0; r < batch; ++r) {
        const std::size_t end = least(Sponges::BLOCK, MOST_WORDS - used);
        std::uint32_t* digest = digests + (done + r) * RATE;
        for (std::size_t i = 0; i < end && found[r] < RATE; ++i) {
          const std::uint32_t number = block[i / 2 * 2 * L + 2 * r + i % 2] >> 1;
          if (number < ORDER) digest[found[r]++] = multiply_word(number, SQUARE_OF_R);
        }
        fewest = least(fewest, found[r]);
      }
      if (fewest == RATE) break;
    }
    for (std::size_t r = 0; r < batch; ++r) {
      while (found[r] < RATE) digests[(done + r) * RATE + found[r]++] = 0;
    }
  }
}

// ---- transforms

// Where a pass reads or writes 16 columns: in the working memory, or in the caller's matrix, which
// may have fewer of them.
struct Panel {
  std::uint32_t* first;
  V load(std::size_t row, std::size_t column) const {
    return V::load(first + row * PANEL_COLUMNS + column);
  }
  void store(std::size_t row, std::size_t column, V v) const {
    v.store(first + row * PANEL_COLUMNS + column);
  }
};
template <class Word>
struct Outside {
  Word* first;
  std::size_t stride, columns;
  V load(std::size_t row, std::size_t column) const {
    if (column >= columns) return V::all(0);
    return V::load_some(first + row * stride + column, least(L, columns - column));
  }
  void store(std::size_t row, std::size_t column, V v) const {
    if (column < columns) v.store_some(first + row * stride + column, least(L, columns - column));
  }
};

// One step towards the values: a polynomial modulo X^2m − z² becomes those modulo X^m − z and X^m +
// z.
inline void split(V& a, V& b, V z) {
  const V product = multiply(b, z);
  b = subtract(a, product);
  a = add(a, product);
}
// And back, with the inverse of z, up to a factor 2.
inline void unite(V& a, V& b, V z) {
  const V difference = a - b;
  a = add(a, b);
  b = multiply(difference, z);
}

// Two steps at once over the `size` rows behind `row`, which are block `block` in the order of
// `roots`.
template <class From, class To>
inline void split_twice(From from, To to, std::size_t row, std::size_t size, std::size_t block,
                        const std::uint32_t* roots) {
  const V z = V::all(roots[block]), low = V::all(roots[2 * block]),
          high = V::all(roots[2 * block + 1]);
  const std::size_t m = size / 4;
  for (std::size_t i = row; i < row + m; ++i) {
    for (std::size_t c = 0; c < PANEL_COLUMNS; c += L) {
      V v[4] = {from.load(i, c), from.load(i + m, c), from.load(i + 2 * m, c),
                from.load(i + 3 * m, c)};
      split(v[0], v[2], z);
      split(v[1], v[3], z);
      split(v[0], v[1], low);
      split(v[2], v[3], high);
      for (std::size_t j = 0; j < 4; ++j) to.store(i + j * m, c, v[j]);
    }
  }
}
template <class From, class To>
inline void unite_twice(From from, To to, std::size_t row, std::size_t size, std::size_t block,
                        const std::uint32_t* roots) {
  const V z = V::all(roots[block]), low = V::all(roots[2 * block]),
          high = V::all(roots[2 * block + 1]);
  const std::size_t m = size / 4;
  for (std::size_t i = row; i < row + m; ++i) {
    for (std::size_t c = 0; c < PANEL_COLUMNS; c += L) {
      V v[4] = {from.load(i, c), from.load(i + m, c), from.load(i + 2 * m, c),
                from.load(i + 3 * m, c)};
      unite(v[0], v[1], low);
      unite(v[2], v[3], high);
      unite(v[0], v[2], z);
      unite(v[1], v[3], z);
      for (std::size_t j = 0; j < 4; ++j) to.store(i + j * m, c, v[j]);
    }
  }
}

// Blocks of this many rows of the working memory lie in the nearest cache.
constexpr std::size_t NEAR_ROWS = 256;

// All steps of one block, whose size is a power of 4. Large ones go part by part.
template <class To>
void split_block(Panel panel, To to, std::size_t row, std::size_t size, std::size_t block,
                 const std::uint32_t* roots) {
  if (size > NEAR_ROWS) {
    split_twice(panel, panel, row, size, block, roots);
    for (std::size_t i = 0; i < 4; ++i) {
      split_block(panel, to, row + i * (size / 4), size / 4, 4 * block + i, roots);
    }
    return;
  }
  std::size_t blocks = 1;
  for (std::size_t part = size; part > 4; part /= 4, blocks *= 4) {
    for (std::size_t i = 0; i < blocks; ++i) {
      split_twice(panel, panel, row + i * part, part, block * blocks + i, roots);
    }
  }
  for (std::size_t i = 0; i < blocks; ++i) {
    split_twice(panel, to, row + i * 4, 4, block * blocks + i, roots);
  }
}
template <class From>
void unite_block(From from, Panel panel, std::size_t row, std::size_t size, std::size_t block,
                 const std::uint32_t* roots) {
  if (size > NEAR_ROWS) {
    for (std::size_t i = 0; i < 4; ++i) {
      unite_block(from, panel, row + i * (size / 4), size / 4, 4 * block + i, roots);
    }
    unite_twice(panel, panel, row, size, block, roots);
    return;
  }
  std::size_t blocks = size / 4;
  for (std::size_t i = 0; i < blocks; ++i) {
    unite_twice(from, panel, row + i * 4, 4, block * blocks + i, roots);
  }
  for (std::size_t part = 16; part <= size; part *= 4) {
    blocks /= 4;
    for (std::size_t i = 0; i < blocks; ++i) {
      unite_twice(panel, panel, row + i * part, part, block * blocks + i, roots);
    }
  }
}

void evaluate_coset(const std::uint32_t* roots, const std::uint32_t* coefficients,
                    std::size_t coefficients_stride, std::size_t columns, unsigned log_size,
                    std::uint32_t* panel_words, std::uint32_t* values, std::size_t values_stride) {
  const std::size_t size = std::size_t{1} << log_size;
  const Panel panel{panel_words};
  for (std::size_t c = 0; c < columns; c += PANEL_COLUMNS) {
    const std::size_t group = least(PANEL_COLUMNS, columns - c);
    const Outside<const std::uint32_t> from{coefficients + c, coefficients_stride, group};
    const Outside<std::uint32_t> to{values + c, values_stride, group};
    // The first step brings the columns into the working memory. It takes one power of 2 if the
    // others then make a power of 4.
    if (log_size % 2 == 0) {
      if (size == 4) {
        split_twice(from, to, 0, size, 1, roots);
        continue;
      }
      split_twice(from, panel, 0, size, 1, roots);
      for (std::size_t i = 0; i < 4; ++i)
        split_block(panel, to, i * (size / 4), size / 4, 4 + i, roots);
    } else {
      const V z = V::all(roots[1]);
      for (std::size_t i = 0; i < size / 2; ++i) {
        for (std::size_t k = 0; k < PANEL_COLUMNS; k += L) {
          V a = from.load(i, k), b = from.load(i + size / 2, k);
          split(a, b, z);
          if (size == 2) {
            to.store(i, k, a);
            to.store(i + size / 2, k, b);
          } else {
            panel.store(i, k, a);
            panel.store(i + size / 2, k, b);
          }
        }
      }
      if (size == 2) continue;
      for (std::size_t i = 0; i < 2; ++i)
        split_block(panel, to, i * (size / 2), size / 2, 2 + i, roots);
    }
  }
}

void interpolate_coset(const std::uint32_t* roots, std::uint32_t scale, const std::uint32_t* values,
                       std::size_t values_stride, std::size_t columns, unsigned log_size,
                       std::uint32_t* panel_words, std::uint32_t* coefficients,
                       std::size_t coefficients_stride) {
  const std::size_t size = std::size_t{1} << log_size;
  const Panel panel{panel_words};
  const V factor = V::all(scale);
  for (std::size_t c = 0; c < columns; c += PANEL_COLUMNS) {
    const std::size_t group = least(PANEL_COLUMNS, columns - c);
    const Outside<const std::uint32_t> from{values + c, values_stride, group};
    const Outside<std::uint32_t> to{coefficients + c, coefficients_stride, group};
    std::size_t parts = 0;  // that are left to unite
    if (log_size % 2 == 0) {
      unite_block(from, panel, 0, size, 1, roots);
    } else {
      parts = 2;
      if (size > 2) {
        for (std::size_t i = 0; i < 2; ++i)
          unite_block(from, panel, i * (size / 2), size / 2, 2 + i, roots);
      }
    }
    const V z = V::all(roots[1]);
    const std::size_t half = size / 2;
    for (std::size_t i = 0; i < half; ++i) {
      for (std::size_t k = 0; k < PANEL_COLUMNS; k += L) {
        V a = size > 2 ? panel.load(i, k) : from.load(i, k);
        V b = size > 2 ? panel.load(i + half, k) : from.load(i + half, k);
        if (parts == 2) unite(a, b, z);
        to.store(i, k, multiply(a, factor));
        to.store(i + half, k, multiply(b, factor));
      }
    }
  }
}

// ---- sums

constexpr std::size_t COORDINATES = 8;
constexpr std::size_t PARTS = COORDINATES / W::LANES;

// S sums at once, which share what is loaded of the weights.
template <std::size_t S>
void weighted_block(const std::uint32_t* elements, std::size_t term_step, std::size_t sum_step,
                    std::size_t terms, const std::uint32_t* weights, std::uint32_t* out) {
  W sums[S][PARTS];
  for (auto& sum : sums) {
    for (W& part : sum) part = W::all(0);
  }
  const auto add_term = [&](std::size_t t) __attribute__((always_inline)) {
#pragma GCC unroll 8
    for (std::size_t p = 0; p < PARTS; ++p) {
      const W weight = W::each(weights + t * COORDINATES + p * W::LANES);
#pragma GCC unroll 8
      for (std::size_t s = 0; s < S; ++s) {
        sums[s][p] = sums[s][p] + product(W::word(elements + t * term_step + s * sum_step), weight);
      }
    }
  };
  std::size_t t = 0;
  for (; t + 2 <= terms; t += 2) {
    add_term(t);
    add_term(t + 1);
#pragma GCC unroll 8
    for (std::size_t s = 0; s < S; ++s) {
#pragma GCC unroll 8
      for (std::size_t p = 0; p < PARTS; ++p) sums[s][p] = folded(sums[s][p]);
    }
  }
  if (t < terms) add_term(t);
  for (std::size_t s = 0; s < S; ++s) {
    for (std::size_t p = 0; p < PARTS; ++p) {
      std::uint64_t numbers[W::LANES];
      folded(sums[s][p]).store(numbers);
      for (std::size_t i = 0; i < W::LANES; ++i) {
        out[s * COORDINATES + p * W::LANES + i] = reduce_word(numbers[i]);
      }
    }
  }
}

void weighted_sums(const std::uint32_t* elements, std::size_t term_step, std::size_t sum_step,
                   std::size_t terms, std::size_t sums, const std::uint32_t* weights,
                   std::uint32_t* out) {
  std::size_t s = 0;
  for (; s + 4 <= sums; s += 4) {
    weighted_block<4>(elements + s * sum_step, term_step, sum_step, terms, weights,
                      out + s * COORDINATES);
  }
  for (; s < sums; ++s) {
    weighted_block<1>(elements + s * sum_step, term_step, sum_step, terms, weights,
                      out + s * COORDINATES);
  }
}

// ---- the extension

// X^I times a polynomial below X^8: its coordinates move up by I, and those that leave at the top
// come back below, times 3. `both` holds them times 3 and then as they are.
template <std::size_t I, std::size_t P>
inline W moved_up(const W* both) {
  constexpr std::size_t FIRST = COORDINATES - I + P * W::LANES;
  constexpr std::size_t BLOCK = FIRST / W::LANES, LANE = FIRST % W::LANES;
  return window<LANE>(both[BLOCK], both[LANE == 0 ? BLOCK : BLOCK + 1]);
}

template <std::size_t P>
inline void multiply_part(const std::uint32_t* a, const W* both, std::uint32_t* out) {
  // Four products fit into a lane, or two beside what is folded.
  W sum = folded(product(W::word(a), moved_up<0, P>(both)) +
                 product(W::word(a + 1), moved_up<1, P>(both)) +
                 product(W::word(a + 2), moved_up<2, P>(both)) +
                 product(W::word(a + 3), moved_up<3, P>(both)));
  sum = folded(sum + product(W::word(a + 4), moved_up<4, P>(both)) +
               product(W::word(a + 5), moved_up<5, P>(both)));
  sum = folded(sum + product(W::word(a + 6), moved_up<6, P>(both)) +
               product(W::word(a + 7), moved_up<7, P>(both)));
  const W taken = product(product(sum, W::all(ORDER_INVERSE)), W::all(ORDER));
  store_lower(even(lowered(lifted(lower_words(to_lower(sum - taken))))), out + P * W::LANES);
  if constexpr (P + 1 < PARTS) multiply_part<P + 1>(a, both, out);
}

void multiply_extensions(const std::uint32_t* a, const std::uint32_t* b, std::uint32_t* out) {
  W both[2 * PARTS];
#pragma GCC unroll 8
  for (std::size_t p = 0; p < PARTS; ++p) {
    const W part = W::each(b + p * W::LANES);
    const V words = lower_words(part);
    both[p] = even(add(add(words, words), words));
    both[PARTS + p] = part;
  }
  multiply_part<0>(a, both, out);
}

// ---- random elements, one block of the cipher in each lane

inline void quarter_round(V& a, V& b, V& c, V& d) {
  a = a + b, d = rotated<16>(d ^ a);
  c = c + d, b = rotated<12>(b ^ c);
  a = a + b, d = rotated<8>(d ^ a);
  c = c + d, b = rotated<7>(b ^ c);
}

std::size_t random_elements(const std::uint32_t* key, std::uint64_t first_block, std::size_t blocks,
                            std::uint32_t* out) {
  constexpr std::size_t WORDS = 16;
  constexpr std::uint32_t NAME[4] = {0x61707865, 0x3320646e, 0x79622d32, 0x6b206574};
  std::uint32_t* const start = out;
  for (std::size_t done = 0; done < blocks; done += L) {
    std::uint32_t low[L], high[L];
    for (std::size_t i = 0; i < L; ++i) {
      const std::uint64_t block = first_block + done + i;
      low[i] = static_cast<std::uint32_t>(block);
      high[i] = static_cast<std::uint32_t>(block >> 32);
    }
    V x[WORDS];
    const auto input = [&](std::size_t i) {
      if (i < 4) return V::all(NAME[i]);
      if (i < 12) return V::all(key[i - 4]);
      return i == 12 ? V::load(low) : i == 13 ? V::load(high) : V::all(0);
    };
#pragma GCC unroll 16
    for (std::size_t i = 0; i < WORDS; ++i) x[i] = input(i);
#pragma GCC unroll 1
    for (int round = 0; round < 12; round += 2) {
#pragma GCC unroll 4
      for (std::size_t i = 0; i < 4; ++i) quarter_round(x[i], x[4 + i], x[8 + i], x[12 + i]);
#pragma GCC unroll 4
      for (std::size_t i = 0; i < 4; ++i) {
        quarter_round(x[i], x[4 + (i + 1) % 4], x[8 + (i + 2) % 4], x[12 + (i + 3) % 4]);
      }
    }
#pragma GCC unroll 16
    for (std::size_t i = 0; i < WORDS; ++i) x[i] = x[i] + input(i);
    for (std::size_t i = 0; i < WORDS; i += L) transpose(x + i);
    for (std::size_t b = 0; b < L; ++b) {
      for (std::size_t i = 0; i < WORDS; i += L) out += keep_below(right<1>(x[i + b]), ORDER, out);
    }
  }
  return static_cast<std::size_t>(out - start);
}

constexpr KernelTable TABLE = {
    permute,        permute_all,         hash_rows,      hash_rows_shake,
    compress_pairs, search_work,         evaluate_coset, interpolate_coset,
    weighted_sums,  multiply_extensions, random_elements};
