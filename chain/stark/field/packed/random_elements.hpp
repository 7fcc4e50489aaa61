#pragma once

// Random elements, one block of the cipher in each lane.

inline void quarter_round(V& a, V& b, V& c, V& d) {
  a = a + b, d = rotated<16>(d ^ a);
  c = c + d, b = rotated<12>(b ^ c);
  a = a + b, d = rotated<8>(d ^ a);
  c = c + d, b = rotated<7>(b ^ c);
}

std::size_t random_elements(const std::uint32_t* key, std::uint64_t first_block, std::size_t blocks,
                            std::uint32_t* out) {
  constexpr std::size_t WORDS = 16;
  // "expand 32-byte k"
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
