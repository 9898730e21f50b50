// The messages that an e-mail encloses, and digests.
#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "mail/message/email2.h"

namespace tolvane {

// The second type is that of messages with addresses or fields in UTF-8.
bool Email2::isMessage() const { return hasType("message/rfc822") || hasType("message/global"); }

std::vector<Email2*> Email2::getAttachedMessages() const {
  std::vector<Email2*> list;
  collectMessages(list);
  return list;
}

void Email2::collectMessages(std::vector<Email2*>& list) const {
  if (isMessage()) return list.push_back(const_cast<Email2*>(this));
  for (const Part& part : *m_parts) part->collectMessages(list);
}

std::vector<Email2*> Email2::getDigests() const {
  std::vector<Email2*> list;
  const Email2* const digest = findEnclosure(kDigest);
  if (!digest) return list;
  for (const Part& part : *digest->m_parts) {
    if (part->isMessage()) list.push_back(part.get());
  }
  return list;
}

// It has a charset, certificates and results of its own.
Email2::Part Email2::loadMessage(SystemCerts& certs, LogBase& log) const {
  const LogContextExitor context(log, "getAttachedMessage");
  const Ref<_qxEmailCommon> common(new (std::nothrow) _qxEmailCommon);
  Part email = common ? createFromMimeDb(*common, m_body->view(), true, false, certs, log) : Part();
  if (email) email->removeControlFields();  // which somebody else has written
  return email;
}

bool Email2::removeAttachedMessage(int index) {
  const std::vector<Email2*> list = getAttachedMessages();
  return size_t(index) < list.size() && extractPart(*list[size_t(index)]);
}

void Email2::removeAttachedMessages() {
  m_parts.changeIf([](std::vector<Part>& parts) {
    return std::erase_if(parts, [](const Part& part) { return part->isMessage(); }) > 0;
  });
  for (const Part& part : *m_parts) part->removeAttachedMessages();
}

}  // namespace tolvane
