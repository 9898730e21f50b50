// Rotations are sorted as suffixes, by induction: once the "valleys" are in order (suffixes that are smaller than both
// their neighbours in the text), one pass from the left and one from the right put all others in their places. The
// valleys, at most half of all, are sorted the same way through a shorter text that has one name for each.
#include "compress/bzip2/block_sort.h"

#include <algorithm>
#include <cstring>

namespace tolvane {
namespace {

// Marks an entry of the suffix array whose left neighbour in the text is the smaller suffix.
constexpr int32_t kAfterSmaller = INT32_MIN;

template <class Letter>
class SuffixSorter {
 public:
  // `spare` has room for 2 * letters + 4 * length + 256 numbers.
  SuffixSorter(const Letter* text, int32_t length, int32_t letters, int32_t* suffixes, int32_t* spare)
      : m_text(text),
        m_length(length),
        m_letters(letters),
        m_suffixes(suffixes),
        m_bucketStarts(spare),
        m_cursors(m_bucketStarts + letters + 1),
        m_spare(m_cursors + letters) {}

  // The entries that it leaves may carry kAfterSmaller.
  void sort() {
    countLetters();
    findValleys();
    if (m_valleyCount > 1) sortValleys();
    std::fill_n(m_suffixes, m_length, 0);
    placeValleys();
    induceFromLeft<false>();
    induceFromRight<false>();
  }

 private:
  void countLetters() {
    std::fill_n(m_bucketStarts, m_letters + 1, 0);
    for (int32_t i = 0; i < m_length; i++) m_bucketStarts[m_text[i] + 1]++;
    for (int32_t c = 0; c < m_letters; c++) m_bucketStarts[c + 1] += m_bucketStarts[c];
  }

  void findValleys() {
    int32_t* const end = m_spare + m_length / 2 + 1;
    int32_t* next = end - 1;
    int32_t rightIsSmall = 0;
    for (int32_t i = m_length - 2; i >= 0; i--) {
      const int32_t isSmall = m_text[i] < m_text[i + 1] + rightIsSmall;
      *next = i + 1;
      next -= rightIsSmall & ~isSmall;
      rightIsSmall = isSmall;
    }
    m_valleys = next + 1;
    m_valleyCount = int32_t(end - m_valleys);
    m_spare = end;
  }

  void placeValleys() {
    std::copy_n(m_bucketStarts + 1, m_letters, m_cursors);
    for (int32_t i = m_valleyCount; i-- > 0;) m_suffixes[--m_cursors[m_text[m_valleys[i]]]] = m_valleys[i];
  }

  // With OnlyValleys both passes drop the entries that they have used, and the valleys remain.
  template <bool OnlyValleys>
  void induceFromLeft() {
    const Letter* const text = m_text;
    int32_t *const suffixes = m_suffixes, *const cursors = m_cursors;
    const auto put = [=](int32_t p) {
      const Letter letter = text[p];
      suffixes[cursors[letter]++] = p | int32_t(uint32_t(text[p - (p > 0)] < letter) << 31);
    };
    std::copy_n(m_bucketStarts, m_letters, cursors);
    put(m_length - 1);
    for (int32_t i = 0, n = m_length; i < n; i++) {
      const int32_t entry = suffixes[i];
      if (entry <= 0) continue;
      if (OnlyValleys) suffixes[i] = 0;
      put(entry - 1);
    }
  }

  template <bool OnlyValleys>
  void induceFromRight() {
    const Letter* const text = m_text;
    int32_t *const suffixes = m_suffixes, *const cursors = m_cursors;
    std::copy_n(m_bucketStarts + 1, m_letters, cursors);
    for (int32_t i = m_length; i-- > 0;) {
      const int32_t entry = suffixes[i];
      if (entry >= 0) continue;
      const int32_t p = (entry & ~kAfterSmaller) - 1;
      const Letter letter = text[p];
      suffixes[--cursors[letter]] = p | int32_t(uint32_t((p > 0) & (text[p - (p > 0)] <= letter)) << 31);
    }
    if (!OnlyValleys) return;
    for (int32_t i = 0, kept = 0, n = m_length; i < n; i++) {
      const int32_t entry = suffixes[i];
      suffixes[kept] = entry;
      kept += entry > 0;
    }
  }

  bool sameLetters(int32_t a, int32_t b, int32_t count) const {
    if (sizeof(Letter) == 1 && count <= 8) {  // the block has room behind it
      uint64_t x, y;
      std::memcpy(&x, m_text + a, 8);
      std::memcpy(&y, m_text + b, 8);
      return (x ^ y) << (64 - 8 * count) == 0;
    }
    for (int32_t i = 0; i < count; i++) {
      if (m_text[a + i] != m_text[b + i]) return false;
    }
    return true;
  }

  // Numbers the stretches from one valley to the next, which stand sorted at the start of the suffix array. Valleys are
  // never neighbours, so half a position finds a place for each in the rest of the array.
  int32_t nameValleys(int32_t* names) {
    int32_t* const byPosition = m_suffixes + m_valleyCount;
    for (int32_t i = 0; i + 1 < m_valleyCount; i++) byPosition[m_valleys[i] / 2] = m_valleys[i + 1] - m_valleys[i] + 1;
    byPosition[m_valleys[m_valleyCount - 1] / 2] = 0;  // the last one runs into the end, and equals no other

    int32_t name = -1;
    for (int32_t i = 0, previous = 0, previousLength = -1; i < m_valleyCount; i++) {
      const int32_t valley = m_suffixes[i], length = byPosition[valley / 2];
      name += length != previousLength || !sameLetters(valley, previous, length);
      byPosition[valley / 2] = name;
      previous = valley;
      previousLength = length;
    }
    for (int32_t i = 0; i < m_valleyCount; i++) names[i] = byPosition[m_valleys[i] / 2];
    return name + 1;
  }

  void sortValleys() {
    std::fill_n(m_suffixes, m_length, 0);
    placeValleys();
    induceFromLeft<true>();
    induceFromRight<true>();
    int32_t* const names = m_spare;
    const int32_t nameCount = nameValleys(names);
    if (nameCount < m_valleyCount) {  // each level is at most half as long: the depth stays below 24
      SuffixSorter<int32_t>(names, m_valleyCount, nameCount, m_suffixes, names + m_valleyCount).sort();
      for (int32_t i = 0; i < m_valleyCount; i++) m_suffixes[i] = m_valleys[m_suffixes[i] & ~kAfterSmaller];
    }
    std::copy_n(m_suffixes, m_valleyCount, m_valleys);
  }

  const Letter* m_text;
  int32_t m_length, m_letters;
  int32_t *m_suffixes, *m_bucketStarts, *m_cursors, *m_spare;
  int32_t* m_valleys = nullptr;  // in the order of the text, and sorted after sortValleys
  int32_t m_valleyCount = 0;
};

// Where the smallest rotation begins, in a block that is written twice.
uint32_t smallestRotation(const uint8_t* twice, uint32_t length) {
  uint32_t best = 0;
  for (uint32_t rival = 1; rival < length;) {
    if (twice[rival] > twice[best]) {
      rival++;
      continue;
    }
    uint32_t equal = 0;
    while (equal < length && twice[best + equal] == twice[rival + equal]) equal++;
    if (equal == length) break;
    // No rotation that begins within the loser's equal bytes can be the smallest.
    if (twice[rival + equal] > twice[best + equal]) {
      rival += equal + 1;
    } else {
      best = std::max(best + equal + 1, rival);
      rival = best + 1;
    }
  }
  return best;
}

}  // namespace

// The suffixes of the smallest rotation stand in the same order as its rotations.
uint32_t BlockSorter::sortBlock(uint8_t* block, uint32_t length) {
  uint8_t* const twice = m_text.roomFor(2 * size_t(length) + 8);
  std::memcpy(twice, block, length);
  std::memcpy(twice + length, block, length);
  const uint32_t shift = smallestRotation(twice, length);
  const uint8_t* const text = twice + shift;

  int32_t* const suffixes = m_suffixes.roomFor(length);
  int32_t* const spare = m_spare.roomFor(2 * 256 + 4 * size_t(length) + 256);
  SuffixSorter<uint8_t>(text, int32_t(length), 256, suffixes, spare).sort();

  const uint32_t origin = (length - shift) % length;
  uint32_t originRow = 0;
  for (uint32_t row = 0; row < length; row++) {
    const uint32_t start = suffixes[row] & ~kAfterSmaller;
    if (start == origin) originRow = row;
    block[row] = text[(start ? start : length) - 1];
  }
  return originRow;
}

// Each step along the links waits for memory. So the way is cut at every row that is a multiple of this, and many
// stretches are walked side by side.
constexpr uint32_t kCutEvery = 256;
constexpr uint32_t kWalkers = 16;

void BlockUnsorter::walkStretches(uint32_t length) {
  const uint32_t count = (length + kCutEvery - 1) / kCutEvery, room = length / kWalkers + 1;
  m_stretches.assign(count, {});
  if (count < 2 * kWalkers) return;
  uint8_t* const bytes = m_stretchBytes.roomFor(size_t(room) * kWalkers);
  const uint32_t* const links = m_links.data();

  uint32_t rows[kWalkers], stretchOf[kWalkers], begun = 0;
  const auto begin = [&](uint32_t walker, uint32_t step) {
    m_stretches[begun].start = walker * room + step;
    rows[walker] = begun * kCutEvery;
    stretchOf[walker] = begun++;
  };
  const auto end = [&](uint32_t walker, uint32_t step) {
    Stretch& stretch = m_stretches[stretchOf[walker]];
    stretch.length = walker * room + step - stretch.start;
    stretch.nextRow = rows[walker];
  };

  for (uint32_t walker = 0; walker < kWalkers; walker++) begin(walker, 0);
  uint32_t step = 0;
  for (; begun + kWalkers <= count; step++) {  // no row is passed twice, so the room suffices
#pragma GCC unroll 16
    for (uint32_t walker = 0; walker < kWalkers; walker++) {
      const uint32_t link = links[rows[walker]];
      bytes[walker * room + step] = uint8_t(link);
      rows[walker] = link >> 8;
      if (rows[walker] % kCutEvery == 0) [[unlikely]] {
        end(walker, step + 1);
        begin(walker, step + 1);
      }
    }
  }
  for (uint32_t walker = 0; walker < kWalkers; walker++) end(walker, step);
}

void BlockUnsorter::unsortBlock(uint8_t* block, uint32_t length, uint32_t originRow, const uint32_t counts[256]) {
  uint32_t* const links = m_links.roomFor(length);
  uint32_t cursors[256];
  for (uint32_t byte = 0, sum = 0; byte < 256; sum += counts[byte++]) cursors[byte] = sum;
  for (uint32_t row = 0; row < length; row++) links[cursors[block[row]]++] = row << 8 | block[row];

  walkStretches(length);
  for (uint32_t done = 0, row = originRow; done < length;) {
    const Stretch& stretch = m_stretches[row / kCutEvery];
    if (row % kCutEvery == 0 && stretch.length) {
      const uint32_t n = std::min(stretch.length, length - done);
      std::memcpy(block + done, m_stretchBytes.data() + stretch.start, n);
      done += n;
      row = stretch.nextRow;
    } else {
      block[done++] = uint8_t(links[row]);
      row = links[row] >> 8;
    }
  }
}

}  // namespace tolvane
