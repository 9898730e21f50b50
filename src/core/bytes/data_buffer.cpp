// Storage, ownership, appending and cutting. The searches, the cursor and the changes in place are in
// data_buffer_edit.cpp.
#include "core/bytes/data_buffer.h"

#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <utility>

#include "core/string/cstring.h"
#include "core/string/string_buffer.h"
#include "platform/large_pages.h"

namespace tolvane {

DataBuffer::~DataBuffer() {
  freeBlock();
  forget();
  m_alive = 0;
}

// The block starts m_skipped bytes before m_data, and only that address may go to free. A secure
// block is wiped over its whole length, skipped and spare bytes included.
void DataBuffer::freeBlock() {
  if (m_borrowed) return;
  uint8_t* const block = m_data - m_skipped;
  if (m_secure && block) explicit_bzero(block, m_skipped + m_capacity);
  free(block);
}

void DataBuffer::forget() {
  m_data = nullptr;
  m_size = m_capacity = m_skipped = 0;
  m_borrowed = false;
}

// Bytes that fell out of use are wiped in secure buffers only, and never in a borrowed block,
// which belongs to someone else.
void DataBuffer::wipeTail(uint32_t from, uint32_t n) {
  if (m_secure && !m_borrowed && n) explicit_bzero(m_data + from, n);
}

// ---- Capacity ----

bool DataBuffer::reallocate(size_t n) {
  if (m_alive != kAlive || n < m_size) {
    badObjectHook(0);
    return false;
  }
  // Sizes are kept in 32 bits, and realloc to 0 bytes could free the block.
  if (n == 0 || n > UINT32_MAX) return false;
  // realloc and free need the true start of the block, so skipped bytes are taken back first.
  moveToFront();
  // A borrowed block must not go to realloc, and for a secure one realloc could leave an unwiped
  // copy behind. Both are copied to a new block instead.
  if (m_borrowed || m_secure) {
    uint8_t* block = static_cast<uint8_t*>(newLargeBlock(n));
    if (!block) return false;
    if (m_size) memcpy(block, m_data, m_size);
    freeBlock();
    m_data = block;
    m_borrowed = false;
  } else {
    void* block = m_data ? realloc(m_data, n) : newLargeBlock(n);
    if (!block) return false;
    if (m_data) preferLargePagesForBlock(block, n);
    m_data = static_cast<uint8_t*>(block);
  }
  m_capacity = uint32_t(n);
  return true;
}

// Makes room for n more bytes. The step follows the present size: a plain buffer of 60000 bytes
// grows by 50000, to 110000, unless n or the present block is larger.
bool DataBuffer::expandBuffer(size_t n) {
  static constexpr struct {
    uint32_t below, step;
  } kTiers[] = {{50000, 20000},     {100000, 50000},    {1000000, 100000},  {2000000, 1000000},
                {3000000, 2000000}, {4000000, 3000000}, {8000000, 4000000}, {12000000, 8000000}};
  if (n > UINT32_MAX - m_size) return false;
  size_t step = 12000000;
  for (auto& tier : kTiers) {
    if (m_size >= tier.below) continue;
    step = tier.step;
    break;
  }
  if (m_capacity == 0) step = 256;  // most buffers never hold more
  // Each block of a secure buffer is wiped whole: it starts small, as most secrets are, and doubles.
  if (m_secure) step = std::max(m_size, 256u);
  if (step < n) step = n;
  if (step > UINT32_MAX - m_size) step = UINT32_MAX - m_size;
  // Counting the skipped bytes keeps the block from shrinking here. If memory for the generous
  // step is lacking, room for exactly n is tried.
  return reallocate(std::max(m_size + step, size_t{m_skipped} + m_capacity)) || (step > n && reallocate(m_size + n));
}

bool DataBuffer::growForChar() {
  if (m_size >= 10000) return expandBuffer(1);
  return reallocate(m_size + (m_size < 64 ? 64 : m_size < 256 ? 256 : m_size < 1024 ? 1024 : 10000));
}

// Here n is the total capacity wanted, not an addition as in expandBuffer.
bool DataBuffer::ensureBuffer(size_t n) { return n <= m_capacity || reallocate(n); }

bool DataBuffer::minimizeMemoryUsage() {
  return m_borrowed || m_capacity <= uint64_t(m_size) + 4 || reallocate(m_size + 4);
}

// ---- Appending ----

bool DataBuffer::appendGrowing(const void* p, size_t n) {
  // The bytes may lie in this buffer, whose block is about to move. A borrowed block stays where it is.
  uintptr_t offset = uintptr_t(p) - uintptr_t(m_data);
  // One unsigned comparison checks both ends, since a p below m_data wraps to a huge offset.
  bool own = !m_borrowed && offset < m_capacity;
  if (!expandBuffer(n)) return false;
  return append(own ? m_data + offset : p, n);
}

bool DataBuffer::appendSb(const StringBuffer& text) { return append(text.view()); }

bool DataBuffer::appendCharN(uint8_t b, size_t n) {
  if (n == 0) return true;
  if (n > m_capacity - m_size) {
    if (n > UINT32_MAX - m_size) return false;
    // Near 4 GB reallocate refuses the spare 10000 bytes, and the exact size is tried.
    if (!reallocate(m_size + n + 10000) && !reallocate(m_size + n)) return false;
  }
  memset(m_data + m_size, b, n);
  m_size += uint32_t(n);
  return true;
}

// All or nothing: from a source of 10 bytes, offset 8 with n = 5 fails, where appendRangeClamped
// appends the last 2.
bool DataBuffer::appendRange(const DataBuffer& src, uint32_t offset, uint32_t n) {
  if (offset >= src.m_size || n > src.m_size - offset) return false;
  return append(src.m_data + offset, n);
}

bool DataBuffer::appendRangeClamped(const DataBuffer& src, uint32_t offset, uint32_t n) {
  if (offset >= src.m_size) return false;
  return append(src.m_data + offset, n < src.m_size - offset ? n : src.m_size - offset);
}

bool DataBuffer::appendReverse(const void* p, size_t n, bool reversed) {
  // An index and not a pointer, because append may move the block.
  uint32_t start = m_size;
  if (!append(p, n)) return false;
  if (reversed) tolvane::reverseBytes(m_data + start, m_size - start);
  return true;
}

bool DataBuffer::appendSkipNulls(const void* p, size_t n) {
  uint32_t start = m_size;
  if (!append(p, n)) return false;
  // Closes the gaps in place; kept never passes i, so no byte is overwritten before it is read.
  uint32_t kept = start;
  for (uint32_t i = start; i < m_size; ++i) {
    if (m_data[i]) m_data[kept++] = m_data[i];
  }
  m_size = kept;
  return true;
}

// ---- Inserting and removing ----

bool DataBuffer::prepend(const void* p, size_t n) {
  if (!p || n == 0) return true;
  if (n > UINT32_MAX - m_size) return false;
  uintptr_t offset = uintptr_t(p) - uintptr_t(m_data);
  bool own = offset < m_capacity;
  if (n > m_capacity - m_size && !reallocate(m_size + n)) return false;
  // With "abcd" and p at "bc", offset is 1 and n is 2: after the shift "bc" lies at index 3, and
  // the result is "bcabcd".
  if (own) p = m_data + offset + n;  // the bytes to insert move up together with the rest
  if (m_size) memmove(m_data + n, m_data, m_size);
  memmove(m_data, p, n);
  m_size += uint32_t(n);
  return true;
}

// The bytes move once fewer are left than were taken, so that the moves of a loop cost no more than what it takes.
void DataBuffer::removeHead(uint32_t n) {
  if (n >= m_size) return clear();
  m_data += n;
  m_capacity -= n;
  m_size -= n;
  if (m_borrowed) return;
  m_skipped += n;
  // Of 100 bytes, taking 30 leaves 70 in place; taking 30 more leaves 40 against 60 skipped, and
  // they move. A secure buffer moves every time, so that what was taken is wiped at once.
  if (m_secure || m_size <= m_skipped) moveToFront();
}

void DataBuffer::moveToFront() {
  if (m_skipped == 0) return;
  memmove(m_data - m_skipped, m_data, m_size);
  m_data -= m_skipped;
  m_capacity += m_skipped;
  // With 40 bytes left behind 60 skipped ones, the wipe covers 40 to 99: all that the moved bytes
  // no longer occupy.
  wipeTail(m_size, std::exchange(m_skipped, 0));
}

bool DataBuffer::removeChunk(int32_t offset, int32_t n) {
  if (offset < 0) return false;
  if (n < 1 || uint32_t(offset) >= m_size) return true;
  uint32_t start = uint32_t(offset), count = uint32_t(n);
  // Cutting at the front needs no move of the rest right away. A borrowed block is closed up in
  // place instead, so m_data stays where it is.
  if (start == 0 && !m_borrowed) {
    removeHead(count);
  } else if (count < m_size - start) {
    memmove(m_data + start, m_data + start + count, m_size - start - count);
    shorten(count);
  } else {
    shorten(m_size - start);
  }
  return true;
}

void DataBuffer::shorten(uint32_t n) {
  if (n > m_size) n = m_size;
  m_size -= n;
  wipeTail(m_size, n);
}

// Growing stops at the capacity and sets no bytes: the caller must have written them already.
void DataBuffer::setDataSize(uint32_t n) {
  if (n < m_size) return shorten(m_size - n);
  m_size = n < m_capacity ? n : m_capacity;
}

// ---- Emptying ----

void DataBuffer::clear() {
  // A borrowed block is let go, while an own one is kept for reuse, with its skipped bytes back in
  // the capacity.
  if (m_borrowed) return forget();
  shorten(m_size);
  moveToFront();
}

void DataBuffer::clearWithDeallocate() {
  freeBlock();
  forget();
}

void DataBuffer::secureClear() {
  // After clear() m_capacity spans the whole own block again, so the wipe misses nothing. A
  // borrowed block is already forgotten and stays untouched.
  clear();
  if (m_data) explicit_bzero(m_data, m_capacity);
}

void DataBuffer::secureClearWithDeallocate() {
  secureClear();
  clearWithDeallocate();
}

// ---- Ownership ----

void DataBuffer::borrowData(void* p, uint32_t n) {
  freeBlock();
  forget();
  if (!p || n == 0) return;
  m_data = static_cast<uint8_t*>(p);
  m_size = m_capacity = n;
  m_borrowed = true;
}

// The caller gets a block to free itself. Borrowed bytes are copied into an own block first; if
// that fails, null is returned and the buffer stays as it was.
uint8_t* DataBuffer::releaseData(uint32_t* outCapacity) {
  if (m_borrowed && m_size == 0) forget();
  if (m_borrowed && !reallocate(m_size)) return nullptr;
  moveToFront();
  uint8_t* block = m_data;
  if (outCapacity) *outCapacity = m_capacity;
  forget();
  return block;
}

// Takes ownership of p, which must come from malloc or its kin; size must not exceed capacity, as
// nothing here checks it.
void DataBuffer::replaceData(void* p, uint32_t size, uint32_t capacity) {
  if (p != m_data) freeBlock();
  forget();
  if (!p) return;
  if (capacity == 0) return free(p);
  m_data = static_cast<uint8_t*>(p);
  m_size = size;
  m_capacity = capacity;
}

bool DataBuffer::takeData(DataBuffer& other) {
  if (this == &other) return true;
  // An empty source keeps its spare memory; only this buffer is cleared.
  if (other.m_size == 0) {
    clear();
    return true;
  }
  uint32_t size = other.m_size, capacity;
  uint8_t* block = other.releaseData(&capacity);
  if (!block) return false;
  replaceData(block, size, capacity);
  return true;
}

// Moves the other's contents here and hands it this buffer's emptied block as spare memory; the
// old contents of this buffer are dropped, not exchanged.
bool DataBuffer::swapData(DataBuffer& other) {
  if (this == &other) return true;
  uint32_t size = other.m_size, capacity = 0;
  uint8_t* block = nullptr;
  if (size && !(block = other.releaseData(&capacity))) return false;
  if (!size) other.clearWithDeallocate();
  clear();  // a borrowed block is dropped here
  other.replaceData(m_data, 0, m_capacity);
  // Without this, replaceData would free the block that the other buffer has just received.
  forget();
  replaceData(block, size, capacity);
  return true;
}

bool DataBuffer::copyFrom(const DataBuffer& other) {
  if (this == &other) return true;
  clear();
  if (other.m_size > m_capacity) {
    // Freeing first spares copying old bytes and holding two blocks at once. If the new one can't
    // be had, the buffer ends up empty.
    clearWithDeallocate();
    if (!reallocate(other.m_size)) return false;
  }
  return appendDb(other);
}

// Takes over the text's block without copying. When there is none to detach, this buffer is left
// unchanged.
bool DataBuffer::takeSb(StringBuffer& sb) {
  uint32_t size = 0, capacity = 0;
  char* block = sb.detachBufferWithCapacity(&size, &capacity);
  if (!block) return false;
  replaceData(block, size, capacity);
  return true;
}

}  // namespace tolvane
