#include "binding/frame/wrap.h"
#include "core/classes/cls_log.h"

namespace tolvane::binding {

struct JsLog : Bind<ClsLog> {
  static constexpr Row rows[] = {
      call<&ClsLog::Clear>("Clear"),
      call<&ClsLog::EnterContext>("EnterContext"),
      call<&ClsLog::LeaveContext>("LeaveContext"),
      call<&ClsLog::LogData>("LogData"),
      call<&ClsLog::LogDataBase64>("LogDataBase64"),
      call<&ClsLog::LogDataHex>("LogDataHex"),
      call<&ClsLog::LogDataMax>("LogDataMax"),
      call<&ClsLog::LogDateTime>("LogDateTime"),
      call<&ClsLog::LogError>("LogError"),
      call<&ClsLog::LogInfo>("LogInfo"),
      call<&ClsLog::LogInt>("LogInt"),
      call<&ClsLog::LogInt64>("LogInt64"),
      call<&ClsLog::LogTimestamp>("LogTimestamp"),
  };
};
static const Register<JsLog> registration("Log");

}  // namespace tolvane::binding
