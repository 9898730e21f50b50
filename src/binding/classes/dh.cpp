#include "binding/frame/wrap.h"
#include "crypto/dh/cls_dh.h"

namespace tolvane::binding {

struct JsDh : Bind<ClsDh> {
  static constexpr Row rows[] = {
      prop<&ClsDh::get_G>("G"),
      prop<&ClsDh::get_P>("P"),
      method<&ClsDh::CreateE>("CreateE"),
      method<&ClsDh::FindK>("FindK"),
      method<&ClsDh::GenPG>("GenPG"),
      method<&ClsDh::SetPG>("SetPG"),
      call<&ClsDh::UseKnownPrime>("UseKnownPrime"),
  };
};
static const Register<JsDh> registration("Dh");

}  // namespace tolvane::binding
