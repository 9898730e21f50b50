/*
 * Appends bytes at the end of one buffer and reads them from a position that moves forward, so
 * that reading rarely has to move memory. The position stays within the buffer's size, which keeps
 * the subtraction for the unread size from wrapping. Methods call one another with the lock held,
 * so it has to be re-entrant.
 */
#include "core/bytes/data_buffer_view.h"

#include <string.h>

namespace tolvane {

bool DataBufferView::append(const void* p, size_t n) {
  CritSecExitor lock(this);
  return m_data.append(p, n);
}

bool DataBufferView::appendDb(const DataBuffer& db) { return append(db.getData(), db.getSize()); }

const uint8_t* DataBufferView::getViewData() {
  CritSecExitor lock(this);
  return m_data.getDataAt(m_readPos);
}

uint32_t DataBufferView::getViewSize() {
  CritSecExitor lock(this);
  return m_data.getSize() - m_readPos;
}

void DataBufferView::addToViewIdx(uint32_t n) {
  CritSecExitor lock(this);
  if (n >= m_data.getSize() - m_readPos) return clear();
  m_readPos += n;
  optimizeView();
}

bool DataBufferView::takeNBytesP(uint32_t n, void* out) {
  CritSecExitor lock(this);
  if (!out || n > getViewSize()) return false;
  if (n) memcpy(out, getViewData(), n);
  addToViewIdx(n);
  return true;
}

void DataBufferView::clear() {
  CritSecExitor lock(this);
  m_data.clear();
  m_readPos = 0;
}

void DataBufferView::optimizeView() {
  CritSecExitor lock(this);
  const uint32_t size = m_data.getSize();
  if (m_readPos >= size) return clear();
  const uint32_t worthIt = size <= 20000 ? UINT32_MAX : size <= 200000 ? 19900 : size <= 2000000 ? 199000 : 1990000;
  // Both limits count: of 300000 bytes, more than 199000 must be read, though half is 150000.
  if (m_readPos <= worthIt || m_readPos < size / 2) return;  // or a long queue is moved over and over
  m_data.removeHead(m_readPos);
  m_readPos = 0;
}

bool DataBuffer::appendView(DataBufferView& view) {
  // Held across both calls, so that pointer and size belong together.
  CritSecExitor lock(&view);
  return append(view.getViewData(), view.getViewSize());
}

}  // namespace tolvane
