// Companions of the byte buffer: a queue of bytes between two threads, and a list of byte ranges.
#pragma once
#include <cstdint>

#include "core/bytes/data_buffer.h"
#include "core/object/locks.h"

namespace tolvane {

// One thread appends, another consumes from the front; every operation holds the queue's own lock.
class DataBufferView : public TolvaneCritSec {
 public:
  bool append(const void* p, size_t n);
  bool appendDb(const DataBuffer& db);
  const uint8_t* getViewData();  // the first unread byte, or null. Valid until the next append or read
  uint32_t getViewSize();
  void addToViewIdx(uint32_t n);  // marks n bytes as read
  bool takeNBytesP(uint32_t n, void* out);
  void clear();
  void optimizeView();  // drops what was read, once it is worth the move

 private:
  DataBuffer m_data;
  uint32_t m_readPos = 0;
};

}  // namespace tolvane
