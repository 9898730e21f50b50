/*
 * Hands out blocks of 12-byte units from one buffer and takes them back, while the text grows
 * towards them from below. A request tries the free list of its size class, then the gap, then
 * gluing or splitting free blocks, and last the room just above the text. Free blocks carry a
 * stamp in their first word, by which gluing and expandText() recognise neighbours. reset() must
 * run before anything is allocated.
 */
#include "compress/ppmd/ppmd_memory.h"

#include <cstring>
#include <utility>

namespace tolvane::ppmd {

void Memory::reset() {
  m_free = {};
  m_freeCount = {};
  m_glueCountdown = 0;
  emptyText();
  m_gapEnd = kFirst + m_size;
  // About seven eighths go to the units, in whole units, the rest to the text: of 1 MiB, 917448
  // bytes and 131128.
  m_gapStart = m_unitsStart = m_gapEnd - m_size / 8 / kUnit * 7 * kUnit;
}

uint32_t Memory::usedSize() const {
  uint32_t freeUnits = 0;
  for (uint32_t i = 0; i < kClasses; i++) freeUnits += m_freeCount[i] * kUnitsOf[i];
  return m_size - (m_gapEnd - m_gapStart) - (m_unitsStart - text) - freeUnits * kUnit;
}

// A size between two classes becomes the smaller one and a rest of at most three units.
void Memory::pushAnySize(Ref block, uint32_t units) {
  uint32_t sizeClass = kClassOf[units];
  if (kUnitsOf[sizeClass] != units) {
    // 13 units fall in the class of 15, so the block becomes one of 12 and a rest of 1.
    const uint32_t fitting = kUnitsOf[--sizeClass];
    release(block + fitting * kUnit, units - fitting);
  }
  push(block, sizeClass);
}

Ref Memory::allocate(uint32_t units) {
  const uint32_t sizeClass = kClassOf[units], bytes = kUnitsOf[sizeClass] * kUnit;
  if (m_free[sizeClass]) return pop(sizeClass);
  if (bytes <= m_gapEnd - m_gapStart) return std::exchange(m_gapStart, m_gapStart + bytes);
  return allocateWhenScarce(sizeClass);
}

Ref Memory::allocateWhenScarce(uint32_t sizeClass) {
  if (m_glueCountdown == 0) {
    glueFreeBlocks();
    if (m_free[sizeClass]) return pop(sizeClass);
  }
  const uint32_t units = kUnitsOf[sizeClass];
  for (uint32_t larger = sizeClass + 1; larger < kClasses; larger++) {
    if (!m_free[larger]) continue;
    const Ref block = pop(larger);
    pushAnySize(block + units * kUnit, kUnitsOf[larger] - units);
    return block;
  }
  // This cannot wrap: a countdown of 0 was refilled by the gluing above.
  m_glueCountdown--;
  return m_unitsStart - text > units * kUnit ? m_unitsStart -= units * kUnit : 0;
}

Ref Memory::growByOne(Ref block, uint32_t units) {
  // Going from 5 to 6 units moves nothing, as both live in a block of 6; from 4 to 5 a new block
  // is needed. On failure the old block stays valid.
  if (kClassOf[units] == kClassOf[units + 1]) return block;
  const Ref larger = allocate(units + 1);
  if (!larger) return 0;
  for (uint32_t i = 0; i < units; i++) at<FreeBlock>(larger)[i] = at<FreeBlock>(block)[i];
  release(block, units);
  return larger;
}

Ref Memory::shrink(Ref block, uint32_t units, uint32_t newUnits) {
  const uint32_t oldClass = kClassOf[units], newClass = kClassOf[newUnits];
  if (oldClass == newClass) return block;
  if (!m_free[newClass]) {
    // Shrinking from 8 units to 5 keeps 6 in place and frees the last 2.
    pushAnySize(block + kUnitsOf[newClass] * kUnit, kUnitsOf[oldClass] - kUnitsOf[newClass]);
    return block;
  }
  const Ref smaller = pop(newClass);
  std::memcpy(at<void>(smaller), at<void>(block), newUnits * kUnit);
  push(block, oldClass);
  return smaller;
}

// Whoever walks from block to block must not take what lies in the gap for a free one.
void Memory::closeGap() {
  if (m_gapStart != m_gapEnd) at<FreeBlock>(m_gapStart)->stamp = 0;
}

void Memory::glueFreeBlocks() {
  m_glueCountdown = 1 << 13;
  m_freeCount = {};
  closeGap();

  Ref all = 0, *last = &all;
  for (Ref& list : m_free) {
    for (Ref ref = std::exchange(list, 0); ref; ref = at<FreeBlock>(ref)->next) {
      FreeBlock* const block = at<FreeBlock>(ref);
      if (!block->units) continue;  // swallowed by the one below
      *last = ref;
      last = &block->next;
      while (block[block->units].stamp == kFreeStamp) block->units += std::exchange(block[block->units].units, 0);
    }
  }
  *last = 0;

  while (all) {
    // The link must be read first, since push() overwrites the header.
    Ref ref = std::exchange(all, at<FreeBlock>(all)->next);
    uint32_t units = at<FreeBlock>(ref)->units;
    // 301 units give two blocks of 128 and a remainder of 45, which becomes 44 and 1.
    for (; units > kMaxUnits; units -= kMaxUnits, ref += kMaxUnits * kUnit) push(ref, kClasses - 1);
    // A block that was chained before a lower one swallowed it arrives here with 0 units.
    if (units) pushAnySize(ref, units);
  }
}

void Memory::releaseNearText(Ref block, uint32_t units) {
  if (block != m_unitsStart) return release(block, units);
  at<FreeBlock>(block)->stamp = kFreeStamp;
  m_unitsStart += kUnitsOf[kClassOf[units]] * kUnit;
}

Ref Memory::moveUp(Ref block, uint32_t units) {
  constexpr uint32_t kNearText = 16 << 10;
  // The second test also covers an empty list, whose head is 0.
  if (block > m_unitsStart + kNearText || block > m_free[kClassOf[units]]) return block;
  const Ref higher = pop(kClassOf[units]);
  std::memcpy(at<void>(higher), at<void>(block), units * kUnit);
  releaseNearText(block, units);
  return higher;
}

void Memory::expandText() {
  closeGap();
  std::array<uint32_t, kClasses> joined{};
  for (FreeBlock* block; (block = at<FreeBlock>(m_unitsStart))->stamp == kFreeStamp;
       m_unitsStart += block->units * kUnit) {
    joined[kClassOf[block->units]]++;
  }
  for (uint32_t i = 0; i < kClasses; i++) {
    m_freeCount[i] -= joined[i];
    // No check for the end of the list is needed: joined[i] says how many of its blocks now lie
    // below m_unitsStart.
    for (Ref* link = &m_free[i]; joined[i];) {
      if (isUnit(*link)) {
        link = &at<FreeBlock>(*link)->next;
      } else {
        *link = at<FreeBlock>(*link)->next;
        joined[i]--;
      }
    }
  }
}

}  // namespace tolvane::ppmd
