// The operations of AesFast for one width of registers. Each file that has one includes it inside a namespace that
// defines TARGET, the register V with its kLanes blocks, and the small functions on V that are used below.
//
// Each operation is a kernel with a function pass<n>, which takes n registers of blocks at a time.

#define INLINE TARGET __attribute__((always_inline)) inline
#define EACH _Pragma("GCC unroll 8") for (size_t i = 0; i < n; ++i)  // unrolled, or the lanes would live in memory

constexpr size_t kPass = 8;  // registers of a long pass, so that the processor never waits for its own results

template <size_t n>
struct Lanes {
  V v[n];
};

// With `part` other than 0 only that many blocks of a single register.
template <size_t n>
INLINE Lanes<n> loadLanes(const uint8_t* in, size_t part) {
  Lanes<n> x;
  if (n == 1 && part) {
    x.v[0] = loadPart(in, part);
  } else {
    EACH x.v[i] = load(in + 16 * kLanes * i);
  }
  return x;
}

template <size_t n>
INLINE void storeLanes(uint8_t* out, const Lanes<n>& x, size_t part) {
  if (n == 1 && part) {
    storePart(out, x.v[0], part);
  } else {
    EACH store(out + 16 * kLanes * i, x.v[i]);
  }
}

// Less than a long pass.
template <class Kernel>
INLINE void driveRest(Kernel& kernel, const uint8_t* in, uint8_t* out, size_t blocks) {
  const auto pass = [&]<size_t n>(std::integral_constant<size_t, n>) TARGET __attribute__((always_inline)) {
    kernel.template pass<n>(in, out, 0);
    in += 16 * kLanes * n, out += 16 * kLanes * n, blocks -= kLanes * n;
  };
  if (blocks >= 4 * kLanes) pass(std::integral_constant<size_t, 4>());
  if (blocks >= 2 * kLanes) pass(std::integral_constant<size_t, 2>());
  if (blocks >= kLanes) pass(std::integral_constant<size_t, 1>());
  if (blocks) kernel.template pass<1>(in, out, blocks);
}

template <class Kernel>
INLINE void drive(Kernel& kernel, const uint8_t* in, uint8_t* out, size_t blocks) {
  constexpr size_t longPass = kPass * kLanes;
  for (; blocks >= longPass; blocks -= longPass, in += 16 * longPass, out += 16 * longPass) {
    kernel.template pass<kPass>(in, out, 0);
  }
  driveRest(kernel, in, out, blocks);
}

struct Nothing {
  INLINE void step(int) {}
};

// `between` has a step after each of the first eight rounds, to fill the gaps that the rounds leave.
template <bool encrypting, size_t n, class Between>
INLINE void cryptLanes(const AesKey& key, Lanes<n>& x, Between& between) {
  const auto& keys = encrypting ? key.enc : key.dec;
  const auto round = [&](int r) TARGET __attribute__((always_inline)) {
    const V k = inEach(keys[r]);
    EACH x.v[i] = encrypting ? encryptRound(x.v[i], k) : decryptRound(x.v[i], k);
  };
  V k = inEach(keys[0]);
  EACH x.v[i] ^= k;
  _Pragma("GCC unroll 8") for (int r = 1; r <= 8; ++r) {
    round(r);
    between.step(r - 1);
  }
  round(9);
  if (key.rounds > 10) {
    round(10), round(11);
    if (key.rounds > 12) round(12), round(13);
  }
  k = inEach(keys[key.rounds]);
  EACH x.v[i] = encrypting ? encryptLast(x.v[i], k) : decryptLast(x.v[i], k);
}

// --- Blocks and chains ----------------------------------------------------------------------------------------------

template <bool encrypting>
struct Plain {
  const AesKey& key;
  template <size_t n>
  INLINE void pass(const uint8_t* in, uint8_t* out, size_t part) {
    Lanes<n> x = loadLanes<n>(in, part);
    Nothing nothing;
    cryptLanes<encrypting>(key, x, nothing);
    storeLanes(out, x, part);
  }
};

template <bool encrypting>
TARGET static void ecb(const AesKey& key, const uint8_t* in, uint8_t* out, size_t blocks) {
  if (encrypting && blocks == 1) return aesEncryptOne(key, in, out);
  Plain<encrypting> kernel{key};
  drive(kernel, in, out, blocks);
}

struct CbcDecryption {
  const AesKey& key;
  V before;  // its last block counts
  template <size_t n>
  INLINE void pass(const uint8_t* in, uint8_t* out, size_t part) {
    const Lanes<n> c = loadLanes<n>(in, part);
    const V last = inEach(in + 16 * ((part ? part : n * kLanes) - 1));
    Lanes<n> x = c;
    Nothing nothing;
    cryptLanes<false>(key, x, nothing);
    EACH x.v[i] ^= movedUp(i ? c.v[i - 1] : before, c.v[i]);
    before = last;
    storeLanes(out, x, part);
  }
};

TARGET static void cbcDecrypt(const AesKey& key, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) {
  CbcDecryption kernel{key, inEach(chain)};
  drive(kernel, in, out, blocks);
  storeBlock(chain, firstOf(kernel.before));
}

// --- Counter mode ---------------------------------------------------------------------------------------------------

// Counter blocks with their bytes in reverse order, so that the count is the first number of each.
struct Counter {
  V next;
  INLINE explicit Counter(const uint8_t* counter) : next(plus(reverse(inEach(counter)), steps())) {}
  template <size_t n>
  INLINE Lanes<n> take(size_t part) {
    Lanes<n> x;
    EACH x.v[i] = reverse(plus(next, eachOf(int(kLanes * i))));
    next = plus(next, eachOf(int(part ? part : n * kLanes)));
    return x;
  }
  INLINE void save(uint8_t* counter) const { storeBlock(counter, firstOf(reverse(next))); }
};

struct CounterMode {
  const AesKey& key;
  Counter counter;
  template <size_t n>
  INLINE void pass(const uint8_t* in, uint8_t* out, size_t part) {
    Lanes<n> x = counter.take<n>(part);
    Nothing nothing;
    cryptLanes<true>(key, x, nothing);
    const Lanes<n> data = loadLanes<n>(in, part);
    EACH x.v[i] ^= data.v[i];
    storeLanes(out, x, part);
  }
};

TARGET static void ctr32(const AesKey& key, uint8_t* counter, const uint8_t* in, uint8_t* out, size_t blocks) {
  CounterMode kernel{key, Counter(counter)};
  drive(kernel, in, out, blocks);
  kernel.counter.save(counter);
}

// --- GCM ------------------------------------------------------------------------------------------------------------

// A sum of products; in each lane 256 bits, the middle part overlapping both halves.
struct Products {
  V low, middle, high;

  // Three multiplications a block instead of four: (a0 + a1)(b0 + b1) has the middle part and both others. Two
  // registers share the sums.
  INLINE void addPair(V a, V b, V powerA, V powerB) { addPair(a, b, powerA, powerB, sums(powerA, powerB)); }
  INLINE static V sums(V a, V b) { return lowHalves(a, b) ^ highHalves(a, b); }
  INLINE void addPair(V a, V b, V powerA, V powerB, V power) {
    low ^= multiply<0x00>(a, powerA) ^ multiply<0x00>(b, powerB);
    high ^= multiply<0x11>(a, powerA) ^ multiply<0x11>(b, powerB);
    const V data = sums(a, b);
    middle ^= multiply<0x00>(data, power) ^ multiply<0x11>(data, power);
    keep();
  }
  // Compilers would put off the additions to the end, for which the registers don't suffice.
  INLINE void keep() { __asm__("" : "+v"(low), "+v"(middle), "+v"(high)); }
  INLINE void add(V a, V power) {
    const V l = multiply<0x00>(a, power), h = multiply<0x11>(a, power);
    low ^= l, high ^= h;
    middle ^= l ^ h ^ multiply<0x01>(a, power) ^ multiply<0x10>(a, power);
  }
  INLINE static V polynomial() { return number(0xC200000000000000); }
  INLINE V reduced() const {
    const V m = middle ^ low ^ high;
    V x = low ^ upBy8(m);
    x = swapped(x) ^ multiply<0x00>(x, polynomial());
    x = swapped(x) ^ multiply<0x00>(x, polynomial());
    return x ^ high ^ downBy8(m);
  }
};

// hash = (...((hash + x[0]) * H + x[1]) * H ...) * H, as one sum over the powers of H, reduced once.
struct Hash {
  const GhashKey& key;
  V value;      // what the next block is added to: the hash so far, then nothing
  size_t left;  // blocks up to the reduction, at most those of a long pass
  Products sum = {};

  INLINE Hash(const GhashKey& hashKey, __m128i hash, size_t blocks)
      : key(hashKey), value(widened(hash)), left(blocks) {}
  template <size_t n>
  INLINE void add(const Lanes<n>& data, size_t part) {
    const uint8_t* power = key.powers[32 - left];
    const auto at = [=](size_t i) TARGET __attribute__((always_inline)) { return load(power + 16 * kLanes * i); };
    const V first = reverse(data.v[0]) ^ value;
    value = V{};
    left -= part ? part : n * kLanes;
    if constexpr (n == 1) {
      sum.add(first, part ? loadPart(power, part) : at(0));
    } else {  // the first part waits for the hash so far and comes last
      _Pragma("GCC unroll 4") for (size_t i = n - 2; i; i -= 2) {
        sum.addPair(reverse(data.v[i]), reverse(data.v[i + 1]), at(i), at(i + 1));
      }
      sum.addPair(first, reverse(data.v[1]), at(0), at(1));
    }
  }
  INLINE __m128i done() const { return joined(sum.reduced()); }

  template <size_t n>
  INLINE void pass(const uint8_t* in, uint8_t*, size_t part) {
    add(loadLanes<n>(in, part), part);
  }
};

// One long pass.
INLINE __m128i hashed(const GhashKey& key, __m128i hash, const uint8_t* text) {
  Hash sum(key, hash, kPass * kLanes);
  sum.pass<kPass>(text, nullptr, 0);
  return sum.done();
}

TARGET static void ghash(const GhashKey& key, uint8_t* hash, const uint8_t* data, size_t blocks) {
  if (blocks < 3) return ghashShort(key, hash, data, blocks);
  constexpr size_t longPass = kPass * kLanes;
  __m128i value = firstOf(reverse(inEach(hash)));
  for (; blocks >= longPass; blocks -= longPass, data += 16 * longPass) value = hashed(key, value, data);
  if (blocks) {
    Hash rest(key, value, blocks);
    driveRest(rest, data, nullptr, blocks);
    value = rest.done();
  }
  storeBlock(hash, firstOf(reverse(widened(value))));
}

// Hashes a long pass of cipher text in steps, two registers at a time. In between it reduces the sum of the pass
// before, which only the last step waits for.
struct Hashing {
  const GhashKey& key;
  const uint8_t* text;
  Products before, sum = {};
  V x = {};

  INLINE Hashing(const GhashKey& hashKey, const uint8_t* cipherText, const Products& sumBefore)
      : key(hashKey), text(cipherText), before(sumBefore) {}
  INLINE void pair(size_t i, V hash) {
    constexpr size_t powers = 32 - kPass * kLanes;
    sum.addPair(reverse(load(text + 16 * kLanes * i)) ^ hash, reverse(load(text + 16 * kLanes * (i + 1))),
                load(key.powers[powers + kLanes * i]), load(key.powers[powers + kLanes * (i + 1)]),
                load(key.sums[kLanes * i / 2]));
  }
  INLINE void step(int number) {
    const V polynomial = Products::polynomial();
    switch (number) {
      case 0: {
        pair(6, V{});
        const V middle = before.low ^ before.middle ^ before.high;
        x = before.low ^ upBy8(middle);
        before.high ^= downBy8(middle);
        break;
      }
      case 1:
        x = swapped(x) ^ multiply<0x00>(x, polynomial);
        break;
      case 2:
        pair(4, V{});
        break;
      case 3:
        x = swapped(x) ^ multiply<0x00>(x, polynomial) ^ before.high;
        break;
      case 4:
        pair(2, V{});
        break;
      case 6:
        pair(0, widened(joined(x)));
        break;
    }
  }
};

template <bool encrypting>
struct Gcm {
  const AesKey& key;
  Counter counter;
  Hash rest;

  // Gives the cipher text.
  template <size_t n, class Between>
  INLINE Lanes<n> crypt(const uint8_t* in, uint8_t* out, size_t part, Between& between) {
    Lanes<n> x = counter.take<n>(part);
    cryptLanes<true>(key, x, between);
    const Lanes<n> data = loadLanes<n>(in, part);
    EACH x.v[i] ^= data.v[i];
    storeLanes(out, x, part);
    return encrypting ? x : data;
  }
  template <size_t n>
  INLINE void pass(const uint8_t* in, uint8_t* out, size_t part) {
    Nothing nothing;
    rest.add(crypt<n>(in, out, part, nothing), part);
  }
  // Each pass hashes cipher text while it makes key stream: its own, or when encrypting that of the pass before.
  INLINE __m128i longPasses(__m128i hash, const uint8_t*& in, uint8_t*& out, size_t& blocks) {
    constexpr size_t n = kPass, step = 16 * n * kLanes;
    Products sum = {V{}, widened(hash), widened(hash)};
    if (encrypting) {
      Nothing nothing;
      crypt<n>(in, out, 0, nothing);
      in += step, out += step, blocks -= n * kLanes;
    }
    for (; blocks >= n * kLanes; in += step, out += step, blocks -= n * kLanes) {
      Hashing hashing(rest.key, encrypting ? out - step : in, sum);
      crypt<n>(in, out, 0, hashing);
      sum = hashing.sum;
    }
    hash = joined(sum.reduced());
    return encrypting ? hashed(rest.key, hash, out - step) : hash;
  }
};

template <bool encrypting>
TARGET static void gcm(const AesKey& key, const GhashKey& hashKey, uint8_t* hash, uint8_t* counter, const uint8_t* in,
                       uint8_t* out, size_t blocks) {
  __m128i value = firstOf(reverse(inEach(hash)));
  Gcm<encrypting> kernel{key, Counter(counter), Hash(hashKey, value, blocks)};
  if (blocks >= kPass * kLanes) {
    value = kernel.longPasses(value, in, out, blocks);
    kernel.rest.value = widened(value);
    kernel.rest.left = blocks;
  }
  if (blocks) {
    driveRest(kernel, in, out, blocks);
    value = kernel.rest.done();
  }
  kernel.counter.save(counter);
  storeBlock(hash, firstOf(reverse(widened(value))));
}

TARGET static void fillPowers(GhashKey& key) {
  for (size_t have = 1; have < kPass * kLanes; have *= 2) {
    const V factor = inEach(key.powers[32 - have]);
    for (size_t i = 0; i < have; i += kLanes) {
      const uint8_t* from = key.powers[32 - have + i];
      uint8_t* to = key.powers[32 - 2 * have + i];
      Products p{};
      p.add(have < kLanes ? loadPart(from, have) : load(from), factor);
      have < kLanes ? storePart(to, p.reduced(), have) : store(to, p.reduced());
    }
  }
  for (size_t i = 0; i < kPass * kLanes; i += 2 * kLanes) {
    const uint8_t* power = key.powers[32 - kPass * kLanes + i];
    store(key.sums[i / 2], Products::sums(load(power), load(power + 16 * kLanes)));
  }
}

static constexpr AesFast kForm = {ecb<true>, ecb<false>, aesCbcEncrypt, cbcDecrypt, ctr32,
                                  gcm<true>, gcm<false>, ghash,         fillPowers};

#undef EACH
#undef INLINE
