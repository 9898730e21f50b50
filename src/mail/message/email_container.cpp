#include "mail/message/email_container.h"

#include <algorithm>

#include "core/string/text_view.h"
#include "mail/mime/line_ends.h"

namespace tolvane {

void _clsEmailContainer::clear() {
  m_mime.clearWithDeallocate();
  m_isText = m_isReceived = false;
  m_fields.clear();
  m_bcc.clear();
  m_email = m_headerEmail = {};
}

void _clsEmailContainer::setMimeText(StringBuffer& text) {
  clear();
  m_mime.takeSb(text);
  m_isText = true;
}

void _clsEmailContainer::setReceived(DataBuffer& mime, ClientFields fields) {
  clear();
  m_mime.takeData(mime);
  m_fields = std::move(fields);
  m_isReceived = true;
}

void _clsEmailContainer::setEmailObject(Ref<ClsEmail> email) {
  clear();
  m_email = std::move(email);
}

void _clsEmailContainer::setBccAddresses(ClsEmail& email) {
  const CritSecExitor lock(&email);
  m_bcc.clear();
  const Email2* const content = email.getEmail2();
  for (int i = 0; content && i < content->getNumRecipients(Email2::kBcc); ++i) {
    const _qxEmailAddress& mailbox = *content->getRecipient(Email2::kBcc, i);
    if (!mailbox.m_address.isEmpty()) m_bcc.emplace_back(mailbox.m_friendlyName.view(), mailbox.m_address.view());
  }
}

Ref<ClsEmail> _clsEmailContainer::make(const DataBuffer& mime, bool unwrap, SystemCerts& certs, LogBase& log) const {
  auto made = Ref<ClsEmail>::adopt(ClsEmail::createNew());
  if (!made) return made;
  const CritSecExitor lock(made.get());
  if (!mime.isEmpty() && !made->setFromMimeBytes(mime, m_isText ? "utf-8" : nullptr, unwrap, certs, log)) return {};
  Email2* const email = made->getEmail2();
  if (!email) return {};
  LogNull quiet;
  if (m_isReceived) email->removeControlFields();
  for (const auto& [name, value] : m_fields) email->setHeaderField(name.c_str(), value.c_str(), false, quiet);
  for (const auto& [name, address] : m_bcc) {
    email->addRecipient(Email2::kBcc, name.c_str(), address.c_str(), quiet);
  }
  return made;
}

static size_t endOfHeader(std::string_view mime) { return std::min(findBlankLine(mime), findBlankCrLine(mime)); }

Ref<ClsEmail> _clsEmailContainer::getFromEmailContainer(SystemCerts& certs, LogBase& log) {
  if (m_email) return m_email;
  const LogContextExitor context(log, "getFromEmailContainer");
  const size_t end = endOfHeader(m_mime.view());
  const bool hasBody = end != std::string_view::npos && !trimmedView(m_mime.view().substr(end)).empty();
  const Ref<ClsEmail> made = make(m_mime, hasBody, certs, log);
  if (made) setEmailObject(made);
  return made;
}

Ref<ClsEmail> _clsEmailContainer::getHeaderOrFullEmail(SystemCerts& certs, LogBase& log) {
  if (m_email || m_headerEmail) return m_email ? m_email : m_headerEmail;
  const size_t end = endOfHeader(m_mime.view());
  if (end == std::string_view::npos) return getFromEmailContainer(certs, log);
  DataBuffer header;
  if (!header.append(m_mime.view().substr(0, end)) || !header.append("\r\n\r\n")) return {};
  return m_headerEmail = make(header, false, certs, log);
}

}  // namespace tolvane
