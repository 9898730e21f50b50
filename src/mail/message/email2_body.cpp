// Setting the bodies of an e-mail.
#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "docs/html/html_help.h"
#include "mail/message/email2.h"
#include "mail/mime/line_ends.h"
#include "text/encoding_convert.h"

namespace tolvane {

// An e-mail that is nothing but a file, such as those of scanners, keeps it when it gets a text.
void Email2::makeRoomForText(LogBase& log) {
  // Of texts, an invitation says the same as the new one.
  const bool mayBeBody = hasType("text/plain") || hasType("text/html") || hasType("text/calendar");
  const bool isFile = isMessage() || typeBeginsWith("application/") || typeBeginsWith("image/") ||
                      typeBeginsWith("audio/") || typeBeginsWith("video/") ||
                      (!mayBeBody && isEmailAttachment(false, log));
  if (isFile && !m_body->isEmpty() && !typeContains("pkcs7") && !typeContains("edifact")) {
    convertToMultipartX("multipart/mixed", log);
  }
}

// A body of a type that can hold no body gets another one.
const char* Email2::bodyType(const char* type, bool isText, LogBase& log) {
  if (!beginsNoCase(type, "multipart/")) return type;
  log.LogError("Invalid body content type.");
  return isText ? "text/plain" : "application/octet-stream";
}

bool Email2::setBody(DataBuffer& body, bool isText, const char* type, Email2** placed, LogBase& log) {
  const LogContextExitor context(log, "setBody");
  if (log.m_verboseLogging) {
    log.LogData("content-type", type);
    log.LogDataBool("isText", isText);
  }
  Email2* ignored = nullptr;
  if (!placed) placed = &ignored;
  *placed = nullptr;
  type = bodyType(type, isText, log);
  const bool isHtml = isText && sameNoCase(type, "text/html");
  if (isText) makeRoomForText(log);
  if (isText) chooseCharsetIfNecessary(body.view(), log);
  // What is read as the body of this type, wherever it lies, gives way to the new one.
  Email2* present = isHtml ? getFirstHtmlLeaf() : nullptr;
  if (!present && isText && isMultipart()) present = getAlternativePart(indexOfAlternative(type));
  if (present && present != this && present->isNamedFile()) present = nullptr;
  if (present && isHtml) prepHtmlBody(body, log);
  if (present) return replaceShown(*present, body, isText, type, placed, log);
  const bool isBesideHtml = isText && sameNoCase(type, "text/plain") && isMultipart() && getHtmlAlternative();
  if (findEnclosure(kAlternative) || (isHtml && findEnclosure(kRelated)) || isBesideHtml) {
    return addAlternativeBody(body, isText, type, placed, log);
  }
  if (isHtml) prepHtmlBody(body, log);
  if (!isMultipart()) {
    *placed = this;
    return replaceBody(body, isText, type, log);
  }
  // An empty text makes room, any other goes beside the HTML body.
  if (Email2* const text = getPart(indexOfText());
      isHtml && isMultipartMixed() && text && text->hasType("text/plain")) {
    if (!text->m_body->isEmpty()) return addAlternativeBody(body, isText, type, placed, log);
    *placed = text;
    return text->replaceBody(body, isText, type, log);
  }
  return setEnclosureBody(*this, true, body, isText, type, placed, log);
}

bool Email2::replaceBody(DataBuffer& body, bool isText, const char* type, LogBase& log) {
  const LogContextExitor context(log, "replaceBody");
  const std::string wanted(trimmedView(type));
  if (isText && typeBeginsWith("application/") && beginsNoCase(wanted, "text/")) {
    m_contentType.clear();  // what is said of a file, such as its name, does not fit the text
    setDispositionAndFilename("", "", log);
  }
  if (!wanted.empty()) {
    m_contentType.m_contentType.setString(wanted);
    m_contentType.m_contentType.toLowerCase();
  }
  m_keepsCharset = !isText;
  if (!isText) {
    setTransferEncoding("base64", log);
  } else if (m_common->codePage() != 0) {
    setTransferEncodingForCodePage(m_common->codePage(), log);
  }
  m_contentType.m_formatFlowed = sameNoCase(wanted, "text/plain") && staysWhenFlowing(body.view());
  refreshContentTypeHeader(log);
  return changeBody().takeData(body);
}

bool Email2::replaceShown(Email2& shown, DataBuffer& body, bool isText, const char* type, Email2** placed,
                          LogBase& log) {
  for (const Email2* const rest : getRestOfBody(shown)) extractPart(*rest);
  if (placed) *placed = &shown;
  return shown.replaceBody(body, isText, type, log);
}

void Email2::appendText(std::string_view utf8, LogBase& log) {
  chooseCharsetIfNecessary(utf8, log);
  changeBody().append(utf8);
  if (!staysWhenFlowing(utf8)) stopFlowing(log);
}

void Email2::stopFlowing(LogBase& log) {
  if (!m_contentType.m_formatFlowed) return;
  m_contentType.m_formatFlowed = false;
  refreshContentTypeHeader(log);
}

bool Email2::setEnclosureBody(Email2& enclosure, bool htmlFirst, DataBuffer& body, bool isText, const char* type,
                              Email2** placed, LogBase& log) {
  const auto isSameBody = [type](const Part& part) {
    return part->hasType(type) && !part->isStrictAttachment() && !part->isNamedFile();
  };
  const auto found = std::find_if(enclosure.m_parts->begin(), enclosure.m_parts->end(), isSameBody);
  if (found != enclosure.m_parts->end()) {
    if (placed) *placed = found->get();
    return (*found)->replaceBody(body, isText, type, log);
  }
  Part part = createNewPart(*m_common);
  if (!part || !part->replaceBody(body, isText, type, log)) return false;
  if (placed) *placed = part.get();
  const bool isFirst = part->hasType("text/plain") || (htmlFirst && part->hasType("text/html"));
  enclosure.insertPart(std::move(part), isFirst ? 0 : -1);
  return true;
}

bool Email2::addAlternativeBody(DataBuffer& body, bool isText, const char* type, Email2** placed, LogBase& log) {
  type = bodyType(type, isText, log);
  if (isText) makeRoomForText(log);
  if (isText) chooseCharsetIfNecessary(body.view(), log);
  if (isText && sameNoCase(type, "text/html")) {
    prepHtmlBody(body, log);
    // Some programs put the HTML body into an enclosure of its own, with the attachments.
    Email2* const present = findEnclosure(kAlternative) ? getHtmlAlternative() : nullptr;
    if (present && !present->isNamedFile()) {
      return replaceShown(*present, body, true, type, placed, log);
    }
    if (findEnclosure(kRelated)) return setRelatedHtml(body, type, placed, log);
  }
  Email2* const enclosure = getOrCreateAlternativeEnclosure(log);
  if (!enclosure) return refuse("Failed to find alternative enclosure after just adding it.", log);
  // The former text may lie deeper, such as beside an image.
  if (Email2* const present = isText ? enclosure->getAlternativePart(enclosure->indexOfAlternative(type)) : nullptr) {
    return replaceShown(*present, body, isText, type, placed, log);
  }
  return setEnclosureBody(*enclosure, false, body, isText, type, placed, log);
}

// The images may have come first, and lie beside a text that will not show them.
bool Email2::setRelatedHtml(DataBuffer& body, const char* type, Email2** placed, LogBase& log) {
  if (log.m_verboseLogging) log.LogInfo("Adding/replacing HTML body under pre-existing RELATED enclosure.");
  Position position;
  Email2* const related = findEnclosure(kRelated, &position);
  const auto takeText = [](Email2& enclosure, int index) {
    const Email2* const part = enclosure.getPart(index);
    if (!part) return Part();
    const bool isText = part->hasType("text/plain") && !part->isAttachmentLike() && !part->isNamedFile();
    const bool isSignedText = part->isMultipartSigned() && !part->getPartAroundText();  // and no files with it
    return isText || isSignedText ? enclosure.removePartAt(index) : Part();
  };
  Part text = takeText(*related, 0);
  if (!text && !related->getFirstHtmlLeaf() && position.parent && position.parent->isMultipartMixed()) {
    text = takeText(*position.parent, position.index - 1);
    if (text) --position.index;
  }
  const bool isPlaced = setEnclosureBody(*related, true, body, true, type, placed, log);
  if (text) putBeside(std::move(text), position, log);
  return isPlaced;
}

// Makes alternatives of the part at that place and of a text that says the same.
void Email2::putBeside(Part text, const Position& position, LogBase& log) {
  if (!position.parent) {
    convertToMultipartX("multipart/alternative", log);
    return insertPart(std::move(text), 0);
  }
  if (position.parent->isMultipartAlternative()) return position.parent->insertPart(std::move(text), 0);
  Part enclosure = createEnclosure(*m_common, "multipart/alternative", log);
  if (!enclosure) return;
  enclosure->insertPart(std::move(text), -1);
  enclosure->insertPart(position.parent->removePartAt(position.index), -1);
  position.parent->insertPart(std::move(enclosure), position.index);
}

void Email2::prepHtmlBody(DataBuffer& body, LogBase& log) {
  const LogContextExitor context(log, "prepHtmlBody");
  StringBuffer html(body.view()), declared;
  const bool wasIncomplete = _qxHtmlHelp::ensureHtmlHeadBody(html);
  _qxHtmlHelp::getCharset(html.view(), declared);
  if (m_common->codePage() == 0) chooseCharsetIfNecessary(body.view(), log);
  const uint32_t codePage = m_common->codePage();
  const char* const name = m_common->m_charset.getName();
  if (log.m_verboseLogging) {
    if (!declared.isEmpty()) log.LogDataSb("existingHtmlMetaCharset", declared);
    log.LogDataUint32("emailCodePage", codePage);
  }
  if (declared.isEmpty()) {
    const bool extendsAscii = codePage == CodePage::utf8 || (codePage >= 1250 && codePage <= 1257) ||
                              (codePage >= 28591 && codePage <= 28605);
    if (codePage == CodePage::ascii || (extendsAscii && body.is7bit())) return;
    _qxHtmlHelp::addCharsetMetaTag(html, name, log);
  } else if (uint32_t(codePageFromName(declared.getString())) != codePage) {
    if (log.m_verboseLogging) {
      log.LogInfo("Replacing HTML charset META tag with charset that agrees with actual character encoding.");
    }
    _qxHtmlHelp::removeCharsetMetaTags(html);
    _qxHtmlHelp::addCharsetMetaTag(html, name, log);
  } else if (!wasIncomplete) {
    return;
  }
  body.takeSb(html);
}

void Email2::applyCharset(LogBase& log) {
  Email2* const html = getFirstHtmlLeaf();
  if (html && m_common->codePage() != 0) prepHtmlBody(html->changeBody(), log);
  const auto write = [](const auto& self, Email2& part) -> void {
    if (part.m_parts->empty() && !part.m_keepsCharset && part.typeBeginsWith("text/")) part.m_body.change();
    for (const Part& child : *part.m_parts) self(self, *child);
  };
  write(write, *this);
}

void Email2::moveMtMixedPlainTextToAlt(LogBase& log) {
  const LogContextExitor context(log, "moveMtMixedPlainTextToAlt");
  if (!isMultipartMixed() || m_parts->empty() || findEnclosure(kAlternative)) return;
  log.LogData("sbCt", m_parts->front()->getContentType());
  if (!m_parts->front()->hasType("text/plain")) return;
  getOrCreateAlternativeEnclosure(log);  // which takes the text in
}

void Email2::removeAlternative(const char* type, LogBase& log) {
  const LogContextExitor context(log, "removeAlternative");
  Email2* const enclosure = findEnclosure(kAlternative);
  if (!enclosure) {
    if (log.m_verboseLogging) log.LogInfo("No alternative enclosure found.");
    return;
  }
  for (int i = 0; i < enclosure->getNumParts(); ++i) {
    Email2& part = *enclosure->getPart(i);
    const bool holdsIt = part.isMultipart() &&
                         (sameNoCase(part.m_contentType.m_typeParam.view(), type) || part.firstLeaf().hasType(type));
    if (!part.hasType(type) && !holdsIt) continue;
    const Part removed = enclosure->removePartAt(i);
    // Files that came with it are still attached.
    LogNull quiet;
    for (const Email2* const file : removed->getAttachments(quiet)) {
      if (Part kept = removed->extractPart(*file)) addAttachmentPart(std::move(kept), nullptr, log);
    }
    // Images go with their page. Those beside a text are for one that is still to come.
    std::vector<Email2*> images;
    if (!sameNoCase(type, "text/html")) images = removed->getRelatedItems();
    for (const Email2* const image : images) {
      if (Part kept = removed->extractPart(*image)) addRelatedPart(std::move(kept), log);
    }
    mendEmptyEnclosure(log);
    return;
  }
}

void Email2::unSpamify(LogBase& log) {
  StringBuffer page;
  if (!getHtmlAlternative() || !getHtmlBody(page, log) || page.isEmpty()) return;
  _qxHtml html;
  html.setHtml(page.view());
  html.unSpamify();
  DataBuffer body;
  body.append(html.getHtml().view());
  setBody(body, true, "text/html", nullptr, log);
}

// ---- Transfer encodings ----

void Email2::setTransferEncodingForCodePage(uint32_t codePage, LogBase& log) {
  const bool isManyBytes = (codePage >= 50220 && codePage <= 54936) || (codePage >= 932 && codePage <= 950);
  setTransferEncoding(codePage == CodePage::ascii ? "7bit" : isManyBytes ? "base64" : "quoted-printable", log);
}

void Email2::chooseTransferEncodings(LogBase& log) {
  if (keepsContent() || (m_received.isKnown() && !isModified())) return;
  for (const Part& part : *m_parts) part->chooseTransferEncodings(log);
  if (!m_parts->empty() || isMultipart() || m_transferEncoding.equalsIgnoreCase("quoted-printable") ||
      m_transferEncoding.equalsIgnoreCase("base64")) {
    return;
  }
  const bool hasNul = m_body->containsChar(0);
  if (!m_contentType.m_contentType.isEmpty() && !typeBeginsWith("text/")) {
    // The bytes of a file would be taken for text.  What a message encloses may have no encoding.
    const bool isBinary = hasNul || !m_body->is7bit() || m_transferEncoding.equalsIgnoreCase("binary");
    if (isBinary && !typeBeginsWith("message/")) setTransferEncoding("base64", log);
    return;
  }
  const uint32_t codePage = m_keepsCharset ? m_attachmentCodePage : m_common->codePage();
  const bool isWide = !m_keepsCharset && (codePage == CodePage::utf16le || codePage == CodePage::utf16be);
  if (hasNul) {
    setTransferEncoding("base64", log);
  } else if (!m_body->is7bit() || isWide) {
    const bool isKnown = codePage != 0 && codePage != CodePage::ascii;
    setTransferEncodingForCodePage(isKnown ? codePage : uint32_t(CodePage::utf8), log);
  } else if (hasLongLine(m_body->view())) {
    setTransferEncoding("quoted-printable", log);
  } else if (m_transferEncoding.equalsIgnoreCase("8bit") || m_transferEncoding.equalsIgnoreCase("binary")) {
    setTransferEncoding("7bit", log);
  }
}

}  // namespace tolvane
