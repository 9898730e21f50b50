#include "binding/frame/wrap.h"
#include "core/classes/cls_global.h"

namespace tolvane::binding {

struct JsGlobal : Bind<ClsGlobal> {
  static constexpr Row rows[] = {
      prop<&ClsGlobal::get_AnsiCodePage, &ClsGlobal::put_AnsiCodePage>("AnsiCodePage"),
      prop<&ClsGlobal::get_DefaultNtlmVersion, &ClsGlobal::put_DefaultNtlmVersion>("DefaultNtlmVersion"),
      prop<&ClsGlobal::get_DefaultUtf8, &ClsGlobal::put_DefaultUtf8>("DefaultUtf8"),
      prop<&ClsGlobal::get_DnsTimeToLive, &ClsGlobal::put_DnsTimeToLive>("DnsTimeToLive"),
      prop<&ClsGlobal::get_EnableDnsCaching, &ClsGlobal::put_EnableDnsCaching>("EnableDnsCaching"),
      prop<&ClsGlobal::get_MaxThreads, &ClsGlobal::put_MaxThreads>("MaxThreads"),
      prop<&ClsGlobal::get_PreferIpv6, &ClsGlobal::put_PreferIpv6>("PreferIpv6"),
      prop<&ClsGlobal::get_ThreadPoolLogPath, &ClsGlobal::put_ThreadPoolLogPath>("ThreadPoolLogPath"),
      prop<&ClsGlobal::get_UsePkcsConstructedEncoding, &ClsGlobal::put_UsePkcsConstructedEncoding>(
          "UsePkcsConstructedEncoding"),
      method<&ClsGlobal::DnsClearCache>("DnsClearCache"),
      method<&ClsGlobal::FinalizeThreadPool>("FinalizeThreadPool"),
      method<&ClsGlobal::ThreadPoolLogLine>("ThreadPoolLogLine"),
  };
};
static const Register<JsGlobal> registration("Global");

}  // namespace tolvane::binding
