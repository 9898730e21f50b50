// The memory of a PPMd model: the text that it has seen grows from below, and blocks of 12-byte units lie above it.
// Writer and reader must run out of memory at the same symbol, so every choice made here is part of the format.
#pragma once
#include <array>
#include <cstdint>
#include <memory>

namespace tolvane::ppmd {

using Ref = uint32_t;  // an offset in the memory; 0: none

class Memory {
 public:
  static constexpr uint32_t kUnit = 12;

  explicit Memory(uint32_t size) : m_size(size), m_base(new uint8_t[kFirst + size]) {}
  void reset();

  template <class T>
  T* at(Ref ref) const {
    return reinterpret_cast<T*>(m_base.get() + ref);
  }
  Ref refOf(const void* p) const { return Ref(static_cast<const uint8_t*>(p) - m_base.get()); }
  bool isUnit(Ref ref) const { return ref >= m_unitsStart; }  // else it lies in the text, or is none
  uint32_t size() const { return m_size; }
  uint32_t usedSize() const;

  // These give 0 when the memory is used up.
  Ref allocateContext();
  Ref allocate(uint32_t units);
  Ref growByOne(Ref block, uint32_t units);

  Ref shrink(Ref block, uint32_t units, uint32_t newUnits);
  void release(Ref block, uint32_t units) { push(block, kClassOf[units]); }
  // For making room for text: blocks move away from its end, and what is free there is joined to it.
  void releaseNearText(Ref block, uint32_t units);
  Ref moveUp(Ref block, uint32_t units);
  void expandText();

  void emptyText() { text = kFirst; }
  bool isTextFull() const { return text >= m_unitsStart; }
  void glueAtNextNeed() { m_glueCountdown = 0; }
  void postponeGluing() { m_glueCountdown += m_freeCount[1] % 2 == 0; }

  Ref text = 0;  // where its next byte goes

 private:
  struct FreeBlock {
    uint32_t stamp;
    Ref next;
    uint32_t units;
  };
  static constexpr Ref kFirst = 4;
  static constexpr uint32_t kFreeStamp = 0xFFFFFFFF;  // no context and no list of symbols begins like this
  static constexpr uint32_t kClasses = 38, kMaxUnits = 128;
  static constexpr auto kUnitsOf = [] {
    std::array<uint8_t, kClasses> units{};
    for (uint32_t i = 0, sum = 0; i < kClasses; i++) units[i] = uint8_t(sum += i < 12 ? i / 4 + 1 : 4);
    return units;
  }();
  static constexpr auto kClassOf = [] {
    std::array<uint8_t, kMaxUnits + 1> classes{};
    for (uint32_t units = 1, i = 0; units <= kMaxUnits; units++) classes[units] = uint8_t(i += kUnitsOf[i] < units);
    return classes;
  }();

  void push(Ref block, uint32_t sizeClass);
  Ref pop(uint32_t sizeClass);
  void pushAnySize(Ref block, uint32_t units);
  Ref allocateWhenScarce(uint32_t sizeClass);
  void glueFreeBlocks();
  void closeGap();

  const uint32_t m_size;
  const std::unique_ptr<uint8_t[]> m_base;
  Ref m_unitsStart = 0, m_gapStart = 0, m_gapEnd = 0;  // lists are cut from the start of the gap, contexts from its end
  uint32_t m_glueCountdown = 0;
  std::array<Ref, kClasses> m_free{};
  std::array<uint32_t, kClasses> m_freeCount{};
};

inline Ref Memory::allocateContext() {
  if (m_gapStart != m_gapEnd) return m_gapEnd -= kUnit;
  return m_free[0] ? pop(0) : allocateWhenScarce(0);
}

inline Ref Memory::pop(uint32_t sizeClass) {
  const Ref block = m_free[sizeClass];
  m_free[sizeClass] = at<FreeBlock>(block)->next;
  m_freeCount[sizeClass]--;
  return block;
}

inline void Memory::push(Ref block, uint32_t sizeClass) {
  *at<FreeBlock>(block) = {kFreeStamp, m_free[sizeClass], kUnitsOf[sizeClass]};
  m_free[sizeClass] = block;
  m_freeCount[sizeClass]++;
}

}  // namespace tolvane::ppmd
