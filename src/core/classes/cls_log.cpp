/*
 * Hands each entry to m_log under the object's lock and keeps an estimate of the memory the log
 * takes. Methods that write make an Entry first, which locks and counts until the method returns.
 * The estimate only grows, until Clear sets it back to 0.
 */
#include "core/classes/cls_log.h"

#include <algorithm>
#include <new>
#include <string>
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "core/string/replace.h"
#include "core/string/xstring.h"

namespace tolvane {

// A log ends its texts at a NUL.
static std::string shown(const XString& message) {
  // Built with its size, so that text after a NUL is kept: three bytes with a NUL in the middle
  // become four, with a visible `\0`.
  std::string text(message.getUtf8(), message.getSizeUtf8());
  replaceAll(text, std::string_view("\0", 1), "\\0");
  return text;
}

ClsLog* ClsLog::createNew() { return new (std::nothrow) ClsLog; }

// Holds the lock while something is written.
class ClsLog::Entry : CritSecExitor {
 public:
  // The base class locks before the body runs, so a plain load and store are enough to add; the
  // atomic serves heapBytes, which reads without the lock.
  Entry(ClsLog& log, size_t textSize) : CritSecExitor(&log) {
    constexpr int64_t kBytesBeside = 64;
    log.m_heapBytes.store(log.m_heapBytes + int64_t(textSize) + kBytesBeside, std::memory_order_relaxed);
  }
};

void ClsLog::Clear(const XString& initialTag) {
  CritSecExitor lock(this);
  m_log.setRootName(initialTag.getUtf8());
  m_log.clearLog();
  m_heapBytes = 0;
}

void ClsLog::EnterContext(const XString& tag) {
  const Entry entry(*this, tag.getSizeUtf8());
  m_log.EnterContext(tag.getUtf8());
}

void ClsLog::LeaveContext() {
  // A plain lock, as ending a part adds no text to count.
  CritSecExitor lock(this);
  m_log.LeaveContext();
}

void ClsLog::LogData(const XString& tag, const XString& message) {
  const Entry entry(*this, tag.getSizeUtf8() + message.getSizeUtf8());
  m_log.LogData(tag.getUtf8(), shown(message).c_str());
}

void ClsLog::LogDataBase64(const XString& tag, const DataBuffer& data) {
  // Three bytes make four characters: 10 bytes count as 12, leaving out the padded rest, which is
  // near enough for an estimate.
  const Entry entry(*this, data.getSize() / 3 * 4);
  m_log.LogDataBase64(tag.getUtf8(), data.getData(), data.getSize());
}

void ClsLog::LogDataHex(const XString& tag, const DataBuffer& data) {
  const Entry entry(*this, data.getSize() * size_t{2});
  m_log.LogDataHex(tag.getUtf8(), data.getData(), data.getSize());
}

void ClsLog::LogDataMax(const XString& tag, const XString& message, int32_t maxNumChars) {
  const Entry entry(*this,
                    tag.getSizeUtf8() + std::min<size_t>(message.getSizeUtf8(), size_t(std::max(maxNumChars, 0))));
  // NULs are made visible before the cut, so each takes two of the bytes allowed.
  m_log.LogDataXMax(tag.getUtf8(), XString(shown(message).c_str()), std::max(maxNumChars, 0));
}

void ClsLog::LogDateTime(const XString& tag, bool gmt) {
  const Entry entry(*this, tag.getSizeUtf8());
  m_log.LogDateTime(tag.getUtf8(), gmt);
}

void ClsLog::LogError(const XString& message) {
  const Entry entry(*this, message.getSizeUtf8());
  m_log.LogError(shown(message).c_str());
}

void ClsLog::LogInfo(const XString& message) {
  const Entry entry(*this, message.getSizeUtf8());
  m_log.LogInfo(shown(message).c_str());
}

void ClsLog::LogInt(const XString& tag, int64_t value) { LogInt64(tag, value); }

void ClsLog::LogInt64(const XString& tag, int64_t value) {
  const Entry entry(*this, tag.getSizeUtf8());
  m_log.LogDataInt64(tag.getUtf8(), value);
}

void ClsLog::LogTimestamp(const XString& tag) {
  const Entry entry(*this, tag.getSizeUtf8());
  m_log.LogTimestamp(tag.getUtf8());
}

}  // namespace tolvane
