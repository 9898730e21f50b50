// The public class Log: a script writes a log of its own and reads it as text, XML or HTML. The log grows until Clear.
#pragma once
#include "core/call/cls_base.h"

namespace tolvane {

/// Writes a log of your own, in the form of `LastErrorText`.
class ClsLog : public ClsBase {
 public:
  static ClsLog* createNew();

  /// Begins a new log.
  void Clear(const XString& initialTag);
  /// What follows belongs to a part with this name.
  void EnterContext(const XString& tag);
  /// Ends the part.
  void LeaveContext();
  /// Writes a name and a text.
  void LogData(const XString& tag, const XString& message);
  /// Writes a name and bytes in base64.
  void LogDataBase64(const XString& tag, const DataBuffer& data);
  /// Writes a name and bytes in hex.
  void LogDataHex(const XString& tag, const DataBuffer& data);
  /// Writes a name and at most so many bytes of a text in UTF-8.
  void LogDataMax(const XString& tag, const XString& message, int32_t maxNumChars);
  /// Writes a name and the time now, in UTC if you like.
  void LogDateTime(const XString& tag, bool gmt);
  /// Writes an error.
  void LogError(const XString& message);
  /// Writes a line.
  void LogInfo(const XString& message);
  /// Writes a name and a number.
  void LogInt(const XString& tag, int64_t value);
  /// Writes a name and a number.
  void LogInt64(const XString& tag, int64_t value);
  /// Writes a name and the time now, with milliseconds.
  void LogTimestamp(const XString& tag);

  int64_t heapBytes() const override { return m_heapBytes; }

 private:
  class Entry;
  std::atomic<int64_t> m_heapBytes{0};  // an estimate: what the texts of all entries take
};

}  // namespace tolvane
