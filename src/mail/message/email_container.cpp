/*
 * Holds one message as raw bytes and parses it on demand, either the header alone or the whole.
 * Both getters go through make, which treats bytes from a file differently from those of a server.
 * A finished e-mail replaces the bytes and the header's e-mail, and later calls return that
 * object.
 */
#include "mail/message/email_container.h"

#include <algorithm>
#include <new>

#include "core/string/text_view.h"
#include "mail/mime/line_ends.h"

namespace tolvane {

std::string mailAccount(std::string_view user, std::string_view host, uint32_t port,
                        std::initializer_list<uint32_t> ownPorts) {
  std::string account = std::string(user) + "@";
  for (const char c : trimmedView(host)) account += asciiLower(c);
  const bool isOwn = std::find(ownPorts.begin(), ownPorts.end(), port) != ownPorts.end();
  return isOwn ? account : account + ":" + std::to_string(port);
}

void _clsEmailContainer::clear() {
  m_mime.clearWithDeallocate();
  m_isFromFile = false;
  m_fields.clear();
  m_email = m_headerEmail = {};
}

void _clsEmailContainer::setReceived(DataBuffer& mime, ClientFields fields) {
  clear();
  m_mime.takeData(mime);
  m_fields = std::move(fields);
}

void _clsEmailContainer::setFromFile(DataBuffer& mime) {
  clear();
  m_mime.takeData(mime);
  m_isFromFile = true;
}

void _clsEmailContainer::setEmailObject(Ref<ClsEmail> email) {
  // The parameter holds a reference of its own, so clear can't destroy the e-mail even if it is
  // the one held already.
  clear();
  m_email = std::move(email);
}

Ref<ClsEmail> _clsEmailContainer::make(const DataBuffer& mime, bool unwrap, SystemCerts& certs, LogBase& log) const {
  if (m_isFromFile) {
    const Ref<_qxEmailCommon> common(new (std::nothrow) _qxEmailCommon);
    if (!common) return {};
    const std::string_view bytes = withoutUtf8Mark(mime.view());
    Email2::Part email = Email2::createFromMimeDb(*common, bytes, unwrap, false, certs, log);
    return Ref<ClsEmail>::adopt(ClsEmail::createNewFromEmail2(std::move(email)));
  }
  auto made = Ref<ClsEmail>::adopt(mime.isEmpty() ? ClsEmail::createNew()
                                                  : ClsEmail::createFromMimeBytes(mime, nullptr, unwrap, certs, log));
  if (!made || !made->getEmail2()) return {};
  Email2& email = *made->getEmail2();
  LogNull quiet;
  // The removal comes first, so that it can't take away the fields added behind it.
  email.removeControlFields();
  m_fields.forEach([&](const char* name, const char* value) { email.addHeaderField(name, value, false, quiet); });
  return made;
}

int64_t _clsEmailContainer::heapBytes() const {
  int64_t size = m_mime.getSize();
  for (const Ref<ClsEmail>& email : {m_email, m_headerEmail}) size += email ? email->heapBytes() : 0;
  return size;
}

// How long the header is, with the empty line behind it; 0 for a text without one.
static size_t headerLength(std::string_view mime) {
  // npos is the largest value, so min picks whichever blank line was found, or the earlier of two.
  // In "A: b\r\n\r\nHi" the end moves from 4 over two line ends to 8.
  size_t end = std::min(findBlankLine(mime), findBlankCrLine(mime));
  if (end == mime.npos) return 0;
  for (int i = 0; i < 2; ++i) end += lineEndLength(mime.substr(end));
  return end;
}

Ref<ClsEmail> _clsEmailContainer::getFromEmailContainer(SystemCerts& certs, LogBase& log) {
  if (m_email) return m_email;
  const LogContextExitor context(log, "getFromEmailContainer");
  // A text without a blank line has header length 0 and so counts as having a body; a bare header
  // doesn't.
  const bool hasBody = headerLength(m_mime.view()) < m_mime.getSize();
  const Ref<ClsEmail> made = make(m_mime, hasBody, certs, log);
  // After a failure the bytes stay, and the next call tries again.
  if (made) setEmailObject(made);
  return made;
}

Ref<ClsEmail> _clsEmailContainer::getHeaderOrFullEmail(SystemCerts& certs, LogBase& log) {
  if (m_email || m_headerEmail) return m_email ? m_email : m_headerEmail;
  const size_t length = headerLength(m_mime.view());
  // Without a separate body a header e-mail would save nothing, so the full one is made and kept.
  if (length == 0 || length == m_mime.getSize()) return getFromEmailContainer(certs, log);
  DataBuffer header;
  // The header points into m_mime, which must stay unchanged until make returns.
  header.borrowData(m_mime.getData(), uint32_t(length));
  return m_headerEmail = make(header, false, certs, log);
}

}  // namespace tolvane
