// E-mails from files and texts, with the settings that fetched ones get.
#include "core/log/refuse.h"
#include "mail/mailman/cls_mail_man.h"
#include "mail/message/cls_email.h"

namespace tolvane {

ClsEmail* ClsMailMan::LoadEml(const XString& path) {
  MethodFrame frame(*this, "LoadEml");
  auto email = Ref<ClsEmail>::adopt(ClsEmail::createNew());
  if (email && email->loadEml2(path.getUtf8(), m_autoUnwrapSecurity, *getSystemCerts(), frame.log))
    return frame.done(email.release());
  frame.log.LogError("Failed to load EML file to create email object.");
  frame.log.LogDataX("filename", path);
  return frame.done<ClsEmail>(nullptr);
}

Ref<ClsEmail> ClsMailMan::loadMime2(std::string_view mime, LogBase& log) {
  const LogContextExitor context(log, "loadMime2");
  auto email = Ref<ClsEmail>::adopt(ClsEmail::createNew());
  if (!email || !email->setFromMimeText(mime, *getSystemCerts(), log)) {
    log.LogError("Failed to create email object from MIME string");
    return {};
  }
  if (m_resetDateOnLoad) email->getEmail2()->setDateNow(log);
  return email;
}

ClsEmail* ClsMailMan::LoadMime(const XString& mime) {
  MethodFrame frame(*this, "LoadMime");
  return frame.done(loadMime2(mime.view(), frame.log).release());
}

ClsEmail* ClsMailMan::LoadXmlEmail(const XString& path) {
  MethodFrame frame(*this, "LoadXmlEmail");
  auto email = Ref<ClsEmail>::adopt(ClsEmail::createNew());
  if (email && email->loadEmailXml(path.getUtf8(), frame.log)) return frame.done(email.release());
  frame.log.LogError("Failed to load XML email");
  frame.log.LogDataX("path", path);
  return frame.done<ClsEmail>(nullptr);
}

ClsEmail* ClsMailMan::LoadXmlEmailString(const XString& xml) {
  MethodFrame frame(*this, "LoadXmlEmailString");
  auto email = Ref<ClsEmail>::adopt(ClsEmail::createNew());
  if (email && email->setFromXmlText(xml.view(), frame.log)) return frame.done(email.release());
  frame.log.LogError("Failed to load XML email");
  return frame.done<ClsEmail>(nullptr);
}

}  // namespace tolvane
