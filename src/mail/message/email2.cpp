// The tree of an e-mail: its parts, the enclosures among them, and what they have in common.
#include "mail/message/email2.h"

#include <algorithm>
#include <new>

#include "core/log/log_base.h"
#include "core/string/text_view.h"

namespace tolvane {

// Each field is assigned by name. A new field of the common data must be added here or in
// copyWishesFrom, or copies silently lack it.
void _qxEmailCommon::copyCommonFrom(const _qxEmailCommon& other) {
  copyWishesFrom(other);
  m_charset.copyFrom(other.m_charset);
  m_pop3MessageNumber = other.m_pop3MessageNumber;
  m_pop3Account = other.m_pop3Account;
  m_receivedSecure = other.m_receivedSecure;
  m_signaturesValid = other.m_signaturesValid;
  m_decrypted = other.m_decrypted;
  m_numPartsSigned = other.m_numPartsSigned;
  m_numPartsEncrypted = other.m_numPartsEncrypted;
  m_signerCerts = other.m_signerCerts;
  m_decryptCerts = other.m_decryptCerts;
  m_choseFileDistList = other.m_choseFileDistList;
}

void _qxEmailCommon::forgetHowItCame() {
  m_receivedSecure = m_signaturesValid = m_decrypted = false;
  m_numPartsSigned = m_numPartsEncrypted = 0;
  m_signerCerts.clear();
  m_decryptCerts.clear();
}

void _qxEmailCommon::copyWishesFrom(const _qxEmailCommon& other) {
  m_preferredCharset.setStringSb(other.m_preferredCharset);
  m_overwriteExisting = other.m_overwriteExisting;
  m_signingCert = other.m_signingCert;
  m_encryptCerts = other.m_encryptCerts;
}

Email2::Email2(_qxEmailCommon& common) : m_common(&common) {
  for (ReadValue<ExtPtrArray>* list : {&m_to, &m_cc, &m_bcc}) list->read().ownsObjects = true;
  m_header.m_control.m_emailHeader = true;
}

Email2::~Email2() = default;

// Null when memory is short, which callers have to check. Only the date is set here; the header
// fields of a new message are added by createNewEmail.
Email2::Part Email2::createNewPart(_qxEmailCommon& common) {
  Part part(new (std::nothrow) Email2(common));
  if (part) part->m_date.getCurrentGmt();
  return part;
}

Email2::Part Email2::createNewEmail(_qxEmailCommon& common, LogBase& log) {
  Part email(new (std::nothrow) Email2(common));
  if (!email) return email;
  email->m_header.addField("MIME-Version", "1.0", false, log);
  email->setDateNow(log);
  email->generateMessageId(log);
  email->setContentType({.type = "text/plain"}, log);
  email->setTransferEncoding("7bit", log);
  email->m_header.addField("X-Priority", "3 (Normal)", false, log);
  return email;
}

uint32_t Email2::getAllocatedSize() {
  // Adds in 64 bits and caps at UINT32_MAX, so a huge tree does not wrap to a small number. The
  // size of this object itself is not counted; the call one level up adds sizeof(Email2) for it.
  uint64_t size = m_body.read().getAllocatedSize() + uint64_t(m_header.getNumFields()) * sizeof(MimeField);
  for (const Part& part : *m_parts) size += sizeof(Email2) + part->getAllocatedSize();
  return uint32_t(std::min<uint64_t>(size, UINT32_MAX));
}

// ---- What came in exact bytes ----

bool Email2::isModified() const {
  return m_to.isChanged() || m_cc.isChanged() || m_bcc.isChanged() || m_header.changes().ofOthers() ||
         isContentModified();
}

bool Email2::isContentModified() const {
  // A part counts with isModified and not isContentModified, as its header lies within the content
  // of this one. A changed recipient of an enclosed mail therefore marks the content of all that
  // encloses it, while a changed recipient of this mail shows in isModified alone.
  return m_body.isChanged() || m_parts.isChanged() || m_header.changes().ofContent() ||
         std::any_of(m_parts->begin(), m_parts->end(), [](const Part& part) { return part->isModified(); });
}

void Email2::settle(ReceivedText received) {
  // Each part must be asked before it is settled, as settling clears the flags. A part with
  // changed content loses its received text, the others keep theirs.
  for (const Part& part : *m_parts) part->settle(part->isContentModified() ? ReceivedText() : part->m_received);
  m_received = std::move(received);
  m_body.setChanged(false);
  m_parts.setChanged(false);
  for (ReadValue<ExtPtrArray>* list : {&m_to, &m_cc, &m_bcc}) list->setChanged(false);
  m_header.setChanges({});
}

// ---- Parts ----

Email2* Email2::getPart(int index) const {
  // A negative index turns into a huge size_t, so the one comparison covers both ends: -1 gives
  // null.
  return size_t(index) < m_parts->size() ? (*m_parts)[size_t(index)].get() : nullptr;
}

void Email2::insertPart(Part part, int index) {
  if (!part) return;
  if (isMultipart() && m_parts->empty() && !m_body->isEmpty()) {  // too much to be split, it stays whole
    LogNull quiet;
    convertToMultipartX(std::string(getContentType()).c_str(), quiet);
  }
  std::vector<Part>& parts = m_parts.change();
  // With 3 parts, index 1 puts the new one second, and -1 or 9 puts it last.
  const size_t at = index < 0 ? parts.size() : std::min(size_t(index), parts.size());
  parts.insert(parts.begin() + ptrdiff_t(at), std::move(part));
}

Email2::Part Email2::removePartAt(int index) {
  Part part;
  if (!getPart(index)) return part;
  std::vector<Part>& parts = m_parts.change();
  part = std::move(parts[size_t(index)]);
  parts.erase(parts.begin() + index);
  return part;
}

Email2::Part Email2::replacePartAt(int index, Part part) {
  // An empty result means that nothing was replaced. The part handed in is then destroyed.
  if (!getPart(index) || !part) return {};
  std::swap(m_parts.change()[size_t(index)], part);
  return part;
}

void Email2::deleteAllParts() { m_parts.change().clear(); }

// Compares addresses, own parts first and then those below. An enclosure stays even if it loses
// its last part. The caller owns the result, and dropping it deletes the part.
Email2::Part Email2::extractPart(const Email2& wanted) {
  const auto own =
      std::find_if(m_parts->begin(), m_parts->end(), [&](const Part& part) { return part.get() == &wanted; });
  if (own != m_parts->end()) return removePartAt(int(own - m_parts->begin()));
  for (const Part& part : *m_parts) {
    if (Part found = part->extractPart(wanted)) return found;
  }
  return {};
}

Email2::Part Email2::extractFile(const Email2& wanted) {
  if (&wanted != this) return extractPart(wanted);
  LogNull quiet;
  // A message can't be taken from its own list. When it is itself the file, its content first
  // becomes a part of a multipart/mixed, and that part is handed out. Afterwards wanted still
  // refers to the message and not to the result.
  convertToMultipartX("multipart/mixed", quiet);
  return removePartAt(0);
}

void Email2::swapParts(Email2& a, Email2& b) { a.m_parts.change().swap(b.m_parts.change()); }

void Email2::swapContentTypes(Email2& a, Email2& b, LogBase& log) {
  _qxContentType type;
  type.copyFrom(a.m_contentType);
  a.m_contentType.copyFrom(b.m_contentType);
  b.m_contentType.copyFrom(type);
  // Only the parsed types were swapped. Without this step the header fields would keep the old
  // ones.
  for (Email2* part : {&a, &b}) part->refreshContentTypeHeader(log);
}

// ---- Searching ----

bool Email2::hasType(std::string_view type) const { return sameNoCase(m_contentType.m_contentType.view(), type); }
bool Email2::typeBeginsWith(std::string_view start) const {
  return beginsNoCase(m_contentType.m_contentType.view(), start);
}
bool Email2::typeContains(std::string_view part) const {
  return findNoCase(m_contentType.m_contentType.view(), part) != std::string_view::npos;
}

bool Email2::isMultipart() const { return typeBeginsWith("multipart"); }

// A kind that nobody knows is read as a mixed one.
bool Email2::isMultipartMixedLike() const {
  return isMultipart() && !isMultipartAlternative() && !isMultipartRelated() && !isMultipartSigned() &&
         !isMultipartReport() && !isMultipartDigest() && !isMultipartFax();
}

bool Email2::isEnclosure(EnclosureKind kind) const {
  switch (kind) {
    case kMixed:
      return isMultipartMixed();
    case kAlternative:
      return isMultipartAlternative();
    case kRelated:
      return isMultipartRelated();
    case kDigest:
      return isMultipartDigest();
    case kReport:
      return isMultipartReport();
  }
  return false;
}

Email2* Email2::findEnclosure(EnclosureKind kind, Position* position) const {
  Position ignored;
  if (!position) position = &ignored;
  *position = {};
  return findEnclosureFrom(kind, 0, *position);
}

// The parts of a part come before those below them.
Email2* Email2::findEnclosureFrom(EnclosureKind kind, int depth, Position& position) const {
  // Enclosures down to depth 4 are found: at depth 3 the own parts are still tested, at depth 4
  // the search turns back.
  constexpr int kDeepest = 3;
  Email2* const self = const_cast<Email2*>(this);
  position.depth = depth;
  if (isEnclosure(kind)) return self;
  if (depth > kDeepest) return nullptr;
  for (size_t i = 0; i < m_parts->size(); ++i) {
    if (!(*m_parts)[i]->isEnclosure(kind)) continue;
    position = {self, int(i), depth + 1};
    return (*m_parts)[i].get();
  }
  for (const Part& part : *m_parts) {
    if (part->m_parts->empty()) continue;
    if (Email2* found = part->findEnclosureFrom(kind, depth + 1, position)) return found;
  }
  return nullptr;
}

Email2* Email2::findPartByContentType(std::string_view type) const {
  if (hasType(type)) return const_cast<Email2*>(this);
  for (const Part& part : *m_parts) {
    if (Email2* found = part->findPartByContentType(type)) return found;
  }
  return nullptr;
}

Email2* Email2::getFirstHtmlLeaf() const {
  const Email2* part = this;
  // Follows the first part of each enclosure, so HTML in a later place is not found unless an
  // alternative is met on the way. From a mixed part that begins with a related one that begins
  // with HTML, two steps lead to the HTML.
  for (; part->isMultipart() && !part->m_parts->empty(); part = part->m_parts->front().get()) {
    if (part->isMultipartAlternative()) return part->getHtmlAlternative();
  }
  // A named HTML part in first place is taken for a file and not for the body, unless it is the
  // whole message.
  return part->hasType("text/html") && (part == this || !part->isNamedFile()) ? const_cast<Email2*>(part) : nullptr;
}

}  // namespace tolvane
