#include "core/classes/cls_log.h"

#include <algorithm>
#include <new>

#include "core/bytes/data_buffer.h"
#include "core/string/xstring.h"

namespace tolvane {

ClsLog* ClsLog::createNew() { return new (std::nothrow) ClsLog; }

void ClsLog::Clear(const XString& initialTag) {
  CritSecExitor lock(this);
  m_log.setRootName(initialTag.getUtf8());
  m_log.clearLog();
}

void ClsLog::EnterContext(const XString& tag) {
  CritSecExitor lock(this);
  m_log.EnterContext(tag.getUtf8());
}

void ClsLog::LeaveContext() {
  CritSecExitor lock(this);
  m_log.LeaveContext();
}

void ClsLog::LogData(const XString& tag, const XString& message) {
  CritSecExitor lock(this);
  m_log.LogData(tag.getUtf8(), message.getUtf8());
}

void ClsLog::LogDataBase64(const XString& tag, const DataBuffer& data) {
  CritSecExitor lock(this);
  m_log.LogDataBase64(tag.getUtf8(), data.getData(), data.getSize());
}

void ClsLog::LogDataHex(const XString& tag, const DataBuffer& data) {
  CritSecExitor lock(this);
  m_log.LogDataHex(tag.getUtf8(), data.getData(), data.getSize());
}

void ClsLog::LogDataMax(const XString& tag, const XString& message, int32_t maxNumChars) {
  CritSecExitor lock(this);
  m_log.LogDataXMax(tag.getUtf8(), message, std::max(maxNumChars, 0));
}

void ClsLog::LogDateTime(const XString& tag, bool gmt) {
  CritSecExitor lock(this);
  m_log.LogDateTime(tag.getUtf8(), gmt);
}

void ClsLog::LogError(const XString& message) {
  CritSecExitor lock(this);
  m_log.LogError(message.getUtf8());
}

void ClsLog::LogInfo(const XString& message) {
  CritSecExitor lock(this);
  m_log.LogInfo(message.getUtf8());
}

void ClsLog::LogInt(const XString& tag, int32_t value) {
  CritSecExitor lock(this);
  m_log.LogDataLong(tag.getUtf8(), value);
}

void ClsLog::LogInt64(const XString& tag, int64_t value) {
  CritSecExitor lock(this);
  m_log.LogDataInt64(tag.getUtf8(), value);
}

void ClsLog::LogTimestamp(const XString& tag) {
  CritSecExitor lock(this);
  m_log.LogTimestamp(tag.getUtf8());
}

}  // namespace tolvane
