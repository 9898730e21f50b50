#include "mail/bounce/cls_bounce.h"

#include <new>

#include "core/log/refuse.h"
#include "mail/bounce/bounce_check.h"
#include "mail/message/cls_email.h"

namespace tolvane {

ClsBounce* ClsBounce::createNew() { return new (std::nothrow) ClsBounce; }

void ClsBounce::get_BounceAddress(XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(m_address);
}
void ClsBounce::get_BounceData(XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(m_data);
}
int32_t ClsBounce::get_BounceType() {
  const CritSecExitor lock(this);
  return m_type;
}

bool ClsBounce::examine(ClsEmail& email, LogBase& log) {
  const CritSecExitor lock(&email);
  if (!email.getEmail2()) return refuse("Email is empty", log);
  BounceCheck check(*email.getEmail2(), *email.getSystemCerts(), log);
  m_type = check.checkEmailInner();
  m_address.setFromUtf8N(check.address().data(), check.address().size());
  m_data.setFromUtf8N(check.data().data(), check.data().size());
  log.LogDataLong("BounceType", m_type);
  log.LogDataX("BounceAddress", m_address);
  log.LogData("BounceTypeDescrip", bounceTypeDescription(m_type));
  return true;
}

bool ClsBounce::ExamineEmail(ClsEmail* email) {
  MethodFrame frame(*this, "ExamineEmail");
  return frame.done(checkObjectArg(email, frame.log) && examine(*email, frame.log));
}

bool ClsBounce::ExamineEml(const XString& path) {
  MethodFrame frame(*this, "ExamineEml");
  ClsEmail email;
  return frame.done(email.loadEml2(path.getUtf8(), true, *email.getSystemCerts(), frame.log) &&
                    examine(email, frame.log));
}

bool ClsBounce::ExamineMime(const XString& mime) {
  MethodFrame frame(*this, "ExamineMime");
  ClsEmail email;
  email.setFromMimeText2(mime.view(), frame.log);
  return frame.done(examine(email, frame.log));
}

}  // namespace tolvane
