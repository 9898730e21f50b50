/*
 * Reads the source into a sliding window and, one position after another, looks up earlier places
 * with the same next bytes while entering the current one. fill has to come first, since it brings
 * the bytes and, on its first call, sizes the tables. insert then takes one position and moves on.
 * Two small tables give the newest place for two and for three bytes; a hash of four bytes leads
 * to a tree for the longer matches. Once the position is far enough, slide drops a dictionary's
 * worth of bytes and lowers all stored positions by as much.
 */
#include "compress/lzma/lzma_matcher.h"

#include <bit>
#include <utility>

#include "core/bytes/byte_order.h"
#include "core/log/log_base.h"
#include "platform/large_pages.h"

namespace tolvane::lzma {

constexpr uint32_t kReadSize = 64 << 10, kMaxDepth = 32;
constexpr uint32_t kHash2Bits = 10, kHash3Bits = 16;
constexpr uint32_t kMultiplier = 0x9E3779B1;

// The order matters: resize writes zeros, which mean "none", into the memory that reserve
// obtained, so large pages have to be asked for before that.
template <class T>
static void makeTable(std::vector<T>& table, size_t size) {
  table.reserve(size);
  preferLargePages(table.data(), size * sizeof(T));
  table.resize(size);
}

bool Matcher::fill(DataSource& in, uint32_t ahead, _qxIoParams& io, LogBase& log) {
  // The first time it reads far ahead, so that a small input gets small tables.
  const bool first = m_roots.empty();
  if (m_position >= 2 * kDictionarySize + ahead) slide();
  while (available() < (first ? kDictionarySize / 4 : ahead) && !in.endOfStream()) {
    uint8_t* const room = m_window.getAppendPtr(kReadSize + 8);
    uint32_t count = 0;
    bool end = false;
    if (!room || !in.readSourcePM(room, kReadSize, count, end, io, MaxWait::hours(), log)) return false;
    // Comparisons and hashes near the end read past the last byte. The zeros are not counted in
    // the size, so the next read overwrites them.
    std::memset(room + count, 0, 8);
    m_window.addToSize(count);
  }
  if (first) {
    // A source that ended after 1000 bytes gets a span of 1024: a mask of 1023, a shift of 22 and
    // 1024 roots. As a power of two, span also divides kDictionarySize, which slide depends on.
    const uint32_t span = in.endOfStream() ? std::bit_ceil(std::max(available(), 256u)) : kDictionarySize;
    m_treeMask = span - 1;
    m_hashShift = 32 - std::min(std::countr_zero(span), 22);
    makeTable(m_last2, 1 << kHash2Bits);
    makeTable(m_last3, std::min(span, 1u << kHash3Bits));
    makeTable(m_roots, size_t(1) << (32 - m_hashShift));
    makeTable(m_children, span);
  }
  return true;
}

// By the size of the dictionary, so that each position keeps its place among the children.
void Matcher::slide() {
  m_window.removeHead(kDictionarySize);
  m_position -= kDictionarySize;
  const auto lower = [](uint32_t& position) { position -= std::min(position, kDictionarySize); };
  for (auto* table : {&m_last2, &m_last3, &m_roots}) std::for_each(table->begin(), table->end(), lower);
  for (auto& children : m_children) lower(children[0]), lower(children[1]);
}

template <bool Report>
uint32_t Matcher::insert(Match* matches) {
  const uint8_t* const bytes = here();
  const uint32_t limit = std::min(available(), kGoodLength), self = ++m_position;
  if (limit < 4) return 0;
  // At least 1, so a candidate of 0 ends the search. No distance exceeds m_treeMask, because one
  // step further back the candidate would share its children's slot with this position.
  const uint32_t oldest = self - std::min(self - 1, m_treeMask);
  const uint32_t word = readUint32(true, bytes);
  const auto rootAt = [&](uint32_t ahead) -> uint32_t& {
    return m_roots[readUint32(true, bytes + ahead) * kMultiplier >> m_hashShift];
  };
  __builtin_prefetch(&rootAt(4));
  const uint32_t nextRoot = rootAt(1);
  __builtin_prefetch(&m_children[nextRoot & m_treeMask]);
  __builtin_prefetch(m_window.getData() + nextRoot);

  uint32_t count = 0, best = kMinLength - 1;
  const auto report = [&](uint32_t length, uint32_t candidate) {
    if (Report && length > best) matches[count++] = {best = length, self - candidate};
  };
  const uint32_t last2 = std::exchange(m_last2[(word << 16) * kMultiplier >> (32 - kHash2Bits)], self);
  const uint32_t last3 = std::exchange(m_last3[((word << 8) * kMultiplier >> (32 - kHash3Bits)) & m_treeMask], self);
  for (const uint32_t candidate : {last2, last3}) {
    if (Report && candidate >= oldest) report(commonLength(bytes, bytes - (self - candidate), 0, limit), candidate);
  }

  // The way down the tree splits it into what sorts before this position and what sorts behind it.
  uint32_t candidate = std::exchange(rootAt(0), self);
  uint32_t *before = &m_children[self & m_treeMask][0], *behind = before + 1;
  uint32_t commonBefore = 0, commonBehind = 0;
  for (uint32_t depth = 0; candidate >= oldest && depth < kMaxDepth; depth++) {
    const uint8_t* const other = bytes - (self - candidate);
    auto& children = m_children[candidate & m_treeMask];
    const auto [left, right] = children;
    // Whatever lies between the two bounds shares at least the shorter of their common beginnings,
    // so the comparison can start there.
    const uint32_t length = commonLength(bytes, other, std::min(commonBefore, commonBehind), limit);
    report(length, candidate);
    if (length == limit) {  // this position takes the candidate's place
      *before = left;
      *behind = right;
      return count;
    }
    if (other[length] < bytes[length]) {
      *std::exchange(before, &children[1]) = std::exchange(candidate, right);
      commonBefore = length;
    } else {
      *std::exchange(behind, &children[0]) = std::exchange(candidate, left);
      commonBehind = length;
    }
  }
  *before = *behind = 0;
  return count;
}

template uint32_t Matcher::insert<true>(Match*);
template uint32_t Matcher::insert<false>(Match*);

}  // namespace tolvane::lzma
