#include "binding/frame/wrap.h"
#include "text/cls_dt_obj.h"

namespace tolvane::binding {

// A field, counted from `origin`.
template <int32_t ClsDtObj::*field, uint32_t origin>
static int32_t getField(ClsDtObj& date) {
  return static_cast<int32_t>(date.*field - origin);
}
template <int32_t ClsDtObj::*field, uint32_t origin>
static void putField(ClsDtObj& date, int32_t value) {
  date.*field = static_cast<int32_t>(value + origin);
}
template <int32_t ClsDtObj::*field, uint32_t origin = 0>
static constexpr Row number(const char* name) {
  return Bind<ClsDtObj>::prop<getField<field, origin>, putField<field, origin>>(name);
}

static bool getUtc(ClsDtObj& date) { return date.m_utc; }
static void putUtc(ClsDtObj& date, bool utc) { date.m_utc = utc; }

struct JsDtObj : Bind<ClsDtObj> {
  static constexpr Row rows[] = {
      number<&ClsDtObj::m_day>("Day"),
      number<&ClsDtObj::m_hour>("Hour"),
      number<&ClsDtObj::m_minute>("Minute"),
      number<&ClsDtObj::m_month>("Month"),
      number<&ClsDtObj::m_second>("Second"),
      number<&ClsDtObj::m_month, 1>("StructTmMonth"),
      number<&ClsDtObj::m_year, 1900>("StructTmYear"),
      prop<getUtc, putUtc>("Utc"),
      number<&ClsDtObj::m_year>("Year"),
      call<&ClsDtObj::DeSerialize>("DeSerialize"),
      method<&ClsDtObj::Serialize>("Serialize"),
  };
};
static const Register<JsDtObj> registration("DtObj");

}  // namespace tolvane::binding
