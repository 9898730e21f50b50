// E-mails from files and texts, with the settings that fetched ones get.
#include "mail/mailman/cls_mail_man.h"
#include "mail/message/cls_email.h"
#include "mail/message/cls_email_bundle.h"
#include "mail/message/email_filter.h"
#include "mail/mime/line_ends.h"

namespace tolvane {

ClsEmail* ClsMailMan::loaded(Ref<ClsEmail>& email, LogBase& log) const {
  if (m_resetDateOnLoad) email->getEmail2()->setDateNow(log);
  return email.release();
}

ClsEmail* ClsMailMan::LoadEml(const XString& path) {
  MethodFrame frame(*this, "LoadEml");
  auto email = Ref<ClsEmail>::adopt(ClsEmail::createNew());
  if (email && email->loadEml2(path.getUtf8(), m_autoUnwrapSecurity, *getSystemCerts(), frame.log))
    return frame.done(loaded(email, frame.log));
  frame.log.LogError("Failed to load EML file to create email object.");
  frame.log.LogDataX("filename", path);
  return frame.done<ClsEmail>(nullptr);
}

ClsEmail* ClsMailMan::LoadMime(const XString& mime) {
  MethodFrame frame(*this, "LoadMime");
  auto email = Ref<ClsEmail>::adopt(ClsEmail::createNew());
  if (email && email->setFromMimeText(mime.view(), *getSystemCerts(), frame.log))
    return frame.done(loaded(email, frame.log));
  frame.log.LogError("Failed to create email object from MIME string");
  return frame.done<ClsEmail>(nullptr);
}

ClsEmail* ClsMailMan::LoadXmlEmail(const XString& path) {
  MethodFrame frame(*this, "LoadXmlEmail");
  auto email = Ref<ClsEmail>::adopt(ClsEmail::createNew());
  if (email && email->loadEmailXml(path.getUtf8(), frame.log)) return frame.done(loaded(email, frame.log));
  frame.log.LogError("Failed to load XML email");
  frame.log.LogDataX("path", path);
  return frame.done<ClsEmail>(nullptr);
}

ClsEmail* ClsMailMan::LoadXmlEmailString(const XString& xml) {
  MethodFrame frame(*this, "LoadXmlEmailString");
  auto email = Ref<ClsEmail>::adopt(ClsEmail::createNew());
  if (email && email->setFromXmlText(xml.view(), frame.log)) return frame.done(loaded(email, frame.log));
  frame.log.LogError("Failed to load XML email");
  return frame.done<ClsEmail>(nullptr);
}

// ---- many at once ----

std::function<bool(Email2&)> ClsMailMan::acceptLoaded(LogBase& log) const {
  if (!m_filter.isEmpty()) log.LogDataX("filter", m_filter);
  return [filter = _qxExpression(m_filter.view()), takesAll = m_filter.isEmpty(), now = m_resetDateOnLoad,
          &log](Email2& email) {
    if (!takesAll && !filter.evaluate(email)) return false;
    if (now) email.setDateNow(log);
    return true;
  };
}

// Each message begins behind a line that begins with "From ". The first line of the file counts as one, whatever it is.
bool ClsMailMan::loadMbxFile(const XString& path, ClsEmailBundle& bundle, LogBase& log) {
  DataBuffer file, mime;
  if (!file.loadFileX(path, log)) return false;
  file.replaceChar(0, '\n');
  const ClsEmailBundle::Accept accept = acceptLoaded(log);
  LineReader lines(file.view());
  for (bool goesOn = lines.next(); goesOn;) {
    std::string_view message = lines.rest();
    while ((goesOn = lines.next()) && !lines.line.starts_with("From ")) {
    }
    if (goesOn) message = message.substr(0, size_t(lines.line.data() - message.data()));
    mime.clear();
    if (message.empty() || !appendWithCrlf(message, mime)) continue;
    auto email = Ref<ClsEmail>::adopt(ClsEmail::createNew());
    if (!email || !email->loadDb(mime, true, *getSystemCerts(), log) || !accept(*email->getEmail2())) continue;
    email->getEmail2()->chooseTransferEncodings(log);
    bundle.addEmailObject(std::move(email));
  }
  return true;
}

ClsEmailBundle* ClsMailMan::LoadMbx(const XString& path) {
  MethodFrame frame(*this, "LoadMbx");
  frame.log.LogDataX("mbxFilename", path);
  auto bundle = Ref<ClsEmailBundle>::adopt(ClsEmailBundle::createNew());
  if (bundle) loadMbxFile(path, *bundle, frame.log);  // a file that can't be read is an empty one
  return frame.done(bundle.release());
}

ClsEmailBundle* ClsMailMan::LoadXmlFile(const XString& path) {
  MethodFrame frame(*this, "LoadXmlFile");
  auto bundle = Ref<ClsEmailBundle>::adopt(ClsEmailBundle::createNew());
  const bool ok = bundle && bundle->loadXmlFile(path, acceptLoaded(frame.log), frame.log);
  return frame.done(ok ? bundle.release() : nullptr);
}

ClsEmailBundle* ClsMailMan::LoadXmlString(const XString& xml) {
  MethodFrame frame(*this, "LoadXmlString");
  auto bundle = Ref<ClsEmailBundle>::adopt(ClsEmailBundle::createNew());
  const bool ok = bundle && bundle->loadXmlSb(xml.view(), acceptLoaded(frame.log), frame.log);
  return frame.done(ok ? bundle.release() : nullptr);
}

}  // namespace tolvane
