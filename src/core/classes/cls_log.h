// The public class Log: a script writes a log of its own and reads it as text, XML or HTML. The log grows until Clear.
#pragma once
#include "core/call/cls_base.h"

namespace tolvane {

class ClsLog : public ClsBase {
 public:
  static ClsLog* createNew();

  void Clear(const XString& initialTag);  // the new log's outermost context
  void EnterContext(const XString& tag);
  void LeaveContext();
  void LogData(const XString& tag, const XString& message);
  void LogDataBase64(const XString& tag, const DataBuffer& data);
  void LogDataHex(const XString& tag, const DataBuffer& data);
  void LogDataMax(const XString& tag, const XString& message, int32_t maxNumChars);
  void LogDateTime(const XString& tag, bool gmt);
  void LogError(const XString& message);
  void LogInfo(const XString& message);
  void LogInt(const XString& tag, int32_t value);
  void LogInt64(const XString& tag, int64_t value);
  void LogTimestamp(const XString& tag);
};

}  // namespace tolvane
