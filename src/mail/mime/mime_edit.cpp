// Looking up and changing the parts of a MIME tree.
#include <algorithm>
#include <string>

#include "core/lists/arrays.h"
#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "core/string/xstring.h"
#include "mail/mime/charset_labels.h"
#include "mail/mime/email_address.h"
#include "mail/mime/file_name.h"
#include "mail/mime/header_text.h"
#include "mail/mime/line_ends.h"
#include "mail/mime/mime_message.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"

namespace tolvane {

namespace {

// Null counts as empty. The result points into the caller's text and need not end in a zero, which
// is why callers that pass it on as a C string copy it into a std::string first.
std::string_view orEmpty(const char* text) { return trimmedView(text ? text : ""); }

}  // namespace

MimeMessage2::~MimeMessage2() = default;

void MimeMessage2::clear() {
  m_body.clearWithDeallocate();
  m_fileBytes.clearWithDeallocate();
  m_received = {};
  m_fileCharset.clear();
  m_contentType.clear();
  for (StringBuffer* text : {&m_disposition, &m_transferEncoding, &m_filename, &m_contentId}) text->clearKeepCapacity();
  m_header.clear();
  m_parts.clear();
  // An emptied part counts as changed until becomeReceived() resets this.
  m_isContentChanged = true;
}

// ---- What follows from the header ----

void MimeMessage2::refreshCachedFields(LogBase& log) {
  for (const char* name : {"Content-Type", "Content-Disposition", "Content-Transfer-Encoding", "Content-ID"}) {
    refreshCachedField(name, log);
  }
}

// Brings the members that mirror a header field back in line with it. Adding, setting and removing
// a field end here; a name other than these four changes nothing.
void MimeMessage2::refreshCachedField(std::string_view name, LogBase& log) {
  const auto is = [name](std::string_view wanted) { return sameNoCase(name, wanted); };
  const auto takeFirst = [&](StringBuffer& text, const char* ends) {
    const std::string_view value = m_header.valueOf(name);
    // Without an end character find_first_of gives npos, and the whole value is taken. "base64
    // (x)" gives "base64".
    text.setString(trimmedView(value.substr(0, value.find_first_of(ends))));
  };
  if (is("Content-Type")) {
    m_contentType.loadFromHeaderValue(m_header.valueOf(name), m_charset, log);
    // Both describe the body under the old type. Whoever wants to keep them has to put them back
    // after the refresh, as continueAs() does.
    m_fileCharset.clear();
    m_fileBytes.clearWithDeallocate();
  } else if (is("Content-Transfer-Encoding")) {
    takeFirst(m_transferEncoding, ";(");  // a comment may follow
    m_transferEncoding.removeChar('"');   // which some writers put around it
  } else if (is("Content-ID")) {
    takeFirst(m_contentId, ";");
  } else if (is("Content-Disposition")) {
    HeaderParams params(m_header.valueOf(name));
    m_disposition.setString(params.leading());
    m_filename.clearKeepCapacity();
    ExtendedValue extended("filename");
    while (params.next()) {
      // A parameter that `extended` takes isn't read as a plain one, and of several plain file
      // names the first counts. The extended value is put in after the loop, because its
      // parameters may stand before or behind the plain one.
      if (!extended.take(params) && sameNoCase(params.name, "filename") && m_filename.isEmpty()) {
        params.appendValue(m_filename);
      }
    }
    extended.replace(m_filename, log);
  }
}

// Here the members are the source and the field follows. It writes to m_header directly:
// setHeaderField() would read the field back and so clear m_fileCharset and m_fileBytes. The
// charset of the file is named when m_charset has no code page.
void MimeMessage2::updateContentTypeField(LogBase& log) {
  if (m_contentTypeLocked) return;
  StringBuffer value;
  m_contentType.buildHeaderValue(value, m_charset.getCodePage() ? m_charset : m_fileCharset, false, false);
  m_header.replaceField("Content-Type", value.getString(), log);
}

// ---- Content type and charset ----

void MimeMessage2::setContentType(const char* type, bool rebuildField, LogBase& log) {
  const std::string_view wanted = orEmpty(type);
  // The same type in other case is no change, and the field isn't rebuilt then, even when
  // rebuildField is true.
  if (sameNoCase(wanted, m_contentType.m_contentType.view())) return;
  m_contentType.m_contentType.setString(wanted);
  m_contentType.m_contentType.toLowerCase();
  // These types have no use for the parameters of signed and encrypted mail, so values of an
  // earlier type must not stay in the field. Other types, such as multipart/signed, keep them.
  if (typeBeginsWith("image/") || typeBeginsWith("text/") || hasType("application/octet-stream") ||
      isMultipartMixed() || isMultipartAlternative() || isMultipartRelated() || hasType("message/rfc822")) {
    m_contentType.m_protocol.clear();
    m_contentType.m_micalg.clear();
    m_contentType.m_smimeType.clear();
  }
  if (rebuildField) updateContentTypeField(log);
}

void MimeMessage2::changeTypeText(StringBuffer& text, const char* value, LogBase& log) {
  std::string wanted(orEmpty(value));
  // Takes out line ends and other control characters, so that a value can't start a new header
  // line. The cast matters: where char is signed, bytes of UTF-8 characters are negative and would
  // be erased as well.
  std::erase_if(wanted, [](char c) { return uint8_t(c) < 32 || c == 127; });
  if (sameNoCase(text.view(), wanted)) return;
  text.setString(wanted);
  updateContentTypeField(log);
}

void MimeMessage2::setBoundary(const char* boundary, LogBase& log) {
  changeTypeText(m_contentType.m_boundary, boundary, log);
}
void MimeMessage2::setName(const char* name, LogBase& log) { changeTypeText(m_contentType.m_name, name, log); }
void MimeMessage2::setProtocol(const char* protocol, LogBase& log) {
  changeTypeText(m_contentType.m_protocol, protocol, log);
}
void MimeMessage2::setMicalg(const char* micalg, LogBase& log) { changeTypeText(m_contentType.m_micalg, micalg, log); }
void MimeMessage2::setSmimeType(const char* smimeType, LogBase& log) {
  changeTypeText(m_contentType.m_smimeType, smimeType, log);
}
void MimeMessage2::setTypeParam(const char* type, LogBase& log) {
  changeTypeText(m_contentType.m_typeParam, type, log);
}

void MimeMessage2::setContentTypeAll(const TypeChange& change, LogBase& log) {
  // Each setter below rebuilds the field. The lock holds that back, so the field is written once,
  // at the end, from the complete set of values.
  m_contentTypeLocked = true;
  // The type goes first, because setContentType() may clear protocol, micalg and smimeType; set
  // before it, the new values would be lost. A null member of `change` leaves its value as it is,
  // but for the boundary.
  if (change.type) setContentType(change.type, false, log);
  if (change.name) setName(change.name, log);
  if (change.protocol) setProtocol(change.protocol, log);
  if (change.micalg) setMicalg(change.micalg, log);
  if (change.boundary) {
    // Without a new boundary a multipart type keeps the one it has, while other types lose theirs.
    setBoundary(change.boundary, log);
  } else if (!typeBeginsWith("multipart/")) {
    setBoundary(nullptr, log);
  }
  if (change.smimeType) setSmimeType(change.smimeType, log);
  if (change.typeParam) setTypeParam(change.typeParam, log);
  m_contentTypeLocked = false;
  updateContentTypeField(log);
}

// An unknown name returns false and leaves charset and field untouched.
bool MimeMessage2::setCharsetName(const char* name, LogBase& log) {
  _qxCharset charset;
  const bool isKnown = charset.setByName(name);
  if (isKnown) setCharsetObj(charset, log);
  return isKnown;
}

void MimeMessage2::setCharsetObj(const _qxCharset& charset, LogBase& log) {
  if (charset.getCodePage() == m_charset.getCodePage()) return;
  // The body still holds text in the charset of its file. It is converted before the field names
  // another charset, and before m_fileCharset is cleared, which tells what to convert from.
  if (m_fileCharset.getCodePage() && charset.getCodePage() && typeBeginsWith("text/")) {
    storeAsUtf8(uint32_t(m_fileCharset.getCodePage()), log);
  }
  m_fileCharset.clear();
  m_charset.copyFrom(charset);
  m_fileBytes.clearWithDeallocate();
  updateContentTypeField(log);
}

void MimeMessage2::clearCharset(LogBase& log) { setCharsetObj(_qxCharset(), log); }

// ---- Disposition, file name, transfer encoding ----

void MimeMessage2::setDisposition(const char* disposition, const char* filename, LogBase& log) {
  StringBuffer value(orEmpty(disposition)), field;
  // The server that a form is sent to knows the file by the name of its field.
  if (sameNoCase(value.view(), "form-data") && m_header.getFieldAttribute("Content-Disposition", "name", field)) {
    value.append("; name=");
    appendQuotedValue(value, field.view());
  }
  if (const std::string_view name = orEmpty(filename); !name.empty()) {
    value.append("; filename=");
    appendQuotedValue(value, name);
  }
  setHeaderField("Content-Disposition", value.getString(), log);
}

void MimeMessage2::setDispositionKeepFilename(const char* disposition, LogBase& log) {
  // An empty disposition takes the file name with it; otherwise the field would begin with ";
  // filename=".
  const std::string filename(orEmpty(disposition).empty() ? std::string_view() : m_filename.view());
  setDisposition(disposition, filename.c_str(), log);
}

void MimeMessage2::setFilename(const char* filename, LogBase& log) {
  std::string disposition(m_disposition.view());
  // A file name needs a disposition in front of it. Clearing the name of a part that has none
  // doesn't make it an attachment.
  if (disposition.empty() && !orEmpty(filename).empty()) disposition = "attachment";
  setDisposition(disposition.c_str(), filename, log);
}

void MimeMessage2::setTransferEncoding(const char* encoding, LogBase& log) {
  setHeaderField("Content-Transfer-Encoding", encoding, log);
}

void MimeMessage2::stripDirectoriesFromNames(LogBase& log) {
  const std::string filename(withoutDirectory(m_filename.view())), name(withoutDirectory(m_contentType.m_name.view()));
  // Cutting a directory can only shorten a name, so an equal size means there was none, and the
  // field isn't written. "docs/a.txt" becomes "a.txt".
  if (filename.size() != m_filename.getSize()) setFilename(filename.c_str(), log);
  if (name.size() != m_contentType.m_name.getSize()) setName(name.c_str(), log);
  for (const Part& part : m_parts) part->stripDirectoriesFromNames(log);
}

// ---- Header fields ----

void MimeMessage2::addHeaderField(const char* name, const char* value, LogBase& log) {
  // Null adds no field, while a blank value is passed on as an empty one.
  if (!value) return;
  m_header.addField(orEmpty(name), std::string(orEmpty(value)).c_str(), false, log);
  refreshCachedField(orEmpty(name), log);
}

void MimeMessage2::setHeaderField(const char* name, const char* value, LogBase& log) {
  m_header.replaceField(orEmpty(name), std::string(orEmpty(value)).c_str(), log);
  refreshCachedField(orEmpty(name), log);
}

void MimeMessage2::removeHeaderField(const char* name, bool all, LogBase& log) {
  m_header.removeField(orEmpty(name), all);
  // When `all` is false another field of this name may be left, and the cached members then have
  // to follow that one.
  refreshCachedField(orEmpty(name), log);
}

void MimeMessage2::removeNonContentFields() { m_header.removeNonContentFields(); }

void MimeMessage2::moveHeaderFieldToEnd(const char* name) { m_header.moveFieldToEnd(orEmpty(name)); }

void MimeMessage2::collapseMultipleFields(const char* name, LogBase& log) {
  m_header.collapseMultiple(orEmpty(name), log);
}

bool MimeMessage2::getDecodedHeaderField(const char* name, StringBuffer& out, LogBase& log) const {
  const MimeField* field = name ? m_header.findField(name) : nullptr;
  if (!field) return false;
  // A copy, since decoding works in place and the header has to keep its encoded form. The result
  // is appended to what out holds.
  StringBuffer value(field->value().view());
  decodeEncodedWords(value, log);
  return out.appendSb(value);
}

bool MimeMessage2::getHeaderFieldValueAt(int index, bool decode, StringBuffer& out, LogBase& log) const {
  StringBuffer value;
  if (!m_header.getFieldValueAt(index, value)) return false;
  if (decode) decodeEncodedWords(value, log);
  return out.appendSb(value);
}

void MimeMessage2::getAddressListField(const char* name, ExtPtrArray& list, LogBase& log) const {
  // The list may already hold addresses. Decoding starts behind them, so that their names aren't
  // decoded a second time.
  const int first = list.getSize();
  const MimeField* field = m_header.findField(orEmpty(name));
  // The field is split into mailboxes before names are decoded. A decoded name can contain a comma
  // or "<", which would otherwise be taken for the end of a mailbox.
  if (field) _qxEmailAddress::parseEmailAddressList(field->value().getString(), list, log);
  for (int i = first; i < list.getSize(); ++i) static_cast<_qxEmailAddress*>(list.elementAt(i))->decodeName(log);
}

// ---- Bodies ----

DataBuffer& MimeMessage2::changeBody() {
  m_isContentChanged = true;
  m_fileBytes.clearWithDeallocate();
  return m_body;
}

void MimeMessage2::takeBody(DataBuffer& out) { out.takeData(changeBody()); }

void MimeMessage2::setBodyRaw(const void* bytes, size_t size) {
  // The old body is gone before the new bytes are copied, so they must not point into this part's
  // own body.
  changeBody().clear();
  m_body.append(bytes, size);
}

void MimeMessage2::moveBodyIn(DataBuffer& bytes) { changeBody().takeData(bytes); }

void MimeMessage2::setBodyFromXString(const XString& text) {
  setBodyRaw(text.getUtf8(), text.getSizeUtf8());
  // Without a charset of a file, m_charset stays as it was.
  if (m_fileCharset.getCodePage() == 0) return;
  m_charset.copyFrom(m_fileCharset);  // no longer the bytes of a file, but a text that will be written in its charset
  m_fileCharset.clear();
}

void MimeMessage2::setTextBody(const char* type, const XString& text, LogBase& log) {
  // Body and type come first, because keepLines() and chooseCharsetForText() judge the text by
  // them.
  setBodyFromXString(text);
  setContentType(type, true, log);
  keepLines(log);
  const bool isAscii = m_body.is7bit();
  chooseCharsetForText(log);
  const bool isPlain = m_transferEncoding.equalsIgnoreCase("7bit") || m_transferEncoding.equalsIgnoreCase("8bit");
  // Lines that servers may break need an encoding that splits them, so one of 1,200 characters
  // without an encoding becomes quoted-printable. An encoding other than 7bit or 8bit, such as
  // base64, stays.
  if (hasLongLine(m_body.view()) && (isPlain || m_transferEncoding.isEmpty())) {
    setTransferEncoding("quoted-printable", log);
  } else if (m_transferEncoding.isEmpty() || (!isAscii && m_transferEncoding.equalsIgnoreCase("7bit"))) {
    setTransferEncoding(isAscii ? "7bit" : "8bit", log);
  }
}

void MimeMessage2::keepLines(LogBase& log) {
  // A reader of flowed text would join the line "a " with the next one. Such a text loses the
  // flowed mark instead of its lines.
  if (!hasType("text/plain") || !m_contentType.m_formatFlowed || staysWhenFlowing(m_body.view())) return;
  m_contentType.m_formatFlowed = false;
  updateContentTypeField(log);
}

// Makes sure that the charset in the field can hold the text. The body itself stays UTF-8 here,
// and what the trial conversion yields is thrown away.
void MimeMessage2::chooseCharsetForText(LogBase& log) {
  const std::string_view text = m_body.view();
  const uint32_t named = getCharsetCodePage();
  uint32_t fitting = named;
  // Nothing to choose: these charsets hold every character, ASCII needs no other, and bytes that
  // aren't valid UTF-8 can't be tried in another charset.
  if (named == CodePage::utf8 || isWide(named) || m_body.is7bit() ||
      !isValidUtf8(text.data(), text.size(), uint32_t(text.size()))) {
    return;
  }
  LogNull quiet;
  DataBuffer converted;
  const bool isNamed = named != 0 && named != CodePage::ascii;
  // No charset and us-ascii can't hold what gets this far, so "é" leads to UTF-8. A charset that
  // lacks a character of the text is given up too; as that is an expected outcome, it goes to the
  // quiet log.
  if (!isNamed || !convertForMail(text, fitting, converted, quiet)) fitting = CodePage::utf8;
  if (fitting == named) return;
  _qxCharset charset;
  charset.setByCodePage(int32_t(fitting));
  setCharsetObj(charset, log);
}

void MimeMessage2::setUsePreamble(bool use) {
  if (use != m_usePreamble) m_isContentChanged = true;
  m_usePreamble = use;
}

void MimeMessage2::becomeReceived(ReceivedText received) {
  // The parts first, each with an empty received text. The caller's text goes to this object
  // alone, and after the call neither it nor a part below it has a change on record.
  for (const Part& part : m_parts) part->becomeReceived({});
  m_received = std::move(received);
  m_isContentChanged = false;
  m_header.setChanges({});
}

void MimeMessage2::continueAs(MimeMessage2& content, LogBase& log) {
  // This destroys the parts held so far. `content` must not be one of them, or lie below one: take
  // it out with extractPart() first.
  m_parts = std::move(content.m_parts);
  content.m_parts.clear();
  m_body.takeData(content.m_body);
  // Fields about the content, such as Content-Type, come from `content` alone. The others, such as
  // a subject, stay unless `content` brings its own.
  m_header.removeContentFields();
  m_header.replaceFieldsFrom(content.m_header);
  refreshCachedFields(log);
  m_fileBytes.takeData(content.m_fileBytes);  // a new type has cleared them
  m_charset.copyFrom(content.m_charset);      // of the body; the field of an attached text names another
  m_fileCharset.copyFrom(content.m_fileCharset);
  // The text received for this object no longer matches what it holds.
  m_received = {};
  m_isContentChanged = true;
}

// ---- Parts ----

bool MimeMessage2::isModified() const { return m_header.changes().ofOthers() || isContentModified(); }

// Leaves out changes to this part's other fields, which isModified() adds. For the parts below any
// change counts, since their headers are part of this content too.
bool MimeMessage2::isContentModified() const {
  return m_isContentChanged || m_header.changes().ofContent() ||
         std::any_of(m_parts.begin(), m_parts.end(), [](const Part& part) { return part->isModified(); });
}

MimeMessage2* MimeMessage2::getPart(int index) const {
  // A negative index turns into a huge one by the cast and gives null as well. The tree keeps
  // ownership of what is returned.
  return size_t(index) < m_parts.size() ? m_parts[size_t(index)].get() : nullptr;
}

void MimeMessage2::addPart(Part part) {
  if (!part) return;
  m_parts.push_back(std::move(part));
  m_isContentChanged = true;
}

void MimeMessage2::prependPart(Part part) {
  if (!part) return;
  m_parts.insert(m_parts.begin(), std::move(part));
  m_isContentChanged = true;
}

// Hands the part over to the caller. The parts behind it move down by one, so a loop that extracts
// must not step on after a hit.
MimeMessage2::Part MimeMessage2::extractPart(int index) {
  if (!getPart(index)) return nullptr;
  Part part = std::move(m_parts[size_t(index)]);
  m_parts.erase(m_parts.begin() + index);
  m_isContentChanged = true;
  return part;
}

void MimeMessage2::removeAllParts() {
  m_parts.clear();
  m_isContentChanged = true;
}

MimeMessage2::Part MimeMessage2::replacePartAt(int index, Part part) {
  // On a wrong index the new part isn't handed back; it is destroyed with the argument.
  if (!getPart(index) || !part) return nullptr;
  // After the swap `part` holds the old one, which the caller then owns.
  m_parts[size_t(index)].swap(part);
  m_isContentChanged = true;
  return part;
}

// Tests each part, then what lies below it, then its next sibling; the first hit ends the search.
// The object it is called on isn't tested itself. `parent` is set at the level of the hit, and
// keeps its value when nothing is found.
template <class Test>
MimeMessage2* MimeMessage2::findBelow(Test test, MimeMessage2** parent) {
  for (const Part& part : m_parts) {
    MimeMessage2* found = test(*part) ? part.get() : nullptr;
    if (found && parent) *parent = this;
    if (!found) found = part->findBelow(test, parent);
    if (found) return found;
  }
  return nullptr;
}

MimeMessage2* MimeMessage2::findPartById(uint64_t id) {
  const auto hasId = [id](const MimeMessage2& part) { return part.getObjectId() == id; };
  // Unlike the other searches, this one can return the object itself.
  return hasId(*this) ? this : findBelow(hasId, nullptr);
}

MimeMessage2* MimeMessage2::findPartByContentType(const char* type, MimeMessage2** parent) {
  return findBelow([type = orEmpty(type)](const MimeMessage2& part) { return part.hasType(type); }, parent);
}

MimeMessage2* MimeMessage2::findMultipartRelated() {
  return findBelow([](const MimeMessage2& part) { return part.isMultipartRelated(); }, nullptr);
}

// Walks down one path, without turning back. At each level a multipart/alternative goes first,
// then an HTML part, then the first multipart of another kind. In mixed(related(html, png), pdf)
// it finds neither of the first two in mixed, goes on to related, and returns the html there.
MimeMessage2* MimeMessage2::findHtmlBody() {
  const auto first = [](const MimeMessage2& part, auto test) -> MimeMessage2* {
    const auto at =
        std::find_if(part.m_parts.begin(), part.m_parts.end(), [&](const Part& each) { return test(*each); });
    return at == part.m_parts.end() ? nullptr : at->get();
  };
  MimeMessage2* part = this;
  while (!part->isMultipartAlternative() && !part->m_parts.empty()) {
    MimeMessage2* next = first(*part, [](const MimeMessage2& each) { return each.isMultipartAlternative(); });
    if (!next) {
      const auto isHtml = [](const MimeMessage2& each) {
        return each.m_contentType.m_contentType.containsSubstring("text/html");
      };
      if (MimeMessage2* html = first(*part, isHtml)) return html;
      next = first(*part, [](const MimeMessage2& each) { return each.isMultipart(); });
    }
    if (!next) break;
    part = next;
  }
  // The walk ended without an alternative: either at a single part, which counts when it is HTML
  // itself, or at a container without HTML.
  if (!part->isMultipartAlternative()) return part->hasType("text/html") ? part : nullptr;
  // Looks at direct parts only; HTML within a multipart/related inside the alternative gives null.
  // Attached HTML files aren't the body.
  return first(*part, [](const MimeMessage2& each) { return each.hasType("text/html") && !each.isAttachment(); });
}

MimeMessage2::Part MimeMessage2::extractAppleDoubleData() {
  // The first part of such a pair describes the file, the second is its data. Null when there is
  // no second one.
  return hasType("multipart/appledouble") ? extractPart(1) : nullptr;
}

// ---- What a part is ----

bool MimeMessage2::hasType(std::string_view type) const { return sameNoCase(m_contentType.m_contentType.view(), type); }
bool MimeMessage2::typeBeginsWith(std::string_view start) const {
  return beginsNoCase(m_contentType.m_contentType.view(), start);
}
bool MimeMessage2::isMultipart() const { return typeBeginsWith("multipart"); }
// A multipart with bytes but no parts: its body hasn't been split.
bool MimeMessage2::isUnsplit() const { return isMultipart() && m_parts.empty() && !m_body.isEmpty(); }
bool MimeMessage2::isTextInMultipart() const {
  const std::string delimiter = "--" + std::string(m_contentType.m_boundary.view());
  // A size of 2 means that there is no boundary. Searching for a bare "--" would find dashes in
  // plain text, so this case is decided before the search.
  return isUnsplit() && (delimiter.size() == 2 || m_body.view().find(delimiter) == std::string_view::npos);
}
bool MimeMessage2::isMultipartSigned() const {
  // PGP signatures use the same type and are left out here.
  return hasType("multipart/signed") && !m_contentType.m_protocol.equals("application/pgp-signature");
}
bool MimeMessage2::isAttachment() const { return m_disposition.equalsIgnoreCase("attachment"); }

// A plain application/octet-stream counts when one of its two names is "smime.p7m", in any case.
bool MimeMessage2::isPkcs7Mime() const {
  // Some servers replace the type.
  const bool isNamed = hasType("application/octet-stream") && (sameNoCase(m_contentType.m_name.view(), "smime.p7m") ||
                                                               sameNoCase(m_filename.view(), "smime.p7m"));
  return isNamed || hasType("application/pkcs7-mime") || hasType("application/x-pkcs7-mime");
}

// That program says nowhere that such a body is signed.
bool MimeMessage2::isGroupWiseBody() const {
  // The size is tested first, so that the byte at 2 exists.
  return m_body.getSize() > 3 && m_body.byteAt(2) == '2' &&
         findNoCase(m_header.valueOf("X-Mailer"), "GroupWise") != std::string_view::npos;
}

bool MimeMessage2::isSignedData() const {
  return isPkcs7Mime() && (isGroupWiseBody() || m_contentType.m_smimeType.beginsWith("signed-data") ||
                           m_contentType.m_protocol.containsSubstring("signature"));
}

bool MimeMessage2::isPkcs7NotSignedData() const {
  return isPkcs7Mime() && !m_contentType.m_smimeType.beginsWith("signed-data") && !isGroupWiseBody();
}

// For a body that isPkcs7Mime() accepts, exactly one of this and isSignedData() is true. With
// neither smime-type nor protocol, and no GroupWise body, it counts as encrypted.
bool MimeMessage2::isEncryptedData() const {
  return isPkcs7NotSignedData() && !m_contentType.m_protocol.containsSubstring("signature");
}

// Looks through the whole tree, but can't see a signature inside an encrypted body that hasn't
// been opened.
bool MimeMessage2::containsSignature() const {
  return isMultipartSigned() || isSignedData() ||
         std::any_of(m_parts.begin(), m_parts.end(), [](const Part& part) { return part->containsSignature(); });
}

bool MimeMessage2::containsEncryptedData() const {
  return isEncryptedData() ||
         std::any_of(m_parts.begin(), m_parts.end(), [](const Part& part) { return part->containsEncryptedData(); });
}

// ---- Containers ----

void MimeMessage2::becomeMultipart(const char* type, LogBase& log) {
  // Drops all header fields, parts and bodies, so whatever is to stay has to be taken out before.
  clear();
  StringBuffer boundary;
  generateMimeBoundary(boundary);
  m_contentType.m_contentType.setString(type);
  m_contentType.m_boundary.setStringSb(boundary);
  // Type and boundary were set in the members directly, and one call writes both into the field.
  updateContentTypeField(log);
}

void MimeMessage2::newMultipartReport(const char* reportType, LogBase& log) {
  becomeMultipart("multipart/report", log);
  m_contentType.m_reportType.setString(orEmpty(reportType));
  m_contentType.m_reportType.toLowerCase();
  // becomeMultipart() has written the field without the report type, so it is written again.
  updateContentTypeField(log);
}

void MimeMessage2::newMessageRfc822(std::string_view message, LogBase& log) {
  // `message` must not be a view into this object's body or received text, which end here.
  clear();
  setContentType("message/rfc822", true, log);
  setBodyRaw(message.data(), message.size());
}

}  // namespace tolvane
