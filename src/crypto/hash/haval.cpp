/*
 * Computes HAVAL by running blocks of 128 bytes through 3, 4 or 5 passes over eight state words,
 * then folding those words down to the digest length. The number of passes picks the engine in
 * initialize, while the digest length matters only in final, which pads the message, folds and
 * writes. Both numbers also go into the padding, so passes changed after initialize would no
 * longer match the compression that ran. The state is not reset by final; the next message needs
 * initialize.
 */
#include "crypto/hash/haval.h"

#include <bit>
#include <cstring>

#include "core/bytes/byte_order.h"
#include "crypto/pi_words.h"
#include "crypto/unrolled.h"

namespace tolvane {
namespace {

constexpr size_t kBlockBytes = 128;

// One row for each pass, each using all 32 words of the block once. Step 33 is column 1 of pass 1
// and takes word 14.
constexpr uint8_t kWordOrder[5][32] = {
    {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15,
     16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31},
    {5,  14, 26, 18, 11, 28, 7,  16, 0,  23, 20, 22, 1, 10, 4,  8,
     30, 3,  21, 9,  17, 24, 29, 6,  19, 12, 15, 13, 2, 25, 31, 27},
    {19, 9,  4, 20, 28, 17, 8,  22, 29, 14, 25, 12, 24, 30, 16, 26,
     31, 15, 7, 3,  1,  0,  18, 27, 13, 6,  21, 10, 23, 11, 5,  2},
    {24, 4,  0,  14, 2, 7,  28, 23, 26, 6,  30, 20, 18, 25, 19, 3,
     22, 11, 31, 21, 8, 27, 12, 9,  1,  29, 5,  15, 17, 10, 16, 13},
    {27, 3, 21, 26, 17, 11, 20, 29, 19, 0,  12, 7,  13, 8, 31, 10,
     5,  9, 14, 30, 18, 6,  28, 24, 2,  23, 16, 22, 4,  1, 25, 15},
};

// Which state word goes to the places x6 to x0 of a pass's function, by the number of passes.
constexpr uint8_t kPlaces[3][5][7] = {
    {{1, 0, 3, 5, 6, 2, 4}, {4, 2, 1, 0, 5, 3, 6}, {6, 1, 2, 3, 4, 5, 0}},
    {{2, 6, 1, 4, 5, 3, 0}, {3, 5, 2, 0, 1, 6, 4}, {1, 4, 3, 6, 0, 2, 5}, {6, 4, 0, 5, 2, 1, 3}},
    {{3, 4, 1, 0, 5, 2, 6}, {6, 2, 1, 0, 3, 4, 5}, {2, 6, 0, 4, 3, 1, 5}, {1, 5, 3, 2, 0, 4, 6}, {2, 5, 0, 6, 4, 3, 1}},
};

// The Boolean function of a pass, worked on 32 bit positions at once. The arguments stand in the
// order of the rows of kPlaces.
template <int pass>
[[gnu::always_inline]] inline uint32_t mix(uint32_t x6, uint32_t x5, uint32_t x4, uint32_t x3, uint32_t x2, uint32_t x1,
                                           uint32_t x0) {
  if constexpr (pass == 0) return (x1 & (x0 ^ x4)) ^ (x2 & x5) ^ (x3 & x6) ^ x0;
  if constexpr (pass == 1) return (x2 & ((x1 & ~x3) ^ (x4 & x5) ^ x6 ^ x0)) ^ (x4 & (x1 ^ x5)) ^ (x3 & x5) ^ x0;
  if constexpr (pass == 2) return (x3 & ((x1 & x2) ^ x6 ^ x0)) ^ (x1 & x4) ^ (x2 & x5) ^ x0;
  if constexpr (pass == 3)
    return (x3 & ((x1 & x2) ^ x4 ^ x5 ^ x6)) ^ (x4 & ((x2 & x5) ^ (x3 & x6) ^ x0 ^ x1 ^ x5 ^ x6)) ^ (x2 & x6) ^ x0;
  if constexpr (pass == 4) return (x0 & ~((x1 & x2 & x3) ^ x5)) ^ (x1 & x4) ^ (x2 & x5) ^ (x3 & x6);
}

template <int passes>
void compress(HashChain& chain, const uint8_t* p, size_t length) {
  // The length must be a multiple of 128: any other would step past zero, wrap around and read on.
  for (; length; p += kBlockBytes, length -= kBlockBytes) {
    uint32_t w[32], s[8];
    memcpy(w, p, sizeof w);
    memcpy(s, chain.w32, sizeof s);
    unrolled<32 * passes>([&](auto number) __attribute__((always_inline)) {
      constexpr int i = number, pass = i / 32;
      constexpr const auto& place = kPlaces[passes - 3][pass];
      // The state words go round: the one that a step calls x7 is x0 in the next.
      const auto x = [&](int k) __attribute__((always_inline)) { return s[(k - i) & 7]; };
      const uint32_t mixed =
          mix<pass>(x(place[0]), x(place[1]), x(place[2]), x(place[3]), x(place[4]), x(place[5]), x(place[6]));
      // Step 0 replaces s[7] and step 1 replaces s[6], seeing the new s[7] as its x0. No words
      // need to be moved between steps.
      uint32_t& x7 = s[(7 - i) & 7];
      x7 = std::rotr(mixed, 7) + std::rotr(x7, 11) + w[kWordOrder[pass][i % 32]];
      // The first pass adds no constant. Step 32 starts at kPiWords[8], and the last step of five
      // passes, 159, reaches kPiWords[135].
      if constexpr (pass > 0) x7 += kPiWords[8 + i - 32];
    });
    // Adding the old chaining value keeps a block's steps from being simply run backwards.
    for (int i = 0; i < 8; i++) chain.w32[i] += s[i];
  }
}

constexpr HashChain kStart = {
    .w32 = {0x243F6A88, 0x85A308D3, 0x13198A2E, 0x03707344, 0xA4093822, 0x299F31D0, 0x082EFA98, 0xEC4E6C89}};
// In the order of 3, 4 and 5 passes. Each gives the full 32 bytes, since shortening is left to
// fold.
constexpr HashEngine kEngines[3] = {
    {32, kBlockBytes, 4, HashEngine::kLittleEndian, "Haval hash", compress<3>, kStart},
    {32, kBlockBytes, 4, HashEngine::kLittleEndian, "Haval hash", compress<4>, kStart},
    {32, kBlockBytes, 4, HashEngine::kLittleEndian, "Haval hash", compress<5>, kStart},
};

// Adds the words that a shorter digest leaves out to those that stay.
void fold(uint32_t* h, uint32_t bits) {
  // Each word is cut into as many pieces as words stay, and each of these gets one piece of every word, side by side.
  static constexpr uint8_t kCuts[4][8] = {
      {0, 8, 16, 24, 32}, {0, 6, 12, 19, 25, 32}, {0, 5, 10, 16, 21, 26, 32}, {0, 4, 9, 13, 18, 22, 27, 32}};
  // From 4 to 8 words stay. With 8 nothing is folded, and kCuts has no row for it.
  const int stay = int(bits / 32);
  for (int i = 0; i < stay && stay < 8; i++) {
    uint64_t joined = 0;
    for (int k = 7; k >= stay; k--) {
      const int piece = stay == 7 ? 6 - i : (i - (7 - k) + stay) % stay;
      const int low = kCuts[stay - 4][piece], width = kCuts[stay - 4][piece + 1] - low;
      // When 4 words stay, h[0] gains, from the top byte down, bits 0-7 of h[7], 24-31 of h[6],
      // 16-23 of h[5] and 8-15 of h[4].
      joined = joined << width | (h[k] >> low & ((1u << width) - 1));
    }
    h[i] += uint32_t(joined);
  }
}

const HashEngine& engineFor(uint32_t passes) { return kEngines[passes <= 3 ? 0 : passes == 4 ? 1 : 2]; }

}  // namespace

Haval2::Haval2() : m_state(kEngines[0]) {}

// A new state rather than a reset, because m_passes may now call for another engine.
void Haval2::initialize() { m_state = HashState(engineFor(m_passes)); }

void Haval2::final(uint8_t* out) {
  if (!out) return;
  // The last block ends with the version, the form of the digest and the length of the message.
  constexpr size_t kTrailerBytes = 10, kRoom = kBlockBytes - kTrailerBytes;
  uint8_t tail[kBlockBytes + kTrailerBytes] = {1};
  // At least one byte of padding is needed for the leading 1. With 117 bytes held it is 1 byte and
  // the block is full; with 118 it is 128 bytes, and together with the trailer the tail fills its
  // 138 bytes exactly.
  const size_t held = m_state.length() % kBlockBytes, padding = (held < kRoom ? kRoom : kRoom + kBlockBytes) - held;
  uint8_t* const end = tail + padding;
  // For 256 bits and 3 passes the two bytes are 0x19 and 0x40.
  end[0] = uint8_t((m_outputBits & 3) << 6 | (m_passes & 7) << 3 | 1);
  end[1] = uint8_t(m_outputBits >> 2);
  // The length must be read before the tail goes through update, or the padding would count as
  // message.
  writeUint64(true, m_state.length() << 3, end + 2);
  m_state.update(tail, padding + kTrailerBytes);

  // The tail ended on a block boundary, so the chain is complete. Folding works on a copy and
  // leaves the state's chain alone.
  uint32_t h[8];
  memcpy(h, m_state.chain().w32, sizeof h);
  fold(h, m_outputBits);
  memcpy(out, h, m_outputBits / 8);
}

}  // namespace tolvane
