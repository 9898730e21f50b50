#include "mail/message/cls_email.h"

#include <new>

#include "core/log/log_base.h"

namespace tolvane {

namespace {

Email2::Part emptyEmail() {
  LogNull quiet;
  const Ref<_qxEmailCommon> common(new (std::nothrow) _qxEmailCommon);
  return common ? Email2::createNewEmail(*common, quiet) : Email2::Part();
}

}  // namespace

ClsEmail::ClsEmail() : ClsEmail(Email2::Part()) {}

ClsEmail::ClsEmail(Email2::Part email) : m_email(email ? std::move(email) : emptyEmail()) {
  m_classCode = kClassCode;
  m_replacePatterns.ownsObjects = true;
  const SizeNote size(*this);
}

ClsEmail::~ClsEmail() = default;

ClsEmail* ClsEmail::createNew() { return new (std::nothrow) ClsEmail; }

ClsEmail* ClsEmail::createNewFromEmail2(Email2::Part email) {
  return email ? new (std::nothrow) ClsEmail(std::move(email)) : nullptr;
}

void ClsEmail::Clear() {
  const CritSecExitor lock(this);
  const SizeNote size(*this);
  m_email = emptyEmail();
}

bool ClsEmail::take(Email2::Part email) {
  if (!email) return false;
  const SizeNote size(*this);
  if (m_email) email->copyWishesFrom(m_email.view());
  m_email = std::move(email);
  return true;
}

bool ClsEmail::checkEmail(LogBase& log) {
  if (!m_email) log.LogError("No internal email object");
  return bool(m_email);
}

bool ClsEmail::toXString(XString& out) {
  const CritSecExitor lock(this);
  LogNull quiet;
  DataBuffer mime;
  return getMimeText(mime, MailForm::Text, quiet) && convertFromCharset(mime, out, quiet);
}

}  // namespace tolvane
