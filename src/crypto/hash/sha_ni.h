// SHA-1 and SHA-256 by the processor's own instructions, for one or several messages side by side: a single one waits
// for each result half of the time. Call these only from functions with the same target.
#pragma once
#include "core/bytes/simd.h"
#include "crypto/hash/sha_rounds.h"

namespace tolvane {

#define TOLVANE_SHA_NI __attribute__((target("sha,sse4.1"), always_inline))

inline __m128i* vectors(void* p) { return static_cast<__m128i*>(p); }
inline const __m128i* vectors(const void* p) { return static_cast<const __m128i*>(p); }

// The five words: A, B, C, D with the first one highest, and E alone.
struct Sha1Ni {
  static constexpr int kVectors = 2;
  __m128i v[2];

  TOLVANE_SHA_NI void load(const uint32_t* words) {
    v[0] = _mm_shuffle_epi32(_mm_loadu_si128(vectors(words)), 0x1B);
    v[1] = _mm_set_epi32(int(words[4]), 0, 0, 0);
  }
  TOLVANE_SHA_NI void store(uint32_t* words) const {
    _mm_storeu_si128(vectors(words), _mm_shuffle_epi32(v[0], 0x1B));
    words[4] = uint32_t(_mm_extract_epi32(v[1], 3));
  }
  TOLVANE_SHA_NI static __m128i loadMessage(const uint8_t* p) {
    return _mm_shuffle_epi8(_mm_loadu_si128(vectors(p)), _mm_set_epi64x(0x0001020304050607, 0x08090A0B0C0D0E0F));
  }
  // The block that holds this state as a digest, after one other block.
  TOLVANE_SHA_NI void toMessage(__m128i (&w)[4]) const {
    w[0] = v[0];
    w[1] = _mm_or_si128(v[1], _mm_set_epi32(0, int(0x80000000), 0, 0));
    w[2] = _mm_setzero_si128();
    w[3] = _mm_set_epi32(0, 0, 0, (64 + 20) * 8);
  }

  template <int n>
  TOLVANE_SHA_NI static void addBlocks(Sha1Ni (&state)[n], __m128i (&w)[n][4]) {
    __m128i abcd[n], e[n], last[n];
    for (int k = 0; k < n; k++) abcd[k] = state[k].v[0], e[k] = state[k].v[1];
    // Four rounds a step. The fifth word of a step is the first one of the step before, rotated.
    const auto step = [&](auto number) TOLVANE_SHA_NI {
      constexpr int i = number;
#pragma GCC unroll 4
      for (int k = 0; k < n; k++) {
        __m128i* const m = w[k];
        if constexpr (i >= 4)
          m[i & 3] = _mm_sha1msg2_epu32(_mm_xor_si128(_mm_sha1msg1_epu32(m[i & 3], m[(i + 1) & 3]), m[(i + 2) & 3]),
                                        m[(i + 3) & 3]);
        e[k] = i ? _mm_sha1nexte_epu32(last[k], m[i & 3]) : _mm_add_epi32(e[k], m[0]);
        last[k] = abcd[k];
        abcd[k] = _mm_sha1rnds4_epu32(abcd[k], e[k], i / 5);
      }
    };
    [&]<int... i>(std::integer_sequence<int, i...>) TOLVANE_SHA_NI { (step(std::integral_constant<int, i>()), ...); }
    (std::make_integer_sequence<int, 20>());
    for (int k = 0; k < n; k++) {
      state[k].v[1] = _mm_sha1nexte_epu32(last[k], state[k].v[1]);
      state[k].v[0] = _mm_add_epi32(abcd[k], state[k].v[0]);
    }
  }
};

inline constexpr auto kSha256Constants = [] {
  struct {
    alignas(16) uint32_t k[64];
  } table{};
  for (int i = 0; i < 64; i++) table.k[i] = Sha256::constant(i);
  return table;
}();

// The eight words as A, B, E, F and C, D, G, H, the first one highest.
struct Sha256Ni {
  static constexpr int kVectors = 2;
  __m128i v[2];

  TOLVANE_SHA_NI void load(const uint32_t* words) {
    const __m128i cdab = _mm_shuffle_epi32(_mm_loadu_si128(vectors(words)), 0xB1);
    const __m128i efgh = _mm_shuffle_epi32(_mm_loadu_si128(vectors(words) + 1), 0x1B);
    v[0] = _mm_alignr_epi8(cdab, efgh, 8);
    v[1] = _mm_blend_epi16(efgh, cdab, 0xF0);
  }
  TOLVANE_SHA_NI void store(uint32_t* words) const {
    __m128i w[4];
    toMessage(w);
    _mm_storeu_si128(vectors(words), w[0]);
    _mm_storeu_si128(vectors(words) + 1, w[1]);
  }
  TOLVANE_SHA_NI static __m128i loadMessage(const uint8_t* p) {
    return _mm_shuffle_epi8(_mm_loadu_si128(vectors(p)), _mm_set_epi64x(0x0C0D0E0F08090A0B, 0x0405060700010203));
  }
  TOLVANE_SHA_NI void toMessage(__m128i (&w)[4]) const {
    const __m128i feba = _mm_shuffle_epi32(v[0], 0x1B), dchg = _mm_shuffle_epi32(v[1], 0xB1);
    w[0] = _mm_blend_epi16(feba, dchg, 0xF0);
    w[1] = _mm_alignr_epi8(dchg, feba, 8);
    w[2] = _mm_set_epi32(0, 0, 0, int(0x80000000));
    w[3] = _mm_set_epi32((64 + 32) * 8, 0, 0, 0);
  }

  template <int n>
  TOLVANE_SHA_NI static void addBlocks(Sha256Ni (&state)[n], __m128i (&w)[n][4]) {
    __m128i abef[n], cdgh[n];
    for (int k = 0; k < n; k++) abef[k] = state[k].v[0], cdgh[k] = state[k].v[1];
#pragma GCC unroll 16
    for (int i = 0; i < 16; i++) {
      const __m128i constants = _mm_load_si128(vectors(&kSha256Constants.k[4 * i]));
#pragma GCC unroll 4
      for (int k = 0; k < n; k++) {
        __m128i* const m = w[k];
        if (i >= 4)
          m[i & 3] = _mm_sha256msg2_epu32(_mm_add_epi32(_mm_sha256msg1_epu32(m[i & 3], m[(i + 1) & 3]),
                                                        _mm_alignr_epi8(m[(i + 3) & 3], m[(i + 2) & 3], 4)),
                                          m[(i + 3) & 3]);
        const __m128i sum = _mm_add_epi32(m[i & 3], constants);
        cdgh[k] = _mm_sha256rnds2_epu32(cdgh[k], abef[k], sum);
        abef[k] = _mm_sha256rnds2_epu32(abef[k], cdgh[k], _mm_shuffle_epi32(sum, 0x0E));
      }
    }
    for (int k = 0; k < n; k++) {
      state[k].v[0] = _mm_add_epi32(abef[k], state[k].v[0]);
      state[k].v[1] = _mm_add_epi32(cdgh[k], state[k].v[1]);
    }
  }
};

}  // namespace tolvane
