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

ClsMailMan::Filter::Filter(const XString& text, LogBase& log) : takesAll(trimmedView(text.view()).empty()), expression(text.view()) {
  if (!takesAll) log.LogDataX("filter", text);
  if (!isReadable()) log.LogError("The filter can't be read. Its values stand in double quotes.");
}

bool ClsMailMan::Filter::accepts(ClsEmail& email) const {
  const CritSecExitor lock(&email);
  return accepts(*email.getEmail2());
}

std::function<bool(Email2&)> ClsMailMan::acceptLoaded(const Filter& filter, LogBase& log) const {
  return [filter, now = m_resetDateOnLoad, &log](Email2& email) {
    if (!filter.accepts(email)) return false;
    if (now) email.setDateNow(log);
    return true;
  };
}

namespace {

// The messages of a mailbox file, which may be larger than the memory. Each begins behind a line such as
// "From joe@x.test Thu Mar 21 10:15:00 2019", with an empty line in front. The first line of the file counts as one,
// whatever it is.
class MailboxFile {
 public:
  bool open(const XString& path, LogBase& log) { return m_file.openDataSourceFile(path, log); }

  bool next(std::string_view& message, LogBase& log) {
    m_text.remove_prefix(m_next);
    size_t end = m_text.npos;
    while (endByLength() > m_text.size() && readMore(log)) continue;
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
  static constexpr size_t kLongestHeader = 1 << 16;

  size_t findSeparator(size_t from) const {
    size_t at = std::max<size_t>({from, 1, behindLength()});
    while ((at = findText(m_text, kSeparator, at)) != m_text.npos && !isSeparator(at)) ++at;
    return at;
  }

  // Many texts have lines that begin so, and not all programs mark them.
  bool isSeparator(size_t at) const {
    if (!breaksLine(m_text[at - 1])) return false;
    const std::string_view before = m_text.substr(0, at);
    const size_t lineEnd = before.ends_with("\r\n") ? 2 : 1;
    if (before.size() > lineEnd && !breaksLine(before[before.size() - lineEnd - 1])) return false;
    const std::string_view line = m_text.substr(at, m_text.find_first_of("\r\n", at) - at);
    // The sender, then the day of the week, and the month or the day.
    for (const std::string_view day : {" Mon", " Tue", " Wed", " Thu", " Fri", " Sat", " Sun"}) {
      const size_t found = line.find(day, kSeparator.size());
      if (found == line.npos) continue;
      const std::string_view date =
          trimmedView(line.substr(found + day.size() + (line.substr(found + day.size(), 1) == ",")));
      constexpr std::string_view kMonths = "Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec";
      return date.size() > 3 && (isAsciiDigit(date[0]) || kMonths.find(date.substr(0, 3)) != kMonths.npos);
    }
    return false;
  }

  // Some programs say how long a message is: where that ends, or 0.
  size_t endByLength() const {
    const std::string_view text = m_text.substr(0, kLongestHeader), header = text.substr(0, findBlankLine(text));
    const size_t field = header.size() == text.size() ? header.npos : findNoCase(header, "\nContent-Length:");
    if (field == header.npos) return 0;
    const int64_t length = StringBuffer(header.substr(field + 16, 20)).int64Value();
    size_t end = header.size();
    for (int i = 0; i < 2; ++i) end += lineEndLength(m_text.substr(end));
    return length > 0 && length < int64_t{1} << 30 ? end + size_t(length) : 0;
  }

  // What stands before it is text, if it is true.
  size_t behindLength() const {
    const size_t end = endByLength();
    if (end == 0 || end > m_text.size()) return 0;
    const size_t next = m_text.find_first_not_of("\r\n", end);
    if (next == m_text.npos) return m_text.size();
    return m_text.substr(next, kSeparator.size()) == kSeparator ? next : 0;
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

// Programs put a ">" in front of lines that would begin another message, and of those that have one already.
bool appendWithoutMarks(std::string_view message, DataBuffer& mime) {
  for (size_t at = 0; (at = findText(message, ">From ", at)) != message.npos;) {
    const size_t line = message.find_last_not_of('>', at) + 1;
    if (line == 0 || !breaksLine(message[line - 1])) {
      ++at;
      continue;
    }
    if (!appendWithCrlf(message.substr(0, line), mime)) return false;
    message.remove_prefix(line + 1);
    at -= line;
  }
  return appendWithCrlf(message, mime);
}

}  // namespace

bool ClsMailMan::loadMbxFile(const XString& path, ClsEmailBundle& bundle, LogBase& log) {
  MailboxFile file;
  if (!file.open(path, log)) return false;
  const ClsEmailBundle::Accept accept =
      m_filter.isEmpty() && !m_resetDateOnLoad ? ClsEmailBundle::Accept() : acceptLoaded(Filter(m_filter, log), log);
  bundle.setSystemCerts(getSystemCerts());
  for (std::string_view message; file.next(message, log);) {
    DataBuffer mime;
    if (message.empty() || !appendWithoutMarks(message, mime)) continue;
    if (mime.view().ends_with("\r\n\r\n")) mime.shorten(2);  // the empty line behind a message belongs to the file
    bundle.addFromFile(mime, accept, log);
  }
  return true;
}

ClsEmailBundle* ClsMailMan::LoadMbx(const XString& path) {
  MethodFrame frame(*this, "LoadMbx");
  frame.log.LogDataX("mbxFilename", path);
  auto bundle = Ref<ClsEmailBundle>::adopt(ClsEmailBundle::createNew());
  if (!Filter(m_filter, frame.log).isReadable()) return frame.done<ClsEmailBundle>(nullptr);
  if (!bundle || !loadMbxFile(path, *bundle, frame.log)) return frame.done<ClsEmailBundle>(nullptr);
  return frame.done(bundle.release());
}

ClsEmailBundle* ClsMailMan::LoadXmlFile(const XString& path) {
  MethodFrame frame(*this, "LoadXmlFile");
  auto bundle = Ref<ClsEmailBundle>::adopt(ClsEmailBundle::createNew());
  const Filter filter(m_filter, frame.log);
  const bool ok =
      bundle && filter.isReadable() && bundle->loadXmlFile(path, acceptLoaded(filter, frame.log), frame.log);
  return frame.done(ok ? bundle.release() : nullptr);
}

ClsEmailBundle* ClsMailMan::LoadXmlString(const XString& xml) {
  MethodFrame frame(*this, "LoadXmlString");
  auto bundle = Ref<ClsEmailBundle>::adopt(ClsEmailBundle::createNew());
  const Filter filter(m_filter, frame.log);
  const bool ok =
      bundle && filter.isReadable() && bundle->loadXmlSb(xml.view(), acceptLoaded(filter, frame.log), frame.log);
  return frame.done(ok ? bundle.release() : nullptr);
}

}  // namespace tolvane
