// The public class QxDateTime: one point in time, now to begin with, in every form that the module knows.
// `local` chooses between local clocks and UTC. A number that is set as local is a reading of local clocks.
#pragma once
#include "core/call/cls_base.h"
#include "text/sys_time.h"

namespace tolvane {

class ClsDtObj;

/// A point in time, in all forms that others want. `local` means local time, else UTC.
class ClsDateTime : public ClsBase {
 public:
  static ClsDateTime* createNew();
  static ClsDateTime* createFrom(const TolvaneSysTime& time);

  /// 1 when daylight saving time holds, 0 when not, -1 when it is not known.
  int32_t get_IsDst();
  /// Seconds by which local time is ahead of UTC.
  int32_t get_UtcOffset();

  /// The time as a `Date`.
  bool GetAsDateTime(bool local, TolvaneSysTime& out);
  /// The time as ticks of 100 ns since the year 1.
  int64_t GetAsDateTimeTicks(bool local);
  /// The time as a number of DOS, with the date in its upper half.
  int32_t GetAsDosDate(bool local);
  /// The time in a format such as `YYYY-MM-DDThh:mm:ssTZD`.
  bool GetAsIso8601(const XString& format, bool local, XString& out);
  /// The time as days since 30 December 1899.
  double GetAsOleDate(bool local);
  /// The time as in e-mails, such as `Thu, 21 Mar 2019 10:15:00 GMT`.
  bool GetAsRfc822(bool local, XString& out);
  /// The time such as `2019-03-21T10:15:00Z`.
  bool GetAsTimestamp(bool local, XString& out);
  /// Seconds since 1970.
  int64_t GetAsUnixTime(bool local) { return GetAsUnixTime64(local); }
  /// Seconds since 1970.
  int64_t GetAsUnixTime64(bool local);
  /// Seconds since 1970, as text.
  bool GetAsUnixTimeStr(bool local, XString& out);
  /// Year, month and the other fields.
  ClsDtObj* GetDtObj(bool local);
  /// The time as text, for `DeSerialize`.
  bool Serialize(XString& out);

  /// Sets the time to now.
  bool SetFromCurrentSystemTime();
  /// Sets the time from a `Date`.
  bool SetFromDateTime(bool local, const TolvaneSysTime& time);
  /// Sets the time from ticks of 100 ns since the year 1.
  bool SetFromDateTimeTicks(bool local, int64_t ticks);
  /// Sets the time from a number of DOS, with the date in its upper half.
  bool SetFromDosDate(bool local, uint32_t dateAndTime);
  /// Sets the time from year, month and the other fields.
  bool SetFromDtObj(ClsDtObj* fields);
  /// Sets the time from seconds since 1900.
  bool SetFromNtpTime(uint32_t seconds);
  /// Sets the time from days since 30 December 1899.
  bool SetFromOleDate(bool local, double date);
  /// Sets the time from a text as in e-mails, such as `Thu, 21 Mar 2019 10:15:00 GMT`.
  bool SetFromRfc822(const XString& text);
  /// Sets the time from a text such as `2019-03-21T10:15:00Z`. Without a zone it is UTC; a date alone is refused.
  bool SetFromTimestamp(const XString& text);
  /// Sets the time from seconds since 1970.
  bool SetFromUnixTime(bool local, uint32_t seconds) { return SetFromUnixTime64(local, seconds); }
  /// Sets the time from seconds since 1970.
  bool SetFromUnixTime64(bool local, int64_t seconds);
  /// Reads what `Serialize` has written. Any other text changes nothing.
  bool DeSerialize(const XString& text);

  /// Adds days, or takes them off.
  bool AddDays(int32_t n);
  /// Adds seconds, or takes them off.
  bool AddSeconds(int64_t n);
  /// Seconds from the other time to this one.
  int64_t DiffSeconds(ClsDateTime* other);
  // The units are minutes, hours, days, or else seconds.
  /// Whether this time comes within so many `minutes`, `hours`, `days` or `seconds` from now.
  bool ExpiresWithin(int32_t n, const XString& units);
  /// Whether this time is more than so many `minutes`, `hours`, `days` or `seconds` ago.
  bool OlderThan(int32_t n, const XString& units);

  bool toXString(XString& out) override { return GetAsTimestamp(true, out); }

  // For other classes. Only the first takes the lock.
  void setFromSysTime(const TolvaneSysTime& time);
  TolvaneSysTime& getSysTime() { return m_time; }
  bool setFromTimestampText(bool local, const char* text) { return m_time.setFromTimestampText(local, text); }

 private:
  ClsDateTime();

  TolvaneSysTime m_time;
};

}  // namespace tolvane
