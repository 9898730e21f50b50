#include "binding/frame/wrap.h"
#include "core/classes/cls_secure_string.h"
#include "core/classes/cls_string_builder.h"

namespace tolvane::binding {

struct JsSecureString : Bind<ClsSecureString> {
  static constexpr Row rows[] = {
      prop<&ClsSecureString::get_MaintainHash, &ClsSecureString::put_MaintainHash>("MaintainHash"),
      prop<&ClsSecureString::get_ReadOnly, &ClsSecureString::put_ReadOnly>("ReadOnly"),
      method<&ClsSecureString::Access>("Access"),
      method<&ClsSecureString::Append>("Append"),
      method<&ClsSecureString::AppendSb>("AppendSb"),
      answer<&ClsSecureString::AppendSecure>("AppendSecure"),
      method<&ClsSecureString::HashVal>("HashVal"),
      method<&ClsSecureString::LoadFile>("LoadFile"),
      method<&ClsSecureString::SecStrEquals>("SecStrEquals"),
      method<&ClsSecureString::VerifyHash>("VerifyHash"),
  };
};
static const Register<JsSecureString> registration("SecureString", Log::Hidden);

}  // namespace tolvane::binding
