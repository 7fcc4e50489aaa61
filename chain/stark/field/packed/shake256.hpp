#pragma once

// SHAKE256, one message in each lane.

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
    row[0] = s[0] ^ change[0];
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

// Hashes as many messages of 32-bit words as a V has lanes. If a W has only half as many lanes,
// there are two states.
class Sponges {
 public:
  static constexpr std::size_t BLOCK = 34;  // words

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

  // Absorbs the next L words of each message at once. The number of words absorbed before must be
  // even. Row r of `rows` holds the words of message r.
  void absorb_rows(V* rows) {
    for (std::size_t s = 0; s < STATES; ++s) exchange_pairs<L / 2>(rows + s * W::LANES);
    for (std::size_t i = 0; i < W::LANES; ++i) {
      for (std::size_t s = 0; s < STATES; ++s) {
        W& lane = states_[s][place_ / 2];
        lane = lane ^ even(rows[s * W::LANES + i]);
      }
      place_ += 2;
      if (place_ == BLOCK) permute();
    }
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

  // Writes the current block of each message: word i of message m goes to out[i / 2 * 2 * L + 2 * m
  // + i % 2].
  void read(std::uint32_t* out) const {
    for (std::size_t i = 0; i < BLOCK / 2; ++i) {
      for (std::size_t s = 0; s < STATES; ++s) {
        states_[s][i].store(out + i * 2 * L + s * 2 * W::LANES);
      }
    }
  }

 private:
  static constexpr std::size_t STATES = L / W::LANES;

  void add_word(std::size_t s, W word) {
    W& lane = states_[s][place_ / 2];
    lane = lane ^ (place_ % 2 == 0 ? word : to_upper(word));
  }

  W states_[STATES][25];
  std::size_t place_ = 0;  // the place of the next word in the block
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
    const auto load = [&](std::size_t column, std::size_t taken, V* block) {
      for (std::size_t r = 0; r < L; ++r) {
        const std::uint32_t* const row = rows + (done + r) * stride + column;
        __builtin_prefetch(row + 4 * L);
        block[r] = r < batch ? canonical(V::load_some(row, taken)) : V::all(0);
      }
    };
    std::size_t taken = 0;
    for (std::size_t c = 0; c < elements; c += taken) {
      V block[L];
      const bool is_even_place = header_bytes / 4 % 2 == c % 2;
      if (L > 1 && is_even_place && elements - c >= L) {
        taken = L;
        load(c, taken, block);
        sponges.absorb_rows(block);
      } else {
        taken = is_even_place ? least(L, elements - c) : 1;
        load(c, taken, block);
        transpose(block);
        for (std::size_t i = 0; i < taken; ++i) sponges.absorb(block[i]);
      }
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
