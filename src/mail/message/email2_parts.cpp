// Which part of an e-mail is what: its bodies, its attachments, and the items that the HTML body shows.
#include <algorithm>
#include <deque>
#include <unordered_set>

#include "core/lists/text_map.h"
#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "mail/message/email2.h"

namespace tolvane {

namespace {

bool same(const StringBuffer& text, std::string_view wanted) { return sameNoCase(text.view(), wanted); }

bool endsNoCase(std::string_view text, std::string_view end) {
  return text.size() >= end.size() && sameNoCase(text.substr(text.size() - end.size()), end);
}

}  // namespace

// ---- Kinds ----

void Email2::logAttachmentReason(const char* reason, LogBase& log) const {
  if (!log.m_verboseLogging) return;
  const LogContextExitor context(log, "attachmentReason");
  log.LogData("contentType", getContentType());
  const std::pair<const char*, std::string_view> details[] = {{"subject", getSubject()},
                                                              {"from", m_from.m_address.view()},
                                                              {"disposition", m_disposition.view()},
                                                              {"filename", m_filename.view()},
                                                              {"name", m_contentType.m_name.view()}};
  for (const auto& [tag, value] : details) {
    if (!value.empty()) log.LogDataSb(tag, StringBuffer(value));
  }
  log.LogInfo(reason);
}

// Archived pages are attached as messages.
bool Email2::isAttachedPage() const {
  return same(m_disposition, "attachment") && endsNoCase(m_filename.view(), ".mht");
}

// A text that was attached, or added for the page. It is no body, although it may have come first.
bool Email2::isNamedFile() const {
  return m_keepsCharset && !(m_contentType.m_name.isEmpty() && m_filename.isEmpty() && m_contentId.isEmpty());
}

bool Email2::isEmailAttachment(bool inMixed, LogBase& log) const {
  const LogContextExitor context(log, "isEmailAttachment", log.m_verboseLogging);
  const auto decide = [&](bool isAttachment, const char* reason) {
    logAttachmentReason(reason, log);
    return isAttachment;
  };
  const std::string_view name = m_contentType.m_name.view();
  const bool isAttached = same(m_disposition, "attachment");
  if (isMultipart()) return decide(false, "No (multipart enclosure)");
  if (isMessage()) {
    return isAttachedPage() ? decide(true, "Yes (MHT)") : decide(false, "No (message/rfc822)");
  }
  if (typeContains("pkcs7-signature")) {
    return isAttached ? decide(true, "Yes (pkcs7-signature AND disposition=attachment)")
                      : decide(false, "No (pkcs7-signature)");
  }
  if (isAttached) return decide(true, "Yes (disposition=attachment)");
  if (typeBeginsWith("application/")) return decide(true, "Yes (content-type=application)");
  const bool isInline = same(m_disposition, "inline");
  if (!m_filename.isEmpty()) return decide(true, isInline ? "Yes, inline AND has filename" : "Yes, has filename");
  if (inMixed && (typeBeginsWith("image/") || typeBeginsWith("audio/") || typeBeginsWith("video/"))) {
    return decide(true, "Yes, under multipart-mixed AND image/application/audio/video");
  }
  if (isInline) {
    if (typeBeginsWith("image/") && typeContains("-tiff")) return decide(true, "Yes, image/*-tiff");
    return decide(false, "No, inline AND no filename");
  }
  if (inMixed && hasType("text/plain") &&
      m_header.hasFieldMatching("Content-Class", "*content-classes:message*", false)) {
    return decide(true, "Yes, because of Content-Class header.");
  }
  if (!name.empty() && (same(m_transferEncoding, "base64") || (inMixed && isNamedFile()))) {
    return decide(true, "Yes, has name attribute and base64 encoding, or is a file beside the text.");
  }
  if (endsNoCase(name, ".pem") || endsNoCase(name, ".pmi") || endsNoCase(name, ".gtr")) {
    return decide(true, "Yes, special name file suffixes: pem, pmi, gtr");
  }
  return decide(false, "No, attachment is not indicated.");
}

bool Email2::isStrictAttachment() const {
  if (isMultipart() || isMessage()) return false;
  if (!typeBeginsWith("application/")) return same(m_disposition, "attachment");
  const std::string_view name = m_contentType.m_name.view();
  return name.find('?') == name.npos || name.find('&') == name.npos;
}

bool Email2::isAttachmentLike() const {
  if (isMultipart()) return false;
  if (isMessage()) return isAttachedPage();
  const std::string_view name = m_contentType.m_name.view();
  return same(m_disposition, "attachment") || (!name.empty() && same(m_transferEncoding, "base64")) ||
         endsNoCase(name, ".pem") || hasType("application/edifact") || hasType("application/smil");
}

// ---- Attachments ----

std::vector<Email2*> Email2::getAttachments(LogBase& log) const {
  std::vector<Email2*> list;
  collectAttachments(isMultipartMixedLike(), list, log);
  // What is shown as the text isn't attached, whatever name it has.
  const Email2 *const text = getPlainTextAlternative(), *const html = getHtmlAlternative();
  std::erase_if(list, [=](const Email2* part) { return part == text || part == html; });
  return list;
}

void Email2::collectAttachments(bool inMixed, std::vector<Email2*>& list, LogBase& log) const {
  if (!isMultipart() && isEmailAttachment(inMixed, log)) {
    list.push_back(const_cast<Email2*>(this));
    return;
  }
  const bool isMixed = isMultipartMixedLike(), isRelated = isMultipartRelated(), isFax = isMultipartFax();
  bool wasBodyPassed = false;
  for (const Part& part : *m_parts) {
    const bool holdsBodies = part->isMultipartAlternative() || part->isMultipartRelated();
    if (isMixed && wasBodyPassed && !part->isMultipart() && !part->isMessage()) {
      part->logAttachmentReason("Yes (follows multipart/mixed)", log);
      list.push_back(part.get());
      continue;
    }
    wasBodyPassed = wasBodyPassed || holdsBodies;
    if (isMixed && part->isEmailAttachment(true, log)) {
      list.push_back(part.get());
    } else if ((isRelated || isFax) && part->isStrictAttachment()) {
      part->logAttachmentReason("Yes (multipart related/fax AND strict attachment)", log);
      list.push_back(part.get());
    } else if (isMixed
                   ? holdsBodies || part->isMultipartFax() || part->isMultipartMixedLike() || part->isMultipartSigned()
                   : isMultipartAlternative() || isMultipartSigned() ||
                         (isRelated && (part->isMultipartMixedLike() || part->isMultipartSigned()))) {
      part->collectAttachments(isMixed, list, log);
    }
  }
}

std::vector<Email2*> Email2::separateAttachments() {
  LogNull quiet;
  const std::vector<Email2*> list = getAttachments(quiet);
  if (list.empty() || list.front() != this) return list;
  makeRoomForText(quiet);
  return getAttachments(quiet);
}

void Email2::dropAttachments() {
  LogNull quiet;
  const std::vector<Email2*> list = separateAttachments();
  const std::unordered_set<const Email2*> dropped(list.begin(), list.end());
  // What a list adds below the text is counted, but stays.
  dropWhere([&](const Email2& part) {
    return dropped.contains(&part) && !part.typeContains("-signature") && part.isEmailAttachment(true, quiet);
  });
}

// An enclosure that has lost all its parts goes too.
bool Email2::dropWhere(const std::function<bool(const Email2&)>& test) {
  const auto isDropped = [&](const Part& part) {
    return test(*part) || (part->dropWhere(test) && part->isMultipart() && part->m_parts->empty());
  };
  return m_parts.changeIf([&](std::vector<Part>& parts) { return std::erase_if(parts, isDropped) > 0; });
}

// A message without any part is an empty text.
void Email2::mendEmptyEnclosure(LogBase& log) {
  if (isMultipart() && m_parts->empty() && m_body->isEmpty()) setContentType({.type = "text/plain"}, log);
}

// ---- Bodies that say the same ----

// One of each type: the first.
struct Email2::Alternatives {
  void add(const Email2& part) {
    if (part.isMultipart() || part.isAttachmentLike() || part.isNamedFile() || !part.typeBeginsWith("text/")) return;
    if (types.insert(part.getContentType()).second) list.push_back(const_cast<Email2*>(&part));
  }
  std::vector<Email2*> list;
  TextSet<std::string_view> types;
};

std::vector<Email2*> Email2::getAlternatives() const {
  if (m_contentType.m_contentType.isEmpty() && m_disposition.isEmpty()) return {const_cast<Email2*>(this)};
  Alternatives found;
  collectAlternatives(found);
  return std::move(found.list);
}

void Email2::collectAlternatives(Alternatives& found) const {
  const auto descend = [&](auto wanted) {
    for (const Part& part : *m_parts) {
      if (wanted(*part)) part->collectAlternatives(found);
    }
  };
  const auto isRelated = [](const Email2& part) { return part.isMultipartRelated(); };
  const auto isAlternative = [](const Email2& part) { return part.isMultipartAlternative(); };
  const auto isMixed = [](const Email2& part) { return part.isMultipartMixedLike(); };
  if (isMultipartMixedLike() || isMultipartFax()) {
    descend(isRelated);
    descend(isAlternative);
    descend(isMixed);
    bool isBelowPage = false;
    for (const Part& part : *m_parts) {
      // What a list adds to a page is no other form of it.
      if (isBelowPage && part->hasType("text/plain")) continue;
      const Email2& first = part->firstLeaf();
      isBelowPage =
          isBelowPage || (first.hasType("text/html") && first.m_filename.isEmpty() && !first.isAttachmentLike());
      // As lists send it on, with a text behind it.
      if (part->isMultipartSigned() || (part == m_parts->front() && part->isMultipartReport())) {
        part->collectAlternatives(found);
      }
      // A file that is shown below the text is no other form of it.
      if (part == m_parts->front() || part->m_filename.isEmpty()) found.add(*part);
    }
  } else if (isMultipartReport()) {
    if (!m_parts->empty()) m_parts->front()->collectAlternatives(found);
  } else if (isMultipartSigned()) {
    const auto content =
        std::find_if(m_parts->begin(), m_parts->end(), [](const Part& part) { return !part->typeContains("pkcs7"); });
    if (content != m_parts->end()) (*content)->collectAlternatives(found);
  } else if (m_parts->empty()) {
    found.add(*this);
  } else if (isMultipartAlternative() || isMultipartRelated()) {
    for (const Part& part : *m_parts) {
      if (isRelated(*part) || isAlternative(*part) || part->isMultipartSigned() || part->isMultipartReport()) {
        part->collectAlternatives(found);
      } else {
        found.add(*part);
      }
    }
    descend(isMixed);
  }
}

Email2* Email2::getAlternativePart(int index) const {
  const std::vector<Email2*> list = getAlternatives();
  return size_t(index) < list.size() ? list[size_t(index)] : nullptr;
}

int Email2::indexOfAlternative(std::string_view type) const {
  const std::vector<Email2*> list = getAlternatives();
  const auto found = std::find_if(list.begin(), list.end(), [type](const Email2* part) { return part->hasType(type); });
  return found == list.end() ? -1 : int(found - list.begin());
}

std::vector<Email2*> Email2::getRestOfBody(const Email2& body) const {
  std::vector<Email2*> list;
  auto part = std::find_if(m_parts->begin(), m_parts->end(), [&](const Part& own) { return own.get() == &body; });
  if (part == m_parts->end()) {
    for (part = m_parts->begin(); part != m_parts->end() && list.empty(); ++part) list = (*part)->getRestOfBody(body);
  } else if (isMultipartMixedLike()) {
    LogNull quiet;
    while (++part != m_parts->end()) {
      if ((*part)->hasType(body.getContentType()) && !(*part)->isEmailAttachment(true, quiet)) {
        list.push_back(part->get());
      }
    }
  }
  return list;
}

// ---- Bodies ----

bool Email2::isMedia() const {
  return typeBeginsWith("application") || typeBeginsWith("image") || typeBeginsWith("video") || typeBeginsWith("audio");
}

// The first that can be read. An enclosure of images may stand in front of it.
const Email2* Email2::findReadablePart() const {
  if (m_parts->empty()) {
    const bool isNone = isMultipart() && m_body->isEmpty();
    return isNone || isAttachmentLike() || isNamedFile() || isMedia() || isMessage() ? nullptr : this;
  }
  for (const Part& part : *m_parts) {
    if (const Email2* const found = part->findReadablePart()) return found;
  }
  return nullptr;
}

const Email2& Email2::effectiveBodyPart() const {
  const Email2* const found = findReadablePart();
  return found ? *found : const_cast<Email2*>(this)->firstLeaf();
}

std::string_view Email2::getEffectiveBodyData() const {
  const Email2& part = effectiveBodyPart();
  return part.isMedia() ? std::string_view() : part.m_body->view();
}

Email2* Email2::getShownBody() {
  Email2* const html = getHtmlAlternative();
  if (html && !trimmedView(html->m_body->view()).empty()) return html;
  const Email2& text = effectiveBodyPart();
  return getEffectiveBodyData().empty() || text.isMessage() ? nullptr : const_cast<Email2*>(&text);
}

Email2& Email2::firstLeaf() {
  Email2* part = this;
  while (!part->m_parts->empty()) part = part->m_parts->front().get();
  return *part;
}

bool Email2::getBodyOfType(std::string_view type, StringBuffer& out) const {
  if (!isMultipartAlternative() && hasType(type)) return out.append(getEffectiveBodyData());
  const Email2* const part = getAlternativePart(indexOfAlternative(type));
  return part && out.append(part->getEffectiveBodyData());
}

bool Email2::getHtmlBody(StringBuffer& out, LogBase&) const {
  if (!getBodyOfType("text/html", out)) return false;
  if (const Email2* const html = getHtmlAlternative()) {
    for (const Email2* const rest : getRestOfBody(*html)) out.append(rest->m_body->view());
  }
  return true;
}

bool Email2::getPlainTextBody(StringBuffer& out, LogBase&) const {
  if (isMultipartReport() && !m_parts->empty()) return out.append(m_parts->front()->getEffectiveBodyData());
  return getBodyOfType("text/plain", out);
}

bool Email2::hasBodyOfType(std::string_view type) const {
  const Email2* part = this;
  for (; part->isMultipart(); part = part->m_parts->front().get()) {
    if (part->isMultipartAlternative()) return part->indexOfAlternative(type) >= 0;
    if (part->m_parts->empty()) return false;
  }
  const StringBuffer& own = part->m_contentType.m_contentType;
  return sameNoCase(own.isEmpty() ? std::string_view("text/plain") : own.view(), type);
}

// ---- Related items ----

// The part of the enclosure that shows the others, which is no item. Some programs put a picture before it.
const Email2* Email2::partThatShows() const {
  const auto found = std::ranges::find_if(*m_parts, [&](const Part& part) {
    const char* const type = part == m_parts->front() ? "text/" : "text/html";
    return part->isMultipart() || (part->typeBeginsWith(type) && !part->isNamedFile());
  });
  return found == m_parts->end() ? nullptr : found->get();
}

std::vector<Email2*> Email2::getRelatedItems() const {
  std::vector<Email2*> list;
  const Email2* const related = findEnclosure(kRelated);
  if (!related) return list;
  const Email2* const body = related->partThatShows();
  for (const Part& part : *related->m_parts) {
    if (part.get() != body) list.push_back(part.get());
  }
  return list;
}

void Email2::dropRelatedItems() {
  const std::vector<Email2*> list = getRelatedItems();
  const std::unordered_set<const Email2*> dropped(list.begin(), list.end());
  // Some programs put attached files beside the images. Nothing in the page can show one without a name for that.
  const auto isOnlyAttached = [](const Email2& part) {
    return part.isStrictAttachment() && part.m_contentId.isEmpty() && !part.m_header.hasField("Content-Location");
  };
  dropWhere([&](const Email2& part) { return dropped.contains(&part) && !isOnlyAttached(part); });
}

// ---- Parts by type ----

// Level by level.
std::vector<Email2*> Email2::getPartsOfType(std::string_view type, bool inlineOnly, bool excludeAttachments) const {
  std::vector<Email2*> list;
  if (m_parts->empty() && hasType(type)) list.push_back(const_cast<Email2*>(this));
  for (std::deque<const Email2*> queue{this}; !queue.empty(); queue.pop_front()) {
    for (const Part& part : *queue.front()->m_parts) {
      if (!part->m_parts->empty()) {
        queue.push_back(part.get());
      } else if (part->hasType(type) &&
                 (inlineOnly ? same(part->m_disposition, "inline")
                             : !excludeAttachments || !same(part->m_disposition, "attachment"))) {
        list.push_back(part.get());
      }
    }
  }
  return list;
}

}  // namespace tolvane
