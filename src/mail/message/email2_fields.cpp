// The header of an e-mail or a part: its fields, and the values that are kept beside them.
#include <string>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/message/email2.h"
#include "mail/mime/mime_message.h"
#include "text/date_parser.h"

namespace tolvane {

namespace {

// This control field holds the address that bounces go to. setFrom writes it and
// getSmtpReversePath asks it first. Its name begins with "QXX-", so removeControlFields takes it
// out as well.
constexpr const char* kBounceAddress = "QXX-Bounce-Address";

// Null counts as an empty text. The result is a view into the caller's text and holds only as long
// as that text does.
std::string_view trimmed(const char* text) { return trimmedView(text ? text : ""); }

// Encoded words in a script's text count as what they stand for.
bool readMailbox(const char* text, _qxEmailAddress& mailbox, LogBase& log) {
  // The address is cut out before the name is decoded, so a '<' or '@' that appears only in the
  // decoded name can't be mistaken for part of the address.
  if (!mailbox.loadSingleEmailAddr(text, log)) return false;
  mailbox.decodeName(log);
  return true;
}

}  // namespace

// ---- Any field ----

// The fields whose values are kept beside the header. False for all others.
bool Email2::setParsedField(std::string_view name, const char* value, bool atFront, LogBase& log) {
  // The value must not be null, because the From branch makes a view of it; both callers turn null
  // into "" first. The wish to stand in front counts only for Content-Type and
  // Content-Disposition, as the setters of the other fields take no such parameter.
  const auto is = [name](std::string_view wanted) { return sameNoCase(name, wanted); };
  if (is("Content-Transfer-Encoding")) {
    setTransferEncoding(value, log);
  } else if (is("Content-ID")) {
    setContentId(value, log);
  } else if (is("Content-Type")) {
    // A refused type still counts as handled. With false the callers would write the field
    // themselves, and the header would contradict the body or the parts.
    if (!canHaveType(value, log)) return true;
    m_header.replaceFieldEx(name, value, atFront, false, log);
    _qxCharset charset;
    m_contentType.loadFromHeaderValue(m_header.valueOf(name), charset, log);
    // A part that keeps its charset notes it for itself. Otherwise the charset goes to the shared
    // record, and only while that has none, so a later field doesn't change a charset already
    // chosen.
    if (m_keepsCharset) {
      m_attachmentCodePage = uint32_t(charset.getCodePage());
    } else if (m_common->codePage() == 0) {
      m_common->m_charset.copyFrom(charset);
    }
  } else if (is("Content-Disposition")) {
    m_header.replaceFieldEx(name, value, atFront, false, log);
    // A temporary MIME message takes the value apart into disposition and file name.
    MimeMessage2 parsed;
    parsed.setHeaderField("Content-Disposition", value, log);
    m_disposition.setString(parsed.getDisposition());
    m_filename.setString(parsed.getFilename());
  } else if (is("Date")) {
    setDate(value, log);
  } else if (is("From")) {
    // An '@' tells a mailbox from a bare name. "Sales" changes the name alone, and the address
    // stays as it was.
    if (std::string_view(value).find('@') != std::string_view::npos) {
      setFromText(value, log);
    } else {
      setFromName(value, log);
      // This must follow setFromName, which writes the From field itself from name and address.
      // Here the given text takes its place.
      m_header.replaceField(name, value, log);
    }
  } else if (is("Reply-To")) {
    setReplyTo(value, log);
  } else {
    return false;
  }
  return true;
}

// Parts have types of their own. As anything but a multipart message, the receiver would see them as one long text.
bool Email2::canHaveType(const char* value, LogBase& log) const {
  // A multipart type fits only while the body is empty, another type only while there are no
  // parts. An e-mail with two parts and no body can become "multipart/related" but not
  // "text/html". An empty type counts as not multipart, and removeHeaderField relies on that.
  const bool isEnclosure = beginsNoCase(trimmed(value), "multipart/");
  if (isEnclosure ? m_body->isEmpty() : m_parts->empty()) return true;
  return refuse("This content type does not fit the e-mail, which keeps its own.", "contentType", value, log);
}

void Email2::setHeaderField(const char* name, const char* value, bool atFront, LogBase& log) {
  const std::string_view field = trimmed(name);
  if (field.empty()) return;
  // That the field was set is what counts here, whatever its value, even an empty one.
  if (sameNoCase(field, "QXX-FileDistList")) m_common->m_choseFileDistList = true;
  if (!value) value = "";
  if (!setParsedField(field, value, atFront, log)) m_header.replaceFieldEx(field, value, atFront, true, log);
}

void Email2::addHeaderField(const char* name, const char* value, bool atFront, LogBase& log) {
  const std::string_view field = trimmed(name);
  if (field.empty()) return;
  if (!value) value = "";
  // Fields that setParsedField handles are replaced here too, so adding a Content-Type twice
  // leaves the later one. Only other names can be added beside a field of the same name.
  if (!setParsedField(field, value, atFront, log)) m_header.addField(field, value, atFront, log);
}

void Email2::removeHeaderField(const char* name) {
  const std::string_view field = trimmed(name);
  LogNull quiet;
  // An e-mail with parts keeps its Content-Type, and the call then does nothing. The refusal goes
  // to a null log, since the caller asked for no new type.
  if (field.empty() || (sameNoCase(field, "content-type") && !canHaveType("", quiet))) return;
  m_header.removeField(field, true);
  // The values beside the header must go with their field. Otherwise they would still be given as
  // answers, and the next refreshContentTypeHeader would write the removed type again.
  const auto is = [field](std::string_view wanted) { return sameNoCase(field, wanted); };
  if (is("to")) m_to.change().deleteAll();
  if (is("cc")) m_cc.change().deleteAll();
  if (is("from")) m_from.clear();
  if (is("content-type")) m_contentType.clear();
  if (is("content-transfer-encoding")) m_transferEncoding.clear();
  if (is("content-id")) m_contentId.clear();
  if (is("content-disposition")) {
    m_disposition.clear();
    m_filename.clear();
  }
}

void Email2::removeControlFields() {
  const int before = m_header.getNumFields();
  for (const char* prefix : {"QXX-", "QXZ-"}) m_header.removeFieldsWithPrefix(prefix);
  if (m_header.getNumFields() < before) m_header.noteChange("QXX-");  // the bytes that came still have them
}

// No flag is kept for this: the answer rests on two control fields in the header. Ask before
// removeControlFields, which takes out names that begin this way.
bool Email2::isPart() const { return m_header.hasField("QXZ-HeaderOnly") || m_header.hasField("qxx-imap-numAttach"); }

void Email2::getHeaderText(StringBuffer& out, LogBase& log) const {
  // Without fields nothing is appended, not even the closing CRLF.
  if (m_header.getNumFields() == 0) return;
  m_header.getMimeHeader(out, {.codePage = m_common->codePage()}, log);
  out.appendCRLF();
}

void Email2::getTermValue(const char* name, StringBuffer& out) const {
  // "body" is no header field here but stands for the content, so a header field of that name
  // can't be reached this way.
  if (sameNoCase(name, "body")) {
    out.append(getEffectiveBodyData());
  } else {
    m_header.getReadableValue(name, out);
  }
}

// ---- Sender and answers ----

void Email2::writeMailboxField(const char* name, const _qxEmailAddress& mailbox, LogBase& log) {
  StringBuffer value;
  const uint32_t codePage = m_common->codePage();
  mailbox.emitSelfAsMimeField(codePage, true, true, useQEncoding(codePage), value, log);
  m_header.replaceField(name, value.getString(), log);
}

// Bounces go to the sender, unless somebody said where else.
void Email2::setFrom(std::string_view name, std::string_view address, LogBase& log) {
  // The old address is copied before the record changes, because the bounce field is compared with
  // it below. For the same reason name and address must not be views into m_from; setFromAddress
  // and setFromName pass copies of the half they keep.
  const std::string former(m_from.m_address.view());
  m_from.set(name, address);
  writeMailboxField("From", m_from, log);
  if (m_from.m_address.isEmpty()) return;
  const MimeField* const bounces = m_header.findField(kBounceAddress);
  // A bounce address equal to the old sender follows the new one, any other stays. If the sender
  // changes from A to B, a field with A becomes B, but one with C remains C. Without the field it
  // is created. An empty new address has already returned above and leaves the field alone.
  if (!bounces || (!former.empty() && bounces->value().view() == former)) {
    m_header.replaceField(kBounceAddress, m_from.m_address.getString(), log);
  }
}

void Email2::setFromAddress(const char* address, LogBase& log) {
  std::string_view plain = trimmed(address);
  // Without an '@' the call changes nothing. Otherwise one pair of angle brackets is removed and
  // the present name is kept.
  if (plain.find('@') == plain.npos) return;
  if (plain.starts_with('<') && plain.ends_with('>')) plain = plain.substr(1, plain.size() - 2);
  setFrom(std::string(m_from.m_friendlyName.view()), plain, log);
}

void Email2::setFromText(const char* text, LogBase& log) {
  _qxEmailAddress mailbox;
  // A text that can't be read leaves the sender as it was.
  if (readMailbox(text, mailbox, log)) setFrom(mailbox.m_friendlyName.view(), mailbox.m_address.view(), log);
}

void Email2::setFromName(const char* name, LogBase& log) {
  setFrom(trimmed(name), std::string(m_from.m_address.view()), log);
}

void Email2::setReplyTo(const char* text, LogBase& log) {
  ExtPtrArray list;
  // The parser fills the list with new mailboxes, and the list frees them when it goes. A blank
  // text isn't parsed and leaves it empty.
  list.ownsObjects = true;
  if (!trimmed(text).empty()) _qxEmailAddress::parseOneOrSeveral(text, list, log);
  for (int i = 0; i < list.getSize(); ++i) static_cast<_qxEmailAddress*>(list.elementAt(i))->decodeName(log);
  StringBuffer value;
  const uint32_t codePage = m_common->codePage();
  _qxEmailAddress::emitAsMimeField(list, codePage, true, true, useQEncoding(codePage), value, log);
  m_header.replaceField("Reply-To", value.getString(), log);
}

void Email2::getFromText(StringBuffer& out, LogBase& log) const {
  StringBuffer text;
  // The record answers only if it has an address. Otherwise the field is given as it stands in the
  // header, so a sender that couldn't be read is still shown.
  if (!m_from.m_address.isEmpty()) m_from.emitSelfAsMimeField(m_common->codePage(), true, false, true, text, log);
  out.append(text.isEmpty() ? m_header.valueOf("From") : text.view());
}

void Email2::getFromName(StringBuffer& out, LogBase&) const {
  // If the address is known but has no name, the answer is empty and the field isn't searched.
  if (!m_from.m_friendlyName.isEmpty() || !m_from.m_address.isEmpty()) {
    out.append(m_from.m_friendlyName.view());
    return;
  }
  const std::string_view field = m_header.valueOf("From");
  // Without a '<' the whole field counts as the name. From "Sales" <...> the quoted word is left,
  // and then each quote is removed on its own, so a lone quote gives an empty name.
  std::string_view name = trimmedView(field.substr(0, field.find('<')));
  if (name.starts_with('"')) name.remove_prefix(1);
  if (name.ends_with('"')) name.remove_suffix(1);
  out.append(name);
}

void Email2::getSmtpReversePath(StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "getSmtpReversePath", log.m_verboseLogging);
  // Tries one source and reports whether it gave an address. The output is set only on success, so
  // the chain below stops at the first usable source, and its order is the order of preference.
  const auto take = [&](std::string_view value, const char* source) {
    _qxEmailAddress mailbox;
    StringBuffer address;
    if (mailbox.loadSingleEmailAddr(std::string(value).c_str(), log)) address.setString(mailbox.m_address.view());
    address.removeChar('<');
    address.removeChar('>');
    address.trimWhitespace();
    if (address.isEmpty()) return false;
    out.setStringSb(address);
    if (log.m_verboseLogging) log.LogDataSb(source, out);
    return true;
  };
  // Cleared first, so that the result is empty if no source has an address.
  out.clear();
  if (take(m_header.valueOf(kBounceAddress), "fromQxxBounceAddr") ||
      take(m_header.valueOf("return-path"), "fromReturnPath") || take(m_from.m_address.view(), "fromAddr822") ||
      take(m_header.valueOf("from"), "fromMimeHeader") || take(m_header.valueOf("reply-to"), "fromReplyTo")) {
    return;
  }
  if (log.m_verboseLogging) log.LogDataSb("fromNothing", out);
}

// ---- Date ----

void Email2::setDate(const char* text, LogBase& log) {
  // A date set from outside counts as chosen, and refreshDate then leaves it alone. A blank text
  // makes the record the present time.
  m_isDateMade = false;
  if (trimmed(text).empty()) {
    m_date.getCurrentGmt();
  } else {
    DateParser::parseRfc822Date(text, m_date, log);
  }
  m_header.replaceField("Date", text, log);
}

void Email2::setDateNow(LogBase& log) {
  StringBuffer now;
  DateParser::generateCurrentDateRFC822(now);
  setDate(now.getString(), log);
  // This must come after setDate, which resets the mark. With it set, refreshDate makes a new date
  // each time it is called.
  m_isDateMade = true;
}

void Email2::refreshDate(LogBase& log) {
  if (m_isDateMade || !m_header.hasField("Date")) setDateNow(log);
}

// ---- How it shall be sent ----

void Email2::setWish(const char* field, bool on) {
  LogNull quiet;
  // A wish is on while its field is there; switching it off removes the field instead of writing a
  // "NO".
  on ? m_header.replaceField(field, "YES", quiet) : m_header.removeField(field, true);
}

void Email2::copyWishesFrom(const Email2& other) {
  m_common->copyWishesFrom(*other.m_common);
  // These two are only switched on. If the other e-mail isn't to be signed, this one keeps its own
  // wish.
  if (other.isToBeSigned()) setToBeSigned(true);
  if (other.isToBeEncrypted()) setToBeEncrypted(true);
}

// ---- What is said of the content ----

// The charset stands in the field only; the record has all the rest.
void Email2::refreshContentTypeHeader(LogBase& log) {
  // Only a text that keeps its charset is written with its own code page; other content gets the
  // charset of the shared record. Such a text also loses its flowed format, as that would let a
  // reader join the lines of a file.
  const bool isOwn = m_keepsCharset && typeBeginsWith("text/");
  _qxCharset own;
  if (isOwn) {
    m_contentType.m_formatFlowed = false;
    own.setByCodePage(int32_t(m_attachmentCodePage));
  }
  StringBuffer value;
  m_contentType.buildHeaderValue(value, isOwn ? own : m_common->m_charset, !isOwn, true);
  m_header.replaceField("Content-Type", value.getString(), log);
}

void Email2::setContentType(const TypeChange& change, LogBase& log) {
  // The texts may be those of the present record. A type may come with parameters, such as the method of a calendar.
  _qxContentType type;
  _qxCharset charset;
  if (!trimmed(change.type).empty()) type.loadFromHeaderValue(change.type, charset, log);
  // Without a new type the present one stays, and without either it is text/plain. The new record
  // starts empty, so an old name or boundary is lost unless the change names it again.
  if (type.m_contentType.isEmpty()) type.m_contentType.setStringSb(m_contentType.m_contentType);
  if (type.m_contentType.isEmpty()) type.m_contentType.setString("text/plain");
  // Null leaves what the type text itself brought, while an empty value clears it. Control
  // characters are dropped, as a line break would end the header line: "a", CR, LF, "b" becomes
  // "ab". The cast keeps bytes above 127 from counting as negative.
  const auto take = [](StringBuffer& out, const char* value) {
    if (!value) return;
    std::string clean(trimmed(value));
    std::erase_if(clean, [](char c) { return uint8_t(c) < 32 || c == 127; });
    out.setString(clean);
  };
  take(type.m_name, change.name);
  take(type.m_protocol, change.protocol);
  take(type.m_micalg, change.micalg);
  take(type.m_boundary, change.boundary);
  take(type.m_smimeType, change.smimeType);
  take(type.m_typeParam, type.m_contentType.containsSubstring("multipart") ? nullptr : change.typeParam);
  type.m_typeParam.toLowerCase();
  m_contentType.copyFrom(type);
  if (charset.getCodePage() != 0) m_attachmentCodePage = uint32_t(charset.getCodePage());
  // The code page of the change applies to the whole e-mail, so it is taken only for types that
  // carry text. With image/png it is ignored. It must be set before the header is written, which
  // shows it.
  if (change.codePage && (typeBeginsWith("text") || m_contentType.m_typeParam.beginsWith("text") ||
                          hasType("multipart/signed") || typeBeginsWith("message"))) {
    m_common->m_charset.setByCodePage(int32_t(change.codePage));
  }
  refreshContentTypeHeader(log);
}

void Email2::setMicalg(const char* micalg, LogBase& log) {
  m_contentType.m_micalg.setString(trimmed(micalg));
  refreshContentTypeHeader(log);
}

void Email2::setTransferEncoding(const char* encoding, LogBase& log) {
  m_transferEncoding.setString(trimmed(encoding));
  m_header.replaceField("Content-Transfer-Encoding", encoding, log);
}

void Email2::setTransferEncodingTree(const char* encoding, LogBase& log) {
  // A multipart keeps its own encoding, since only its texts are meant. The walk visits nested
  // parts at every depth but sets only text and EDIFACT parts, so images keep theirs. The lambda
  // gets itself as an argument because it can't call itself by name.
  if (!isMultipart()) setTransferEncoding(encoding, log);
  const auto setBelow = [&](const auto& self, const Email2& part) -> void {
    for (const Part& child : *part.m_parts) {
      if (child->typeBeginsWith("text/") || child->typeContains("edifact")) child->setTransferEncoding(encoding, log);
      self(self, *child);
    }
  };
  setBelow(setBelow, *this);
}

void Email2::setDispositionAndFilename(const char* disposition, const char* filename, LogBase& log) {
  // Both texts are copied before the fields change, because setFilename passes the present
  // disposition, which may lie in the field that is overwritten.
  std::string kind(trimmed(disposition));
  const std::string name(trimmed(filename));
  // A file name can't stand alone. What the HTML body shows is no attachment.
  if (kind.empty() && !name.empty()) kind = m_contentId.isEmpty() ? "attachment" : "inline";
  m_disposition.setString(kind);
  m_filename.setString(name);
  StringBuffer value(kind);
  if (!name.empty()) {
    value.append("; filename=");
    appendQuotedValue(value, name);
  }
  m_header.replaceField("Content-Disposition", value.getString(), log);
}

void Email2::setFilename(const char* filename, LogBase& log) {
  // Most programs name a file beside its type, too, and some readers show that name.
  const std::string_view beside = m_contentType.m_name.view();
  // Decided before the file name changes. If both names are "a.txt", a new name "b.txt" goes to
  // both; if the type says "x.txt", that one stays. An emptied file name leaves the name beside
  // the type as it is.
  const bool isSameName = !beside.empty() && (m_filename.isEmpty() || m_filename.view() == beside);
  setDispositionAndFilename(getDisposition(), filename, log);
  if (!isSameName || m_filename.isEmpty()) return;
  m_contentType.m_name.setStringSb(m_filename);
  refreshContentTypeHeader(log);
}

void Email2::setDisposition(const char* disposition, LogBase& log) {
  // The name is copied, since the call sets the same field that it would otherwise point into.
  setDispositionAndFilename(disposition, std::string(m_filename.view()).c_str(), log);
}

void Email2::setAttachmentCodePage(uint32_t codePage, LogBase& log) {
  // The header shows this code page only for a text that keeps its charset;
  // refreshContentTypeHeader decides that.
  m_attachmentCodePage = codePage;
  refreshContentTypeHeader(log);
}

void Email2::setContentId(const char* contentId, LogBase& log) {
  m_contentId.setString(trimmed(contentId));
  m_header.replaceField("Content-ID", m_contentId.getString(), log);
}

}  // namespace tolvane
