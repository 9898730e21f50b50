#include "binding/frame/wrap.h"
#include "mail/bounce/cls_bounce.h"
#include "mail/message/cls_email.h"

namespace tolvane::binding {

struct JsBounce : Bind<ClsBounce> {
  static constexpr Row rows[] = {
      prop<&ClsBounce::get_BounceAddress>("BounceAddress"), prop<&ClsBounce::get_BounceData>("BounceData"),
      prop<&ClsBounce::get_BounceType>("BounceType"),       method<&ClsBounce::ExamineEmail>("ExamineEmail"),
      method<&ClsBounce::ExamineEml>("ExamineEml"),         method<&ClsBounce::ExamineMime>("ExamineMime"),
  };
};
static const Register<JsBounce> registration("Bounce");

}  // namespace tolvane::binding
