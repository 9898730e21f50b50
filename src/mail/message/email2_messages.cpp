// The messages that an e-mail encloses, and digests.
#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "mail/message/email2.h"

namespace tolvane {

// Visits the attached messages in their order, until one is accepted. Mixed parts and reports show their own only.
template <class Accept>
bool Email2::visitMessages(Accept& accept) const {
  if (hasType("message/rfc822")) return accept(*this);
  const bool isFlat = isMultipartMixed() || isMultipartReport();
  for (const Part& part : m_parts) {
    if (isFlat ? part->hasType("message/rfc822") && accept(*part) : part->visitMessages(accept)) return true;
  }
  return false;
}

const Email2* Email2::attachedMessagePart(int index) const {
  const Email2* found = nullptr;
  const auto accept = [&](const Email2& part) {
    if (index-- == 0) found = &part;
    return found != nullptr;
  };
  visitMessages(accept);
  return found;
}

int Email2::getNumAttachedMessages(LogBase& log) const {
  int count = 0;
  const auto accept = [&](const Email2&) {
    log.LogInfo("Found attached message.");
    ++count;
    return false;
  };
  log.LogData("contentType", getContentType());
  visitMessages(accept);
  return count;
}

// It has a charset, certificates and results of its own.
Email2::Part Email2::loadEnclosed(SystemCerts& certs, LogBase& log) const {
  const Ref<_qxEmailCommon> common(new (std::nothrow) _qxEmailCommon);
  return common ? createFromMimeDb(*common, m_body.view(), true, false, certs, log) : Part();
}

Email2::Part Email2::getAttachedMessage(int index, SystemCerts& certs, LogBase& log) const {
  const LogContextExitor context(log, "getAttachedMessage");
  const Email2* const part = attachedMessagePart(index);
  return part ? part->loadEnclosed(certs, log) : Part();
}

bool Email2::getAttachedMessageAttr(int index, const char* field, const char* attribute, StringBuffer& out) const {
  out.clear();
  const Email2* const part = attachedMessagePart(index);
  if (!part) return false;
  if (sameNoCase(field, "Content-Disposition") && sameNoCase(attribute, "filename")) {
    out.setStringSb(part->m_filename);
  } else {
    part->m_header.getFieldAttribute(field, attribute, out);
  }
  return !out.isEmpty();
}

bool Email2::removeAttachedMessage(int index) {
  if (!isMultipartMixed() && !isMultipartReport()) {
    return std::any_of(m_parts.begin(), m_parts.end(),
                       [index](const Part& part) { return part->removeAttachedMessage(index); });
  }
  for (int i = 0; i < getNumParts(); ++i) {
    if (getPart(i)->hasType("message/rfc822") && index-- == 0) return removePartAt(i) != nullptr;
  }
  return false;
}

void Email2::removeAttachedMessages() {
  if (isMultipartMixed() || isMultipartReport()) {
    const size_t removed = std::erase_if(m_parts, [](const Part& part) { return part->hasType("message/rfc822"); });
    m_modified = m_modified || removed > 0;
  }
  for (const Part& part : m_parts) part->removeAttachedMessages();
}

int Email2::getNumDigests() const {
  if (!isMultipartDigest()) return 0;
  return int(
      std::count_if(m_parts.begin(), m_parts.end(), [](const Part& part) { return part->hasType("message/rfc822"); }));
}

Email2::Part Email2::getDigest(int index, SystemCerts& certs, LogBase& log) const {
  for (int i = 0; isMultipartDigest() && index >= 0 && i < getNumParts(); ++i) {
    const Email2& part = *getPart(i);
    if (part.hasType("message/rfc822") && index-- == 0) return part.loadEnclosed(certs, log);
  }
  return {};
}

}  // namespace tolvane
