/*
 * Holds one moment in `m_time` and sets, shifts or gives it in many date formats. Setters replace
 * the moment, arithmetic changes it, and comparisons go through UTC Unix seconds, so that local
 * time does not enter into them. Several readers first bring the shared value itself into local or
 * UTC form, under the lock, so no method may assume which form an earlier call has left.
 */
#include "text/cls_date_time.h"

#include <algorithm>
#include <new>

#include "core/call/light_frame.h"
#include "core/object/ref.h"
#include "core/string/xstring.h"
#include "platform/system.h"
#include "text/cls_dt_obj.h"
#include "text/date_parser.h"

namespace tolvane {

// A new object holds the current time, so it can be read before anything is set.
ClsDateTime::ClsDateTime() {
  m_classCode = 6;
  m_time.getCurrentGmt();
}

ClsDateTime* ClsDateTime::createNew() { return new (std::nothrow) ClsDateTime; }

// Null when there is no memory, as with `createNew`. No lock is needed, because nobody else knows
// the object yet.
ClsDateTime* ClsDateTime::createFrom(const TolvaneSysTime& time) {
  ClsDateTime* object = createNew();
  if (object) object->m_time = time;
  return object;
}

void ClsDateTime::setFromSysTime(const TolvaneSysTime& time) {
  CritSecExitor lock(this);
  m_time = time;
}

// ---- reading ----

int32_t ClsDateTime::get_IsDst() {
  CritSecExitor lock(this);
  return m_time.isDst();
}

int32_t ClsDateTime::get_UtcOffset() {
  CritSecExitor lock(this);
  return m_time.getUtcOffsetSeconds();
}

bool ClsDateTime::GetAsDateTime(bool local, TolvaneSysTime& out) {
  CritSecExitor lock(this);
  out = m_time;
  // Converts the caller's copy, so unlike in `GetAsDosDate` the stored form stays as it was.
  out.toForm(local);
  return true;
}

// Goes through whole seconds, so the result is a multiple of 10,000,000 ticks and any fraction is
// dropped.
int64_t ClsDateTime::GetAsDateTimeTicks(bool local) { return UnixTimeRec{GetAsUnixTime64(local)}.toDotNetTicks(); }

int32_t ClsDateTime::GetAsDosDate(bool local) {
  CritSecExitor lock(this);
  m_time.toForm(local);
  uint16_t date, time;
  m_time.toDosDateTime(false, date, time);
  // The date fills the upper 16 bits, the time the lower: 2024-03-15 12:30:00 is 0x586F and
  // 0x63C0, together 0x586F63C0. From 2044 on the top bit is set and the result is negative;
  // `SetFromDosDate` takes the same bits unsigned.
  return static_cast<int32_t>(uint32_t{date} << 16 | time);
}

bool ClsDateTime::GetAsIso8601(const XString& format, bool local, XString& out) {
  CritSecExitor lock(this);
  m_time.toForm(local);
  out.clear();
  DateParser::appendFormatted(m_time, format.view(), out.getUtf8Sb_rw());
  return true;
}

double ClsDateTime::GetAsOleDate(bool local) {
  CritSecExitor lock(this);
  return m_time.getAsOleDate(local);
}

bool ClsDateTime::GetAsRfc822(bool local, XString& out) {
  CritSecExitor lock(this);
  m_time.toForm(local);
  m_time.toRfc822Sb(out.getUtf8Sb_rw());
  return true;
}

bool ClsDateTime::GetAsTimestamp(bool local, XString& out) {
  CritSecExitor lock(this);
  DateParser::getTimestamp(m_time, local, false, out.getUtf8Sb_rw());
  return true;
}

int64_t ClsDateTime::GetAsUnixTime64(bool local) {
  CritSecExitor lock(this);
  const int64_t seconds = m_time.toUnixTime64();
  // The local count is shifted by the zone and is no true Unix time, so comparisons in this class
  // ask for the UTC one.
  return local ? unixUtcToLocalSeconds(seconds) : seconds;
}

bool ClsDateTime::GetAsUnixTimeStr(bool local, XString& out) {
  out.clear();
  return out.appendInt64(GetAsUnixTime64(local));
}

// The caller owns the new object, which is null when there is no memory; `Serialize` adopts it to
// have it released.
ClsDtObj* ClsDateTime::GetDtObj(bool local) {
  CritSecExitor lock(this);
  m_time.toForm(local);
  ClsDtObj* fields = ClsDtObj::createNew();
  if (fields) m_time.toDtObj(local, *fields);
  return fields;
}

bool ClsDateTime::Serialize(XString& out) {
  const auto fields = Ref<ClsDtObj>::adopt(GetDtObj(false));
  return fields && fields->Serialize(out);
}

// ---- setting ----

bool ClsDateTime::SetFromCurrentSystemTime() {
  CritSecExitor lock(this);
  m_time.getCurrentGmt();
  return true;
}

bool ClsDateTime::SetFromDateTime(bool local, const TolvaneSysTime& time) {
  CritSecExitor lock(this);
  m_time = time;
  m_time.toForm(local);
  return true;
}

bool ClsDateTime::SetFromDateTimeTicks(bool local, int64_t ticks) {
  UnixTimeRec time;
  time.setFromTicks(ticks);
  return SetFromUnixTime64(local, time.seconds);
}

bool ClsDateTime::SetFromDosDate(bool local, uint32_t dateAndTime) {
  const uint32_t day = dateAndTime >> 16 & 31, month = dateAndTime >> 21 & 15;
  // Refused before `m_time` changes, so a value of 0, which has neither day nor month, leaves the
  // old time in place. Four bits could hold months up to 15.
  if (day == 0 || month == 0 || month > 12) return false;
  CritSecExitor lock(this);
  m_time.setFromDosDateTime(uint16_t(dateAndTime >> 16), uint16_t(dateAndTime));
  // DOS fields carry no zone, so `local` merely labels them. `toForm` would convert them instead.
  m_time.isLocal = local;
  return true;
}

bool ClsDateTime::SetFromDtObj(ClsDtObj* fields) {
  CritSecExitor lock(this);
  m_time.setFromFields(!fields->m_utc, fields->m_year, fields->m_month, fields->m_day, fields->m_hour, fields->m_minute,
                       fields->m_second);
  return true;
}

bool ClsDateTime::SetFromNtpTime(uint32_t seconds) {
  // 70 years with 17 leap days: 25,567 days of 86,400 seconds. The unsigned subtraction wraps, so
  // a count of 0 gives 2,085,978,496, which lies in February 2036.
  constexpr uint32_t kSecondsFrom1900 = 2'208'988'800;
  return SetFromUnixTime(false, seconds - kSecondsFrom1900);
}

bool ClsDateTime::SetFromOleDate(bool local, double date) {
  CritSecExitor lock(this);
  return m_time.setFromOleDate(local, date);
}

bool ClsDateTime::SetFromRfc822(const XString& text) {
  MethodFrame frame(*this, "SetFromRfc822");
  frame.quiet();
  // Cleared before parsing, so the earlier time is gone even when the text is refused.
  m_time.clear();
  if (m_time.setFromRfc822(text.getUtf8(), frame.log)) return true;
  frame.log.LogDataX("dateText", text);
  return false;
}

bool ClsDateTime::SetFromTimestamp(const XString& text) {
  LightFrame frame(*this, "SetFromTimestamp");
  StringBuffer stamp(text.view());
  stamp.trimWhitespace();
  m_time.clear();
  // Thirteen characters such as "240315123000Z". The test for "-" and ":" keeps ISO texts of the
  // same length out, and digits that do not parse still get their chance with the ISO parser.
  const bool likeUtcTime =
      stamp.getSize() == std::strlen("YYMMDDhhmmssZ") && stamp.view().ends_with('Z') && !stamp.containsAnyOf("-:");
  if (likeUtcTime && DateParser::parseUtcTimeDigits(stamp.getString(), 1971, m_time)) return true;
  int error = 0;
  if (DateParser::parseIso8601(stamp.getString(), m_time, &error)) return true;
  frame.log.LogError(error == DateParser::kIsoNoDate    ? "The timestamp has no date."
                     : error == DateParser::kIsoBadZone ? "The timestamp has an invalid time zone."
                                                        : "The timestamp has no time of day.");
  frame.log.LogDataX("timestamp", text);
  return false;
}

bool ClsDateTime::SetFromUnixTime64(bool local, int64_t seconds) {
  CritSecExitor lock(this);
  m_time.setFromUnixTime64(local, seconds);
  return true;
}

bool ClsDateTime::DeSerialize(const XString& text) {
  const auto fields = Ref<ClsDtObj>::adopt(ClsDtObj::createNew());
  // The text is parsed into a separate object first, so a bad one leaves `m_time` unchanged.
  return fields && fields->DeSerialize(text) && SetFromDtObj(fields.get());
}

// ---- arithmetic ----

bool ClsDateTime::AddDays(int32_t n) {
  CritSecExitor lock(this);
  return m_time.addDays(n);
}

bool ClsDateTime::AddSeconds(int64_t n) {
  constexpr int64_t kMost = 1'000'000'000'000;  // from any year to any other
  CritSecExitor lock(this);
  if (n != 0)  // also back beyond 1970
    m_time.setFromUnixTime64(false, m_time.toUnixTime64() + std::clamp(n, -kMost, kMost));
  return true;
}

// Positive when this object is the later one. The two locks are taken one after the other and not
// together, so two threads comparing the same pair crosswise cannot block each other.
int64_t ClsDateTime::DiffSeconds(ClsDateTime* other) { return GetAsUnixTime64(false) - other->GetAsUnixTime64(false); }

// Takes singular or plural in any case: 2 with " Days " gives 172,800. An unknown unit counts as
// seconds.
static int64_t secondsOf(int64_t n, const XString& units) {
  StringBuffer unit(units.view());
  unit.trimWhitespace();
  unit.toLowerCase();
  if (unit.lastChar() == 's') unit.shorten(1);
  if (unit.equals("minute")) return n * kSecondsPerMinute;
  if (unit.equals("hour")) return n * kSecondsPerHour;
  return unit.equals("day") ? n * kSecondsPerDay : n;
}

bool ClsDateTime::ExpiresWithin(int32_t n, const XString& units) {
  // The limit itself counts, and so does a time already past: at 1000, a time of 1060 expires
  // within 1 minute.
  return currentUnixTime() + secondsOf(n, units) >= GetAsUnixTime64(false);
}

bool ClsDateTime::OlderThan(int32_t n, const XString& units) {
  // Here the limit does not count: at 1000, a time of 940 is not yet older than 1 minute, but 939
  // is.
  return currentUnixTime() - secondsOf(n, units) > GetAsUnixTime64(false);
}

}  // namespace tolvane
