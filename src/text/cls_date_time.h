// The public class QxDateTime: one point in time, now to begin with, in every form that the module knows.
// `local` chooses between local clocks and UTC. A number that is set as local is a reading of local clocks.
#pragma once
#include "core/call/cls_base.h"
#include "text/sys_time.h"

namespace tolvane {

class ClsDtObj;

class ClsDateTime : public ClsBase {
 public:
  static ClsDateTime* createNew();
  static ClsDateTime* createFrom(const TolvaneSysTime& time);

  int32_t get_IsDst();      // 1, 0, or -1 when it is not known
  int32_t get_UtcOffset();  // seconds east of UTC

  bool GetAsDateTime(bool local, TolvaneSysTime& out);                 // a Date
  int64_t GetAsDateTimeTicks(bool local);                              // 100 ns since the year 1
  int32_t GetAsDosDate(bool local);                                    // the date in the upper half
  bool GetAsIso8601(const XString& format, bool local, XString& out);  // such as "YYYY-MM-DDThh:mm:ssTZD"
  double GetAsOleDate(bool local);
  bool GetAsRfc822(bool local, XString& out);     // "Thu, 21 Mar 2019 10:15:00 GMT"
  bool GetAsTimestamp(bool local, XString& out);  // "2019-03-21T10:15:00Z"
  int32_t GetAsUnixTime(bool local) { return static_cast<int32_t>(GetAsUnixTime64(local)); }
  int64_t GetAsUnixTime64(bool local);
  bool GetAsUnixTimeStr(bool local, XString& out);
  ClsDtObj* GetDtObj(bool local);
  bool Serialize(XString& out);

  bool SetFromCurrentSystemTime();
  bool SetFromDateTime(bool local, const TolvaneSysTime& time);
  bool SetFromDateTimeTicks(bool local, int64_t ticks);
  bool SetFromDosDate(bool local, uint32_t dateAndTime);
  bool SetFromDtObj(ClsDtObj* fields);
  bool SetFromNtpTime(uint32_t seconds);
  bool SetFromOleDate(bool local, double date);
  bool SetFromRfc822(const XString& text);
  bool SetFromTimestamp(const XString& text);  // after a failure the old value is gone
  bool SetFromUnixTime(bool local, uint32_t seconds) { return SetFromUnixTime64(local, seconds); }
  bool SetFromUnixTime64(bool local, int64_t seconds);
  bool DeSerialize(const XString& text);

  bool AddDays(int32_t n);
  bool AddSeconds(int32_t n);
  int32_t DiffSeconds(ClsDateTime* other);  // 0 when it does not fit
  // The units are minutes, hours, days, or else seconds.
  bool ExpiresWithin(int32_t n, const XString& units);
  bool OlderThan(int32_t n, const XString& units);

  bool toXString(XString& out) override { return GetAsTimestamp(true, out); }

  // For other classes. Only the first takes the lock.
  void setFromSysTime(const TolvaneSysTime& time);
  TolvaneSysTime& getSysTime() { return m_time; }
  void getUnixTimeRec(UnixTimeRec& out) const { m_time.toUnixTimeRec(out); }
  bool setFromTimestampText(bool local, const char* text) { return m_time.setFromTimestampText(local, text); }

 private:
  ClsDateTime();

  TolvaneSysTime m_time;
};

}  // namespace tolvane
