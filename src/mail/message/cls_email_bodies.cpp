// The bodies of an e-mail. Inside they are UTF-8, and what comes out has CR LF at the end of each line.
#include <string>

#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "docs/html/html_help.h"
#include "mail/message/cls_email.h"
#include "mail/message/cls_email_text.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"

namespace tolvane {

namespace {

// Passes the UTF-8 on unchanged. Zeros and line ends are dealt with when a body is read, in
// appendText.
void toBytes(const XString& text, DataBuffer& out) { out.append(text.view()); }

// A text ends at its first zero for many a reader.
void appendText(std::string_view body, StringBuffer& out) {
  // Works on a copy, because body is only a view of the part's own bytes, and because toCRLF run
  // on out would go again over what earlier calls have put there.
  DataBuffer bytes;
  bytes.append(body);
  bytes.replaceChar(0, ' ');
  StringBuffer text;
  text.takeDataBuffer(bytes);
  text.toCRLF();
  out.append(text.view());
}

// A part that names no content type counts as being of the type asked for, so the same untyped
// e-mail answers to "text/plain" and to "text/html".
bool isOfType(const Email2& part, std::string_view type) { return !*part.getContentType() || part.hasType(type); }

}  // namespace

// ---- Reading ----

bool ClsEmail::getHtmlBodyUtf8(StringBuffer& out, LogBase& log) {
  if (!m_email) return false;
  const Email2& email = m_email.view();
  if (!email.isMultipartAlternative() && email.hasType("text/html")) {
    log.LogInfo("This is an HTML-only email.  It is not multipart/alternative.");
    appendText(email.getEffectiveBodyData(), out);
    return true;
  }
  const Email2* const html = email.getHtmlAlternative();
  if (!html) {
    log.LogInfo("No HTML alternative.");
    return false;
  }
  appendText(html->getEffectiveBodyData(), out);
  // The further parts follow the HTML directly, with no line break put between them; getBodyUtf8
  // adds one for plain text.
  for (const Email2* const rest : email.getRestOfBody(*html)) appendText(rest->getBodyRef().view(), out);
  return true;
}

// Prefers the HTML form and falls back on the effective body when there is no HTML or it is blank.
// It appends to out and leaves alone what the caller already had in it.
void ClsEmail::getBodyUtf8(StringBuffer& out, LogBase& log) {
  if (!m_email) return;
  // Marks where this call's output begins, so that only it is tested and taken back. With 10 bytes
  // in out and a blank HTML form of 3, the size is 13 and shorten(3) brings it back to 10. If no
  // HTML was found, nothing is cut.
  const uint32_t start = out.getSize();
  if (getHtmlBodyUtf8(out, log) && !trimmedView(out.view().substr(start)).empty()) return;
  out.shorten(out.getSize() - start);  // some programs leave the HTML form empty
  const Email2& email = m_email.view();
  const std::string_view text = email.getEffectiveBodyData();
  appendText(text, out);
  const Email2* const shown = email.getPlainTextAlternative();
  // Compares addresses, not contents: the further parts belong after the plain-text alternative,
  // so they are added only if the effective body just written is that very part's data. Another
  // part that happens to hold the same words does not count.
  if (!shown || shown->getBodyRef().view().data() != text.data()) return;
  for (const Email2* const rest : email.getRestOfBody(*shown)) {
    out.appendCRLF();
    appendText(rest->getBodyRef().view(), out);
  }
}

namespace {

// Finds the two tags in upper or lower case, but only in their bare form; a tag with attributes is
// no match.
bool holdsPage(std::string_view text) {
  return findNoCase(text, "<html>") != text.npos || findNoCase(text, "<body>") != text.npos;
}

// Whether people who write such a text mean HTML.
bool holdsMarkup(std::string_view text) {
  // Looks for "<" or "</", then a name that starts with a letter, then a space, "/", ">" or a line
  // end. "</p>" and "<br/>" count. "a < b" does not, as no name follows, nor does "<3 ", as its
  // name starts with a digit.
  for (size_t at = 0; (at = text.find('<', at)) != text.npos;) {
    ++at;
    // When "<" is the last character, at equals the size; substr allows that and gives an empty
    // view, so start stays within the text.
    const size_t start = at + (text.substr(at, 1) == "/");
    size_t end = start;
    while (end < text.size() && isAsciiAlnum(text[end])) ++end;
    // The name must be closed inside the text: "<b" at the very end is not taken for a tag.
    if (end > start && isAsciiAlpha(text[start]) && end < text.size() &&
        std::string_view(" />\r\n").find(text[end]) != text.npos) {
      return true;
    }
  }
  return false;
}

}  // namespace

// The new body takes the place of what the getter reads. A text stays one, whatever its sender has put in.
const char* ClsEmail::typeOfNewBody(std::string_view text, LogBase& log) {
  const Email2& email = m_email.view();
  StringBuffer shown;
  // The e-mail shows HTML now. If the e-mail is itself text/html the new text stays HTML even
  // without a tag; if the HTML was only one of its parts, the new text needs markup to be HTML.
  if (getHtmlBodyUtf8(shown, log) && !trimmedView(shown.view()).empty()) {
    return email.hasType("text/html") || holdsMarkup(text) ? "text/html" : "text/plain";
  }
  // The getters append, and a blank HTML body may have been left in shown.
  shown.clear();
  getBodyUtf8(shown, log);
  const bool wasText = !trimmedView(shown.view()).empty(), begins = trimmedView(text).starts_with('<');
  // Where a text stood, a page makes the body HTML only if it begins with "<" and the old text
  // held no page tags. "Hello" replaced by "<html>..." turns into HTML; replaced by "Write <html>
  // first" it stays text. Where nothing stood, the page tags are enough.
  if (holdsPage(text) && (!wasText || (begins && !holdsPage(shown.view())))) return "text/html";
  // Another text type is kept, while a blank text/html body goes back to text/plain. The pointer
  // may lead into the e-mail itself, so the caller has to copy the string before it changes the
  // body.
  return email.typeBeginsWith("text/") && !email.hasType("text/html") ? email.getContentType() : "text/plain";
}

// Tries the places where a body may be in a fixed order and takes the first that fits. The number
// in the log message tells which one it was. The text is appended to out.
bool ClsEmail::getAlternativeBodyByContentType(const char* contentType, StringBuffer& out, LogBase& log) {
  if (!m_email) return refuse("This is an empty email object.", log);
  const Email2& top = m_email.view();
  const Email2* const first = top.getPart(0);
  const auto found = [&](const Email2& part, const char* where) {
    log.LogInfo(where);
    appendText(part.getEffectiveBodyData(), out);
    return true;
  };
  // In a report the first part is taken whatever its type, so contentType plays no role here. A
  // report with no parts goes on to the later steps.
  if (top.isMultipartReport()) {
    log.LogInfo("This is a multipart/report email.");
    if (first) return found(*first, "Found text body (1)");
    log.LogInfo("No sub-part found.");
  } else if (!top.isMultipartAlternative() && isOfType(top, contentType)) {
    return found(top, "Found text body (2)");
  }
  // The type alone is not enough: a first part that looks like an attachment is passed over, and
  // the search goes on among the alternatives.
  if (top.isMultipartMixed() && first && isOfType(*first, contentType) && !first->isAttachmentLike()) {
    found(*first, "Found text body (3)");
    LogNull quiet;
    // Further parts are joined only when the first is text/plain. A text A, an image and a text B
    // give A, CR LF, B when plain text is asked for; after a first part of text/html nothing is
    // added.
    for (int i = 1; first->hasType("text/plain") && i < top.getNumParts(); ++i) {
      const Email2& part = *top.getPart(i);
      if (!part.hasType(contentType) || part.isEmailAttachment(true, quiet)) continue;
      out.appendCRLF();
      appendText(part.getEffectiveBodyData(), out);
    }
    return true;
  }
  if (const Email2* const part = top.getAlternativePart(top.indexOfAlternative(contentType))) {
    return found(*part, "Found text body (4)");
  }
  // Last resort: a report wrapped in a multipart/mixed, where the body lies one level deeper, as
  // the first part of the first part.
  if (top.isMultipartMixed() && first && first->isMultipartReport() && first->getPart(0)) {
    return found(*first->getPart(0), "Found text body (5)");
  }
  log.LogInfo("Did not find alternative based on content-type");
  log.LogData("ContentType", contentType);
  return false;
}

bool ClsEmail::getPlainTextBodyInCharset(const char* charset, DataBuffer& out, LogBase& log) {
  // Emptied before the first test, so that a call that finds no body does not leave the bytes of
  // an earlier one.
  out.clear();
  if (!m_email) return false;
  const Email2* part = &m_email.view();
  // A report gives its first part, and an e-mail that is plain text or has no type gives itself.
  // For the rest the plain-text alternative is looked up, which may be null.
  if (part->isMultipartReport() && part->getPart(0)) {
    part = part->getPart(0);
  } else if (part->isMultipartAlternative() || !isOfType(*part, "text/plain")) {
    part = part->getPlainTextAlternative();
  }
  if (!part) return refuse("No plain-text body found. (2)", log);
  StringBuffer text;
  appendText(part->getEffectiveBodyData(), text);
  // An empty charset name means UTF-8. The line ends are already CR LF at this point, put there by
  // appendText before the conversion.
  const Kept kept = EncodingConvert().convertToCharset(CodePage::utf8, *charset ? charset : "utf-8", text.getString(),
                                                       text.getSize(), out, log);
  return kept || refuse(kept, charset, log);
}

// Loose, because a report with at least one part counts without a look at that part's type, and an
// e-mail with no content type counts as plain text.
bool ClsEmail::hasPlainTextBodyLoose(LogBase& log) {
  if (!m_email) return false;
  const Email2& email = m_email.view();
  if (email.isMultipartReport()) {
    log.LogInfo("This is a multipart/report email.");
    return email.getNumParts() > 0;
  }
  if (email.getPlainTextAlternative()) return true;
  return !email.isMultipartAlternative() && isOfType(email, "text/plain");
}

bool ClsEmail::GetHtmlBody(XString& out) {
  return askText("GetHtmlBody", false, out,
                 [this](StringBuffer& text, LogBase& log) { return getHtmlBodyUtf8(text, log); });
}
bool ClsEmail::GetPlainTextBody(XString& out) {
  return askText("GetPlainTextBody", false, out, [this](StringBuffer& text, LogBase& log) {
    return getAlternativeBodyByContentType("text/plain", text, log);
  });
}
bool ClsEmail::GetAlternativeBodyByContentType(const XString& contentType, XString& out) {
  return askText("GetAlternativeBodyByContentType", false, out, [&](StringBuffer& text, LogBase& log) {
    return getAlternativeBodyByContentType(trimmed(contentType).c_str(), text, log);
  });
}
bool ClsEmail::HasHtmlBody() {
  return runQuietly("HasHtmlBody", [](const Email2& email, LogBase& log) {
    const bool has = email.getHtmlAlternative() != nullptr;
    log.LogDataLong("hasHtmlBody", has);
    return has;
  });
}
bool ClsEmail::HasPlainTextBody() {
  return runQuietly("HasPlainTextBody", [this](const Email2&, LogBase& log) {
    const bool has = hasPlainTextBodyLoose(log);
    log.LogDataLong("hasPlainTextBody", has);
    return has;
  });
}

bool ClsEmail::GetMbPlainTextBody(const XString& charset, DataBuffer& out) {
  return runQuietly("GetMbPlainTextBody", [&](const Email2&, LogBase& log) {
    // The pointer is good only until the call returns, as a temporary string lives to the end of
    // its full expression. Do not keep it in a variable.
    return getPlainTextBodyInCharset(trimmed(charset).c_str(), out, log);
  });
}

bool ClsEmail::GetMbHtmlBody(const XString& charset, DataBuffer& out) {
  return run("GetMbHtmlBody", [&](const Email2&, LogBase& log) {
    StringBuffer html, wanted(trimmedView(charset.view())), declared;
    wanted.toLowerCase();
    if (wanted.isEmpty()) wanted.setString("utf-8");
    out.clear();
    if (!getHtmlBodyUtf8(html, log)) return false;
    _qxHtmlHelp::getCharset(html.view(), declared);
    // The charset the page declares must agree with the bytes that go out. A page that says
    // "UTF-8" stays as it is when utf-8 is wanted; one that says another charset, or none, loses
    // its old tags and gets one new tag. This is done while the page is still UTF-8, before the
    // conversion.
    if (!declared.equalsIgnoreCaseSb(wanted)) {
      _qxHtmlHelp::removeCharsetMetaTags(html);
      _qxHtmlHelp::addCharsetMetaTag(html, wanted.getString(), log);
    }
    EncodingConvert converter;
    converter.writeReferences();
    return bool(converter.convertToCharset(CodePage::utf8, wanted, html.getString(), html.getSize(), out, log));
  });
}

ClsEmail::HeldEmail::List& ClsEmail::alternatives() {
  return m_email.list("alternatives", [](const Email2& email) { return email.getAlternatives(); });
}
int32_t ClsEmail::get_NumAlternatives() {
  return look([this](const Email2&) { return int32_t(alternatives().size()); });
}
bool ClsEmail::GetAlternativeBody(int32_t index, XString& out) {
  return askText("GetAlternativeBody", true, out, [=, this](StringBuffer& text, LogBase&) {
    const Email2* const part = alternativeAt(index);
    if (part) appendText(part->getEffectiveBodyData(), text);
    return part != nullptr;
  });
}
bool ClsEmail::GetAlternativeBodyBd(int32_t index, ClsBinData* out) {
  return ask("GetAlternativeBodyBd", false, [=, this](LogBase& log) {
    const Email2* const part = alternativeAt(index);
    if (!part || !checkObjectArg(out, log)) return false;
    DataBuffer bytes;
    // These are the part's bytes as they stand: unlike GetAlternativeBody, no zero becomes a space
    // and no line end is changed.
    return bytes.append(part->getEffectiveBodyData()) && out->AppendBinary(bytes);
  });
}
bool ClsEmail::GetAlternativeContentType(int32_t index, XString& out) {
  return askText("GetAlternativeContentType", false, out, [=, this](StringBuffer& text, LogBase&) {
    const Email2* const part = alternativeAt(index);
    return part && text.append(part->getContentType());
  });
}

// ---- Parts by type ----

ClsEmail::HeldEmail::List& ClsEmail::partsOfType(const XString& contentType, bool inlineOnly, bool excludeAttachments) {
  const std::string type = trimmed(contentType);
  // The flags become part of the name the list is asked for by: "text/plain" with only
  // excludeAttachments set gives "text/plain not attached". Without the suffix, calls with other
  // flags would ask for the same list.
  const char* const which = inlineOnly ? " inline" : excludeAttachments ? " not attached" : " any";
  return m_email.list(type + which,
                      [&](const Email2& email) { return email.getPartsOfType(type, inlineOnly, excludeAttachments); });
}
bool ClsEmail::GetNthBinaryPartOfType(int32_t index, const XString& contentType, bool inlineOnly,
                                      bool excludeAttachments, DataBuffer& out) {
  return ask("GetNthBinaryPartOfType", true, [&](LogBase&) {
    const Email2* const part = partAt(partsOfType(contentType, inlineOnly, excludeAttachments), index);
    return part && out.copyFrom(part->getBodyRef());
  });
}
bool ClsEmail::GetNthTextPartOfType(int32_t index, const XString& contentType, bool inlineOnly, bool excludeAttachments,
                                    XString& out) {
  return ask("GetNthTextPartOfType", true, [&](LogBase& log) {
    const Email2* const part = partAt(partsOfType(contentType, inlineOnly, excludeAttachments), index);
    DataBuffer text;
    if (part) part->getText(text, log);
    // With no part at that index, out is not touched.
    return part && out.takeUtf8Db(text);
  });
}
// The count fits the two getters above only when they are called with the same type and flags,
// since an index counts within that one list.
int32_t ClsEmail::GetNumPartsOfType(const XString& contentType, bool inlineOnly, bool excludeAttachments) {
  return ask("GetNumPartsOfType", true,
             [&](LogBase&) { return int32_t(partsOfType(contentType, inlineOnly, excludeAttachments).size()); });
}

// ---- Setting ----

bool ClsEmail::setMbTextBody(const char* charset, const DataBuffer& bytes, const char* contentType, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "setMbTextBody");
  if (!m_email) return false;
  log.LogData("incomingCharset", charset);
  DataBuffer body;
  const bool isAscii = uint32_t(codePageFromName(charset)) == CodePage::ascii;
  // Bytes declared as UTF-8 are taken unchecked. Those declared as ASCII are tested first: C3 A9
  // is valid UTF-8 and stays, while "caf" followed by a lone E9 is not, so it is read as
  // windows-1252 and gives "café".
  if (sameNoCase(charset, "utf-8") || (isAscii && isValidUtf8(bytes.getData(), bytes.getSize(), bytes.getSize()))) {
    body.appendDb(bytes);
  } else {
    if (isAscii) charset = "windows-1252";  // as with e-mails that are read
    EncodingConvert().convertFromCharset(charset, CodePage::utf8, bytes.getData(), bytes.getSize(), body, log).anyway();
    // Failure is judged by the output. More than four bytes that give nothing are refused; four or
    // fewer may come out empty and then set an empty body.
    if (body.isEmpty() && bytes.getSize() > 4) {
      return refuse("Failed to convert to internal utf-8 representation.", log);
    }
  }
  return m_email->setBody(body, true, contentType, nullptr, log);
}

void ClsEmail::SetTextBody(const XString& text, const XString& contentType) {
  runQuietly("SetTextBody", [&](Email2&, LogBase& log) {
    log.LogDataX("contentType", contentType);
    std::string type = trimmed(contentType);
    // Cuts off parameters: "text/html; charset=x" becomes "text/html". Without a ";" the find
    // gives npos and substr keeps the whole. The given charset has no use, as the text is handed
    // on as UTF-8.
    type = trimmedView(std::string_view(type).substr(0, type.find(';')));
    if (type.empty()) {
      log.LogInfo("Using default text/plain content-type.");
      type = "text/plain";
    }
    DataBuffer body;
    toBytes(text, body);
    return setMbTextBody("utf-8", body, sameNoCase(type, "text/html") ? "text/html" : type.c_str(), log);
  });
}
void ClsEmail::SetHtmlBody(const XString& html) {
  runQuietly("SetHtmlBody", [&](Email2& email, LogBase& log) {
    DataBuffer body;
    toBytes(html, body);
    // A text that stands there already stays as the other form of the same message.
    const bool hasText = email.hasPlainTextBody() && !email.getEffectiveBodyData().empty();
    // An empty plain-text body does not count as text, so such an e-mail gets the HTML as its body
    // and not as an alternative.
    return hasText ? addHtmlAlternative(email, body, log) : setMbTextBody("utf-8", body, "text/html", log);
  });
}
bool ClsEmail::SetMbHtmlBody(const XString& charset, const DataBuffer& html) {
  return run("SetMbHtmlBody",
             [&](Email2&, LogBase& log) { return setMbTextBody(trimmed(charset).c_str(), html, "text/html", log); });
}
bool ClsEmail::SetMbPlainTextBody(const XString& charset, const DataBuffer& text) {
  return run("SetMbPlainTextBody",
             [&](Email2&, LogBase& log) { return setMbTextBody(trimmed(charset).c_str(), text, "text/plain", log); });
}
void ClsEmail::replaceShownBody(Email2& email, const XString& text, LogBase& log) {
  // Both values must be read before the body is set: the type depends on the body shown until now,
  // and micalg is put back afterwards. The std::string also keeps the type when the e-mail's own
  // header changes.
  const std::string type = typeOfNewBody(text.view(), log), micalg = email.getMicalg();
  DataBuffer bytes;
  toBytes(text, bytes);
  setMbTextBody("utf-8", bytes, type.c_str(), log);
  if (!micalg.empty()) email.setMicalg(micalg.c_str(), log);
}
void ClsEmail::AppendToBody(const XString& text) {
  runQuietly("AppendToBody", [&](Email2& email, LogBase& log) {
    Email2* const shown = email.getShownBody();
    if (!shown) return replaceShownBody(email, text, log);
    // The new text goes to the last of the parts that make up the body, so that it also comes last
    // when the body is read.
    const std::vector<Email2*> rest = email.getRestOfBody(*shown);
    (rest.empty() ? shown : rest.back())->appendText(text.view(), log);
  });
}

bool ClsEmail::SetBinaryBody(const DataBuffer& bytes, const XString& contentType, const XString& disposition,
                             const XString& filename) {
  return run("SetBinaryBody", [&](Email2& email, LogBase& log) {
    DataBuffer body;
    Email2* placed = nullptr;
    if (!body.appendDb(bytes) || !email.setBody(body, false, trimmed(contentType).c_str(), &placed, log)) return false;
    // A filename is used only together with a disposition; without one it is ignored.
    if (placed && !disposition.isEmpty()) {
      placed->setDispositionAndFilename(disposition.getUtf8(), filename.getUtf8(), log);
    }
    return true;
  });
}

bool ClsEmail::SetEdifactBody(const XString& message, const XString& name, const XString& filename,
                              const XString& charset) {
  return runQuietly("SetEdifactBody", [&](Email2& email, LogBase& log) {
    const int codePage = XString::codePageOfCharsetX(charset);
    DataBuffer bytes;
    // Converted before anything is changed, so a message that does not fit the charset leaves the
    // e-mail as it was.
    const Kept kept = message.getConverted_cp(codePage, bytes);
    if (!kept) return refuse(kept, charset.view(), log);
    email.deleteAllParts();
    email.setBodyData(bytes.view());
    email.setTransferEncoding("base64", log);
    // The content type names the same code page that the bytes above were converted to; the two
    // must change together.
    email.setContentType({.type = "application/EDIFACT", .name = name.getUtf8(), .codePage = uint32_t(codePage)}, log);
    email.setDispositionAndFilename("attachment", filename.getUtf8(), log);
    return true;
  });
}

// ---- Alternatives ----

bool ClsEmail::addAlternativeBodyDb(DataBuffer& body, bool isText, const char* contentType, LogBase& log) {
  const CritSecExitor lock(this);
  return m_email && m_email->addAlternativeBody(body, isText, contentType, nullptr, log);
}
bool ClsEmail::AddPlainTextAlternativeBody(const XString& text) {
  return run("AddPlainTextAlternativeBody", [&](Email2&, LogBase& log) {
    DataBuffer body;
    toBytes(text, body);
    return addAlternativeBodyDb(body, true, "text/plain", log);
  });
}
bool ClsEmail::AddHtmlAlternativeBody(const XString& html) {
  return run("AddHtmlAlternativeBody", [&](Email2& email, LogBase& log) {
    DataBuffer body;
    toBytes(html, body);
    return addHtmlAlternative(email, body, log);
  });
}

// Shared by SetHtmlBody and AddHtmlAlternativeBody. Plain text that is already there is dealt with
// first, before the HTML comes in.
bool ClsEmail::addHtmlAlternative(Email2& email, DataBuffer& body, LogBase& log) {
  if (email.hasPlainTextBody()) email.moveMtMixedPlainTextToAlt(log);
  return email.addAlternativeBody(body, true, "text/html", nullptr, log);
}
bool ClsEmail::AddiCalendarAlternativeBody(const XString& calendar, const XString& method) {
  return run("AddiCalendarAlternativeBody", [&](Email2& email, LogBase& log) {
    DataBuffer body;
    toBytes(calendar, body);
    // Must come before the calendar part is made, because that call reads the e-mail's code page,
    // which this step may set to suit the calendar text.
    email.chooseCharsetIfNecessary(body.view(), log);
    return email.addCalendarAlternative(
        Email2::createCalendarAlternative(email.common(), body, method.getUtf8(), email.common().codePage(), log),
        "text/calendar", log);
  });
}
void ClsEmail::RemoveHtmlAlternative() {
  runQuietly("RemoveHtmlAlternative", [](Email2& email, LogBase& log) { email.removeAlternative("text/html", log); });
}
void ClsEmail::RemovePlainTextAlternative() {
  runQuietly("RemovePlainTextAlternative",
             [](Email2& email, LogBase& log) { email.removeAlternative("text/plain", log); });
}

}  // namespace tolvane
