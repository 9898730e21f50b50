// The public class DtObj: a date and a time of day that scripts read and write field by field. Nothing is checked.
// Their names are Year, Month (from 1), Day, Hour, Minute, Second and Utc; StructTmYear counts from 1900, and
// StructTmMonth from 0.
#pragma once
#include "core/call/cls_base.h"

namespace tolvane {

/// The fields of a date and time: see `QxDateTime.GetDtObj`. `Month` counts from 1, as one writes it; `StructTmMonth`
/// from 0 and `StructTmYear` from 1900, as in C.
class ClsDtObj : public ClsBase {
 public:
  static ClsDtObj* createNew();

  /// All fields as text, such as `2019 3 21 10 15 0 1`.
  bool Serialize(XString& out);
  /// Reads what `Serialize` has written.
  bool DeSerialize(const XString& text);
  bool toXString(XString& out) override { return Serialize(out); }

  int32_t m_year = 1900, m_month = 1, m_day = 1, m_hour = 0, m_minute = 0, m_second = 0;
  bool m_utc = false;

 private:
  ClsDtObj() { m_classCode = 7; }
};

}  // namespace tolvane
