#include "text/cls_dt_obj.h"

#include <algorithm>
#include <new>

#include "core/string/format.h"
#include "core/string/xstring.h"
#include "text/sys_time.h"

namespace tolvane {

static constexpr char kTextForm[] = "%d %d %d %d %d %d %d";

ClsDtObj* ClsDtObj::createNew() { return new (std::nothrow) ClsDtObj; }

bool ClsDtObj::Serialize(XString& out) {
  m_year = std::clamp(m_year, 1, 9999);
  m_month = std::clamp(m_month, 1, 12);
  m_day = std::clamp(m_day, 1, 31);
  m_hour = std::clamp(m_hour, 0, 23);
  m_minute = std::clamp(m_minute, 0, 59);
  m_second = std::clamp(m_second, 0, 59);
  const int32_t utc = m_utc;
  char text[32];
  safeSprintf7(text, sizeof text, kTextForm, &m_year, &m_month, &m_day, &m_hour, &m_minute, &m_second, &utc);
  return out.setFromUtf8(text);
}

bool ClsDtObj::DeSerialize(const XString& text) {
  int32_t utc = 0, read[7];
  int32_t* const fields[] = {&m_year, &m_month, &m_day, &m_hour, &m_minute, &m_second, &utc};
  const int count =
      safeSscanf7(text.getUtf8(), kTextForm, read, read + 1, read + 2, read + 3, read + 4, read + 5, read + 6);
  for (int i = 0; i < count; ++i) *fields[i] = read[i];
  m_utc = utc != 0;
  return count == std::ssize(fields);
}

void TolvaneSysTime::toDtObj(bool local, ClsDtObj& out) const {
  TolvaneSysTime time = *this;
  time.toForm(local);
  out.m_year = time.year;
  out.m_month = time.month;
  out.m_day = time.day;
  out.m_hour = time.hour;
  out.m_minute = time.minute;
  out.m_second = time.second;
  out.m_utc = !local;
}

}  // namespace tolvane
