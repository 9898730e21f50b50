// The body of chachaXor for one width of registers. chacha_core.cpp includes it once for each, inside a namespace that
// defines the vector type V (32-bit numbers, one for each of kLanes blocks), TARGET, rotate<n> and storeBlocks.

template <int a, int b, int c, int d>
TARGET static inline void quarterRound(V (&x)[16]) {
  x[a] += x[b], x[d] = rotate<16>(x[d] ^ x[a]);
  x[c] += x[d], x[b] = rotate<12>(x[b] ^ x[c]);
  x[a] += x[b], x[d] = rotate<8>(x[d] ^ x[a]);
  x[c] += x[d], x[b] = rotate<7>(x[b] ^ x[c]);
}

TARGET static void run(uint32_t* state, const uint8_t* in, uint8_t* out, size_t length) {
  constexpr size_t size = 64 * kLanes;
  V lane;
  for (uint32_t i = 0; i < kLanes; ++i) lane[i] = i;
  while (length) {
    V start[16], x[16];
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) start[i] = state[i] - V{};
    start[12] += lane;
    start[13] -= V(start[12] < lane);  // true is -1
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) x[i] = start[i];
    for (int i = 0; i < 10; ++i) {
      quarterRound<0, 4, 8, 12>(x), quarterRound<1, 5, 9, 13>(x);
      quarterRound<2, 6, 10, 14>(x), quarterRound<3, 7, 11, 15>(x);
      quarterRound<0, 5, 10, 15>(x), quarterRound<1, 6, 11, 12>(x);
      quarterRound<2, 7, 8, 13>(x), quarterRound<3, 4, 9, 14>(x);
    }
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) x[i] += start[i];

    const size_t n = length < size ? length : size;
    const uint64_t next = (uint64_t{state[13]} << 32 | state[12]) + (n + 63) / 64;
    state[12] = uint32_t(next), state[13] = uint32_t(next >> 32);
    if (n == size) {
      xorBlocks(x, in, out);
    } else {
      uint8_t rest[size];
      memcpy(rest, in, n);
      xorBlocks(x, rest, rest);
      memcpy(out, rest, n);
      explicit_bzero(rest, sizeof rest);
    }
    in += n, out += n, length -= n;
  }
}
