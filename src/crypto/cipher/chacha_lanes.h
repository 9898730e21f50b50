// The body of chachaXor for one width of registers. chacha_core.cpp includes it once for each, inside a namespace that
// defines TARGET, the vector type V (32-bit numbers, one for each of kLanes blocks), rotate<n>, xorBlocks and kGroups:
// how many such states fit into the registers. One alone would leave the processor waiting for its own results.

template <int a, int b, int c, int d, int count>
TARGET static inline void quarterRound(V (&x)[count]) {
  x[a] += x[b], x[d] = rotate<16>(x[d] ^ x[a]);
  x[c] += x[d], x[b] = rotate<12>(x[b] ^ x[c]);
  x[a] += x[b], x[d] = rotate<8>(x[d] ^ x[a]);
  x[c] += x[d], x[b] = rotate<7>(x[b] ^ x[c]);
}

// Takes up to 64 * kLanes * groups bytes. `work` has steps of its own, which run while these wait for each other.
template <uint32_t groups, class Work>
TARGET static void pass(uint32_t* state, const uint8_t* in, uint8_t* out, size_t length, Work& work) {
  constexpr size_t size = 64 * kLanes;
  V lane, x[groups][16], low[groups], high[groups];  // the counter, which differs from lane to lane
  for (uint32_t i = 0; i < kLanes; ++i) lane[i] = i;
#pragma GCC unroll 2
  for (uint32_t g = 0; g < groups; ++g) {
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) x[g][i] = state[i] - V{};
    const V steps = lane + g * kLanes;
    low[g] = x[g][12] += steps;
    high[g] = x[g][13] -= V(low[g] < steps);  // true is -1
  }
  for (int i = 0; i < 10; ++i) {
#pragma GCC unroll 2
    for (auto& y : x) {
      quarterRound<0, 4, 8, 12>(y), quarterRound<1, 5, 9, 13>(y);
      work.step(1);
      quarterRound<2, 6, 10, 14>(y), quarterRound<3, 7, 11, 15>(y);
      work.step(1);
    }
#pragma GCC unroll 2
    for (auto& y : x) {
      quarterRound<0, 5, 10, 15>(y), quarterRound<1, 6, 11, 12>(y);
      work.step(1);
      quarterRound<2, 7, 8, 13>(y), quarterRound<3, 4, 9, 14>(y);
      work.step(1);
    }
  }
  work.step(SIZE_MAX);
#pragma GCC unroll 2
  for (uint32_t g = 0; g < groups; ++g) {
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) x[g][i] += i == 12 ? low[g] : i == 13 ? high[g] : state[i] - V{};
    const size_t n = length < size ? length : size;
    if (n == size) {
      xorBlocks(x[g], in, out);
    } else if (n) {
      uint8_t rest[size];
      memcpy(rest, in, n);
      xorBlocks(x[g], rest, rest);
      memcpy(out, rest, n);
      explicit_bzero(rest, sizeof rest);
    }
    in += n, out += n, length -= n;
  }
}

static void countOn(uint32_t* state, size_t length) {
  const uint64_t next = (uint64_t{state[13]} << 32 | state[12]) + (length + 63) / 64;
  state[12] = uint32_t(next), state[13] = uint32_t(next >> 32);
}

// The four words of a row, for each block, begin with another one.
template <int distance, int... i>
TARGET static inline V turned(V row, std::integer_sequence<int, i...>) {
  return __builtin_shufflevector(row, row, ((i & ~3) | ((i + distance) & 3))...);
}
template <int distance>
TARGET static inline V turned(V row) {
  return turned<distance>(row, std::make_integer_sequence<int, kLanes>());
}

// A few blocks of the key stream, in less time: here a register holds a row of the state, four words, for kFewBlocks.
constexpr size_t kFewBlocks = kLanes / 4, kFewBytes = 64 * kFewBlocks;
template <uint32_t groups>
TARGET static size_t makeFew(const uint32_t* state, uint8_t* out) {
  using Counter [[gnu::vector_size(sizeof(V))]] = uint64_t;
  V first[4], x[groups][4], counted[groups];
#pragma GCC unroll 4
  for (int row = 0; row < 4; ++row)
    first[row] = repeated(_mm_loadu_si128(reinterpret_cast<const __m128i*>(state + 4 * row)));
#pragma GCC unroll 2
  for (uint32_t g = 0; g < groups; ++g) {
    Counter number{};
    for (uint32_t i = 0; i < kFewBlocks; ++i) number[2 * i] = g * kFewBlocks + i;
    counted[g] = V(Counter(first[3]) + number);
    x[g][0] = first[0], x[g][1] = first[1], x[g][2] = first[2], x[g][3] = counted[g];
  }
  for (int i = 0; i < 10; ++i) {
#pragma GCC unroll 2
    for (auto& y : x) {
      quarterRound<0, 1, 2, 3>(y);
      y[0] = turned<3>(y[0]), y[2] = turned<1>(y[2]), y[3] = turned<2>(y[3]);
    }
#pragma GCC unroll 2
    for (auto& y : x) {
      quarterRound<0, 1, 2, 3>(y);
      y[0] = turned<1>(y[0]), y[2] = turned<3>(y[2]), y[3] = turned<2>(y[3]);
    }
  }
#pragma GCC unroll 2
  for (uint32_t g = 0; g < groups; ++g) {
#pragma GCC unroll 4
    for (int row = 0; row < 4; ++row) {
      const V sum = x[g][row] + (row == 3 ? counted[g] : first[row]);
      for (size_t i = 0; i < kFewBlocks; ++i)
        memcpy(out + g * kFewBytes + 64 * i + 16 * row, reinterpret_cast<const uint8_t*>(&sum) + 16 * i, 16);
    }
  }
  return groups * kFewBytes;
}

TARGET static void run(uint32_t* state, const uint8_t* in, uint8_t* out, size_t length) {
  constexpr size_t size = 64 * kLanes;
  if (length && length <= 2 * kFewBytes) {
    uint8_t stream[2 * kFewBytes];
    const size_t made = (length <= kFewBytes ? makeFew<1> : makeFew<2>)(state, stream);
    xorBytes(out, in, stream, length);
    explicit_bzero(stream, made);
    return countOn(state, length);
  }
  NoWork none;
  for (size_t n; length; length -= n, in += n, out += n) {
    n = length < size * kGroups ? length : size * kGroups;
    (n > size ? pass<kGroups, NoWork> : pass<1, NoWork>)(state, in, out, n, none);
    countOn(state, n);
  }
}

TARGET static size_t begin(uint32_t* state, uint8_t* out, size_t length) {
  if (length <= kFewBytes) return makeFew<1>(state, out);
  if (length <= 2 * kFewBytes) return makeFew<2>(state, out);
  static constexpr uint8_t zeros[2 * 64 * kLanes] = {};
  const size_t made = (length + 64 * kLanes - 1) & -(64 * kLanes);
  run(state, zeros, out, made);
  return made;
}

TARGET static void runWith(poly1305::Work& work, uint32_t* state, const uint8_t* in, uint8_t* out, size_t length) {
  poly1305::Work copy = work;  // which can stay in registers
  (length > 64 * kLanes ? pass<2, poly1305::Work> : pass<1, poly1305::Work>)(state, in, out, length, copy);
  countOn(state, length);
  work = copy;
}
