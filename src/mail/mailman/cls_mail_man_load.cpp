// E-mails from files and texts, with the settings that fetched ones get.
#include <algorithm>
#include <cstring>

#include "core/string/finder.h"
#include "core/string/text_view.h"
#include "io/data_source.h"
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

namespace {

// The messages of a mailbox file, which may be larger than the memory. Each begins behind a line that begins with
// "From "; the first line of the file counts as one, whatever it is.
class MailboxFile {
 public:
  bool open(const XString& path, LogBase& log) { return m_file.openDataSourceFile(path, log); }

  bool next(std::string_view& message, LogBase& log) {
    m_text.remove_prefix(m_next);
    size_t end = m_text.npos;
    for (size_t searched = 0; (end = findSeparator(searched)) == m_text.npos;) {
      searched = std::max<size_t>(m_text.size(), kSeparator.size()) - kSeparator.size();
      if (!readMore(log)) break;
    }
    m_next = std::min(end, m_text.size());
    LineReader lines(m_text.substr(0, m_next));
    if (!lines.next()) return false;
    message = lines.rest();
    return true;
  }

 private:
  static constexpr std::string_view kSeparator = "From ";

  size_t findSeparator(size_t from) const {
    size_t at = std::max<size_t>(from, 1);
    while ((at = findText(m_text, kSeparator, at)) != m_text.npos && !breaksLine(m_text[at - 1])) ++at;
    return at;
  }

  bool readMore(LogBase& log) {  // at least as much as there is, so that a long message is searched once
    constexpr size_t kPiece = 1 << 20;
    constexpr size_t kMost = 1 << 30;
    const uint32_t before = uint32_t(m_text.size()), wanted = uint32_t(std::clamp(m_text.size(), kPiece, kMost));
    if (before) std::memmove(m_buffer.getData(), m_text.data(), before);
    m_buffer.shorten(m_buffer.getSize() - before);
    _qxIoParams io;
    bool atEnd = false;
    uint32_t numRead = 0;
    uint8_t* const space = m_buffer.getAppendPtr(wanted);
    if (space && m_file.readSource(space, wanted, numRead, atEnd, io, MaxWait::hours(), log)) {
      std::replace(space, space + numRead, uint8_t(0), uint8_t('\n'));
      m_buffer.addToSize(numRead);
    }
    m_text = m_buffer.view();
    return numRead > 0;
  }

  FileDataSource m_file;
  DataBuffer m_buffer;
  std::string_view m_text;  // of it, from the last message on
  size_t m_next = 0;        // where the one behind it begins
};

}  // namespace

bool ClsMailMan::loadMbxFile(const XString& path, ClsEmailBundle& bundle, LogBase& log) {
  MailboxFile file;
  if (!file.open(path, log)) return false;
  const ClsEmailBundle::Accept accept =
      m_filter.isEmpty() && !m_resetDateOnLoad ? ClsEmailBundle::Accept() : acceptLoaded(log);
  bundle.setSystemCerts(getSystemCerts());
  for (std::string_view message; file.next(message, log);) {
    DataBuffer mime;
    if (!message.empty() && appendWithCrlf(message, mime)) bundle.addFromFile(mime, accept, log);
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
