// JsonObject and JsonArray: values as dates, in any form that TolvaneSysTime::setFromTimestampText reads.
#include "core/log/refuse.h"
#include "docs/json/cls_json_array.h"
#include "docs/json/cls_json_object.h"
#include "docs/json/json_doc.h"
#include "text/cls_date_time.h"
#include "text/cls_dt_obj.h"

namespace tolvane {

static bool readTime(const JsonValue* value, bool local, TolvaneSysTime& out, LogBase& log) {
  StringBuffer text;
  // Stops a null pointer from a failed lookup, an object, and a missing value with the same
  // message.
  if (!value || value->object() || !value->appendText(text)) return refuse("Invalid path.", log);
  if (out.setFromTimestampText(local, text.getString())) return true;
  constexpr uint32_t kLongestDate = 100;
  log.LogError("The value is no date.");
  // At most 100 of the value is logged, since a wrong path can lead to a very long text.
  log.LogDataSbMax("value", text, kLongestDate);
  return false;
}

static bool readDate(const JsonValue* value, ClsDateTime* out, LogBase& log) {
  TolvaneSysTime time;
  // The time is read into a local variable, so out changes only when the whole reading has
  // succeeded.
  if (!ClsBase::checkObjectArg(out, log) || !readTime(value, true, time, log)) return false;
  out->setFromSysTime(time);
  return true;
}

static bool readFields(const JsonValue* value, bool local, ClsDtObj* out, LogBase& log) {
  TolvaneSysTime time;
  if (!ClsBase::checkObjectArg(out, log) || !readTime(value, local, time, log)) return false;
  // The same flag serves for reading the text and for filling the fields, so both steps agree on
  // local time or UTC.
  time.toDtObj(local, *out);
  return true;
}

bool ClsJsonObject::DateOf(const XString& path, ClsDateTime* out) {
  const JsonFrame frame(*this, "DateOf");
  // The lookup may give null, which readTime turns into the error.
  return readDate(findValue(frame.node, prefixed(path.getUtf8()), frame.log), out, frame.log);
}

bool ClsJsonObject::DtOf(const XString& path, bool local, ClsDtObj* out) {
  const JsonFrame frame(*this, "DtOf");
  return readFields(findValue(frame.node, prefixed(path.getUtf8()), frame.log), local, out, frame.log);
}

bool ClsJsonArray::DateAt(int32_t index, ClsDateTime* out) {
  const JsonFrame frame(*this, "DateAt");
  // The range check comes first, so an index outside the array gives false without a message from
  // here.
  return frame.node && frame.node->has(index) && readDate(frame.node->find(index), out, frame.log);
}

bool ClsJsonArray::DtAt(int32_t index, bool local, ClsDtObj* out) {
  const JsonFrame frame(*this, "DtAt");
  return frame.node && frame.node->has(index) && readFields(frame.node->find(index), local, out, frame.log);
}

}  // namespace tolvane
