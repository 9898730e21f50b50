// Recipients and header fields.
#include <string>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/message/cls_email.h"
#include "mail/message/cls_email_text.h"
#include "mail/mime/header_text.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"

namespace tolvane {

namespace {

// Takes one bracket off each end, each on its own: <id> and <id both give id. The result views the
// memory of the argument and may not outlive it.
std::string_view withoutBrackets(std::string_view id) {
  id = trimmedView(id);
  if (id.starts_with('<')) id.remove_prefix(1);
  if (id.ends_with('>')) id.remove_suffix(1);
  return id;
}

bool addMailbox(Email2& email, int kind, const XString& name, const XString& address, LogBase& log) {
  const std::string person = trimmed(name), place = trimmed(address);
  log.LogData("name", person.c_str());
  log.LogData("address", place.c_str());
  if (place.empty()) return refuse("No Email Address was provided", log);
  // A name that only repeats the address says nothing.
  const bool isRepeated = kind != Email2::kBcc && person == place;
  // The charset is chosen before the recipient is added, from the name as it was given. A To or Cc
  // whose name equals its address is then added with an empty name, while a Bcc keeps the name it
  // was given.
  if (kind != Email2::kBcc) email.chooseCharsetIfNecessary(name.view(), log);  // nobody sees the others
  return email.addRecipient(kind, isRepeated ? "" : person.c_str(), place.c_str(), log) ||
         refuse("invalid email address", log);
}

}  // namespace

// ---- Recipients ----

bool ClsEmail::addRecipient(const char* method, int kind, const XString& name, const XString& address) {
  return runQuietly(method, [&](Email2& email, LogBase& log) { return addMailbox(email, kind, name, address, log); });
}

bool ClsEmail::AddTo(const XString& name, const XString& address) {
  return addRecipient("AddTo", Email2::kTo, name, address);
}
bool ClsEmail::AddCC(const XString& name, const XString& address) {
  return addRecipient("AddCC", Email2::kCc, name, address);
}
bool ClsEmail::AddBcc(const XString& name, const XString& address) {
  return addRecipient("AddBcc", Email2::kBcc, name, address);
}

bool ClsEmail::addRecipients(const char* method, int kind, const XString& list) {
  return run(method, [&](Email2&, LogBase& log) { return addRecipientList(list, kind, log); });
}

// Checks for content itself, so it does not depend on the run in addRecipients. One accepted
// address is enough for success: with two good ones among three entries the result is true, and it
// does not tell of the third.
bool ClsEmail::addRecipientList(const XString& list, int32_t kind, LogBase& log) {
  const StringBuffer addresses(trimmedView(list.view()));
  log.LogDataSb("addresses", addresses);
  if (addresses.isEmpty()) return refuse("No email addresses.", log);
  if (!checkEmail(log)) return false;
  m_email->chooseCharsetIfNecessary(addresses.view(), log);
  return m_email->addMultipleRecipients(kind, addresses.getString(), log) > 0 ||
         refuse("No valid email addresses found.", log);
}

bool ClsEmail::AddMultipleTo(const XString& list) { return addRecipients("AddMultipleTo", Email2::kTo, list); }
bool ClsEmail::AddMultipleCC(const XString& list) { return addRecipients("AddMultipleCC", Email2::kCc, list); }
bool ClsEmail::AddMultipleBcc(const XString& list) { return addRecipients("AddMultipleBcc", Email2::kBcc, list); }

void ClsEmail::ClearTo() {
  look([](Email2& email) { email.clearRecipients(Email2::kTo); });
}
void ClsEmail::ClearCC() {
  look([](Email2& email) { email.clearRecipients(Email2::kCc); });
}
void ClsEmail::ClearBcc() {
  look([](Email2& email) { email.clearRecipients(Email2::kBcc); });
}

bool ClsEmail::getRecipient(const char* method, int kind, int32_t index, XString& out) {
  return readText(method, out, [=](const Email2& email, StringBuffer& text, LogBase& log) {
    return email.getRecipientFull(kind, index, text, log);
  });
}
bool ClsEmail::GetTo(int32_t index, XString& out) { return getRecipient("GetTo", Email2::kTo, index, out); }
bool ClsEmail::GetCC(int32_t index, XString& out) { return getRecipient("GetCC", Email2::kCc, index, out); }
bool ClsEmail::GetBcc(int32_t index, XString& out) { return getRecipient("GetBcc", Email2::kBcc, index, out); }
// Failure shows in the result alone, as nothing is logged. Missing content counts as failure too.
bool ClsEmail::getToNoLog(int32_t index, StringBuffer& out) {
  LogNull quiet;
  return m_email && m_email.view().getRecipientFull(Email2::kTo, index, out, quiet);
}

// Behind the last one these give an empty text.
bool ClsEmail::getRecipientPart(int kind, int32_t index, StringBuffer _qxEmailAddress::*part, XString& out) {
  const CritSecExitor lock(this);
  // Emptied before the search, so nothing of an earlier call remains. A missing mailbox or missing
  // content counts as success, so true does not prove that the index exists.
  out.clear();
  const _qxEmailAddress* const mailbox = m_email ? m_email.view().getRecipient(kind, index) : nullptr;
  return !mailbox || out.setFromSbUtf8(mailbox->*part);
}
bool ClsEmail::GetToAddr(int32_t index, XString& out) {
  return getRecipientPart(Email2::kTo, index, &_qxEmailAddress::m_address, out);
}
bool ClsEmail::GetCcAddr(int32_t index, XString& out) {
  return getRecipientPart(Email2::kCc, index, &_qxEmailAddress::m_address, out);
}
bool ClsEmail::GetBccAddr(int32_t index, XString& out) {
  return getRecipientPart(Email2::kBcc, index, &_qxEmailAddress::m_address, out);
}
bool ClsEmail::GetCcName(int32_t index, XString& out) {
  return getRecipientPart(Email2::kCc, index, &_qxEmailAddress::m_friendlyName, out);
}
bool ClsEmail::GetBccName(int32_t index, XString& out) {
  return getRecipientPart(Email2::kBcc, index, &_qxEmailAddress::m_friendlyName, out);
}
bool ClsEmail::GetToName(int32_t index, XString& out) {
  // The result needs no test: without such a recipient the text has been emptied, and an empty
  // name comes of it.
  getRecipientPart(Email2::kTo, index, &_qxEmailAddress::m_friendlyName, out);
  // A copy is needed, since name views it while out is overwritten below. 'Ann' gives Ann, a quote
  // at one end alone goes too, and quotes inside the name stay. GetCcName and GetBccName do not
  // take quotes off.
  const std::string quoted(out.view());
  std::string_view name = quoted;
  if (name.starts_with('\'')) name.remove_prefix(1);
  if (name.ends_with('\'')) name.remove_suffix(1);
  return out.setFromUtf8N(name.data(), name.size());
}

void ClsEmail::getAllRecipientAddresses(ExtPtrArraySb& out, LogBase& log) {
  look([&](const Email2& email) { email.getAllRecipientAddressesA(out, m_replacePatterns, log); });
}

void ClsEmail::getSmtpReversePath(StringBuffer& out, LogBase& log) {
  look([&](const Email2& email) {
    email.getSmtpReversePath(out, log);
    // The patterns come before the removal, because a replacement can itself bring in a line end
    // or a bracket, and in an SMTP command that would end the address early. A result of a>b
    // becomes ab.
    Email2::applyReplacePatterns(m_replacePatterns, out);
    // What was put in stays within the address.
    for (const char c : {'\r', '\n', '<', '>'}) out.removeChar(c);
  });
}

// ---- Fields of the message ----

bool ClsEmail::addHeaderFieldUtf8(const char* name, const char* value, LogBase& log) {
  return addField(name, value, false, log);
}

bool ClsEmail::addField(const char* name, const char* value, bool further, LogBase& log) {
  if (!checkEmail(log)) return false;
  m_email->chooseCharsetIfNecessary(value ? value : "", log);
  // The transfer encoding concerns the bodies and is not just a line of text, so it is set on the
  // tree of parts. The name is matched with spaces trimmed and in any case of letters, and further
  // makes no difference here.
  if (sameNoCase(trimmedView(name ? name : ""), "Content-Transfer-Encoding")) {
    m_email->setTransferEncodingTree(value, log);
  } else if (further) {
    m_email->addHeaderField(name, value, m_prependHeaders, log);
  } else {
    m_email->setHeaderField(name, value, m_prependHeaders, log);
  }
  return true;
}

void ClsEmail::AddHeaderField(const XString& name, const XString& value) {
  runQuietly("AddHeaderField",
             [&](Email2&, LogBase& log) { return addField(name.getUtf8(), value.getUtf8(), false, log); });
}
// Differs from AddHeaderField only in further, so the field goes through addHeaderField and not
// setHeaderField. Neither method tells its caller of a failure.
void ClsEmail::AddHeaderField2(const XString& name, const XString& value) {
  runQuietly("AddHeaderField2",
             [&](Email2&, LogBase& log) { return addField(name.getUtf8(), value.getUtf8(), true, log); });
}
void ClsEmail::RemoveHeaderField(const XString& name) {
  const CritSecExitor lock(this);
  emailRemoveHeaderField(name.getUtf8());
}
// Takes no lock of its own, which is why RemoveHeaderField takes one first. Without content
// nothing happens.
void ClsEmail::emailRemoveHeaderField(const char* name) {
  if (m_email) m_email->removeHeaderField(name);
}

// The three refusals keep apart a missing name, an e-mail without content and a field that is not
// there. Encoded words are not decoded at this level; GetHeaderField does that with the text it
// gets from here.
bool ClsEmail::getHeaderFieldUtf8(const char* name, StringBuffer& out, LogBase& log) {
  const CritSecExitor lock(this);
  const std::string_view field = trimmedView(name ? name : "");
  if (field.empty()) return refuse("Field name is missing", log);
  if (!m_email) return refuse("This is an empty email object.", log);
  if (m_email.view().header().getFieldValue(field, out)) return true;
  return refuse("Header field does not exist", "fieldName", StringBuffer(field), log);
}
bool ClsEmail::getHeaderFieldNoLog(const char* name, StringBuffer& out) {
  LogNull quiet;
  return getHeaderFieldUtf8(name, out, quiet);
}
bool ClsEmail::getHeaderFieldX(const char* name, XString& out, LogBase& log) {
  StringBuffer value;
  const bool found = getHeaderFieldUtf8(name, value, log);
  // Handed over whether the field was found or not, so the caller's text does not keep an older
  // value.
  out.takeUtf8Sb(value);
  return found;
}

bool ClsEmail::GetHeaderField(const XString& name, XString& out) {
  return readText("GetHeaderField", out, [&](const Email2&, StringBuffer& text, LogBase& log) {
    if (!getHeaderFieldUtf8(name.getUtf8(), text, log)) return false;
    decodeEncodedWords(text, log);
    return true;
  });
}
// The result is true whatever the index, as it is in GetHeaderFieldValue, so a caller cannot find
// the end of the header by it.
bool ClsEmail::GetHeaderFieldName(int32_t index, XString& out) {
  lookText(out, [=](const Email2& email, StringBuffer& text) { email.header().getFieldNameAt(index, text); });
  return true;
}
bool ClsEmail::GetHeaderFieldValue(int32_t index, XString& out) {
  lookText(out, [=](const Email2& email, StringBuffer& text) {
    LogNull quiet;
    if (email.header().getFieldValueAt(index, text)) decodeEncodedWords(text, quiet);
  });
  return true;
}
bool ClsEmail::GetMbHeaderField(const XString& name, const XString& charset, DataBuffer& out) {
  return runQuietly("GetMbHeaderField", [&](const Email2& email, LogBase& log) {
    StringBuffer value;
    // Nothing is tested here, so a missing field is not told apart from an empty one.
    email.header().getReadableValue(trimmed(name), value);
    const std::string wanted = trimmed(charset);
    // Emptied before the conversion, so bytes of an earlier use do not remain. An empty charset
    // then stands for utf-8.
    out.clear();
    const Kept kept = EncodingConvert().convertToCharset(CodePage::utf8, wanted.empty() ? "utf-8" : wanted.c_str(),
                                                         value.getString(), value.getSize(), out, log);
    return kept || refuse(kept, wanted, log);
  });
}
bool ClsEmail::HasHeaderMatching(const XString& name, const XString& pattern, bool caseSensitive) {
  return runQuietly("HasHeaderMatching", [&](const Email2& email, LogBase&) {
    // Only the name is trimmed; spaces at the ends of the pattern count.
    return email.header().hasFieldMatching(trimmed(name), pattern.getUtf8(), caseSensitive);
  });
}

// ---- Fields of the parts ----

void ClsEmail::AddAttachmentHeader(int32_t index, const XString& name, const XString& value) {
  ask("AddAttachmentHeader", true, [&](LogBase& log) {
    Email2* const part = attachmentAt(index, log);
    if (!part) return;
    part->setHeaderField(name.getUtf8(), value.getUtf8(), false, log);
    // The field is set on the part directly, so the e-mail has to be told of the change
    // afterwards. AddRelatedHeader ends the same way with noteChangeOfRelatedItem.
    noteChangeOfAttachment(*part);
  });
}
void ClsEmail::AddRelatedHeader(int32_t index, const XString& name, const XString& value) {
  ask("AddRelatedHeader", false, [&](LogBase& log) {
    log.LogDataLong("index", index);
    Email2* const part = relatedItemAt(index, log);
    if (!part) return refuse("Failed to find related sub-part.", log);
    part->setHeaderField(name.getUtf8(), value.getUtf8(), false, log);
    noteChangeOfRelatedItem();
    return true;
  });
}
bool ClsEmail::GetAttachmentHeader(int32_t index, const XString& name, XString& out) {
  return askText("GetAttachmentHeader", true, out, [&](StringBuffer& text, LogBase& log) {
    const Email2* const part = attachmentAt(index, log);
    // A field that is there but empty counts as not found. GetAltHeaderField differs: an empty
    // field gives true, and the log says whether the name, the part or the field was missing.
    return part && part->header().getFieldValue(trimmed(name), text) && !text.isEmpty();
  });
}
bool ClsEmail::GetAltHeaderField(int32_t index, const XString& name, XString& out) {
  return askText("GetAltHeaderField", true, out, [&](StringBuffer& text, LogBase& log) {
    const std::string field = trimmed(name);
    if (field.empty()) return refuse("Field name is missing", log);
    const Email2* const part = alternativeAt(index);
    if (!part) return refuse("Alternative does not exist", "index", index, log);
    if (part->header().getFieldValue(field, text)) return true;
    return refuse("Header field does not exist", "fieldName", field.c_str(), log);
  });
}

// The part may be null, so callers pass on what attachmentAt or relatedItemAt found without a
// test. A missing part, a missing field and an empty attribute end alike: false, with both names
// in the log. Asked for charset in Content-Type, it seeks the value behind charset= in that field.
bool ClsEmail::getPartAttribute(const Email2* part, const XString& field, const XString& attribute, StringBuffer& out,
                                LogBase& log) {
  if (part && part->header().getFieldAttribute(trimmed(field), trimmed(attribute), out) && !out.isEmpty()) return true;
  log.LogDataX("fieldName", field);
  log.LogDataX("attrName", attribute);
  return false;
}
bool ClsEmail::GetAttachmentAttr(int32_t index, const XString& field, const XString& attribute, XString& out) {
  return askText("GetAttachmentAttr", false, out, [&](StringBuffer& text, LogBase& log) {
    return getPartAttribute(attachmentAt(index, log), field, attribute, text, log);
  });
}
bool ClsEmail::GetRelatedAttr(int32_t index, const XString& field, const XString& attribute, XString& out) {
  return askText("GetRelatedAttr", false, out, [&](StringBuffer& text, LogBase& log) {
    return getPartAttribute(relatedItemAt(index, log), field, attribute, text, log);
  });
}

// ---- Identifiers and types of the parts ----

bool ClsEmail::GetAttachmentContentType(int32_t index, XString& out) {
  return askText("GetAttachmentContentType", true, out, [=, this](StringBuffer& text, LogBase& log) {
    const Email2* const part = attachmentAt(index, log);
    return part && text.append(part->getContentType());
  });
}
bool ClsEmail::GetAttachmentContentID(int32_t index, XString& out) {
  return askText("GetAttachmentContentID", true, out, [=, this](StringBuffer& text, LogBase& log) {
    const Email2* const part = attachmentAt(index, log);
    // A Content-ID stands in angle brackets in the header, while a cid: link in HTML has it bare.
    // Without the brackets the two can be compared directly.
    return part && text.append(withoutBrackets(part->getContentId()));
  });
}
bool ClsEmail::GetRelatedContentType(int32_t index, XString& out) {
  return askText("GetRelatedContentType", true, out, [=, this](StringBuffer& text, LogBase& log) {
    const Email2* const part = relatedItemAt(index, log);
    return part && text.append(part->getContentType());
  });
}
bool ClsEmail::GetRelatedContentID(int32_t index, XString& out) {
  return askText("GetRelatedContentID", true, out, [=, this](StringBuffer& text, LogBase& log) {
    const Email2* const part = relatedItemAt(index, log);
    return part && text.append(withoutBrackets(part->getContentId()));
  });
}
bool ClsEmail::GetRelatedContentLocation(int32_t index, XString& out) {
  return askText("GetRelatedContentLocation", true, out, [=, this](StringBuffer& text, LogBase& log) {
    const Email2* const part = relatedItemAt(index, log);
    return part && text.append(trimmedView(part->header().valueOf("Content-Location")));
  });
}

// ---- Encoded words ----

namespace {

// The text in the charset, or in UTF-8, which is named then, when the charset lacks a letter.
void inCharset(const XString& text, XString& charset, DataBuffer& out) {
  // The charset is both asked for and answered. If the text fits, it stays. The letter ł does not
  // fit iso-8859-1: the buffer is emptied of whatever the attempt left, gets the UTF-8 bytes C5
  // 82, and the charset becomes utf-8. The caller has to name that one in the encoded word, or the
  // bytes would be read wrongly.
  if (text.getConverted_cp(XString::codePageOfCharsetX(charset), out)) return;
  charset.setFromUtf8("utf-8");
  out.clear();
  out.append(text.view());
}

// The mark EF BB BF at the start of UTF-8 text is no part of the words and would be encoded along
// with them. In another charset these bytes can be letters, so they stay. The result views the
// buffer, which must outlive it.
std::string_view withoutMark(const DataBuffer& bytes, const std::string& charset) {
  return sameNoCase(charset, "utf-8") ? withoutUtf8Mark(bytes.view()) : bytes.view();
}

}  // namespace

bool ClsEmail::BEncodeBytes(const DataBuffer& bytes, const XString& charset, XString& out) {
  const std::string name = trimmed(charset);
  const std::string_view text = withoutMark(bytes, name);
  StringBuffer word;
  // The bytes are not converted here, so they must already be in the charset that is named. In
  // this form Hi in utf-8 is =?utf-8?B?SGk=?=.
  ContentCoding::encodeBEncodedWord(text.data(), text.size(), name.c_str(), word);
  return out.takeUtf8Sb(word);
}
bool ClsEmail::QEncodeBytes(const DataBuffer& bytes, const XString& charset, XString& out) {
  // An empty charset becomes utf-8 before withoutMark is asked, so that a mark at the start is
  // removed in this case as well.
  const std::string name = charset.isEmpty() ? "utf-8" : trimmed(charset);
  const std::string_view text = withoutMark(bytes, name);
  StringBuffer word;
  ContentCoding().encodeQEncodedWords(text.data(), text.size(), name.c_str(), word);
  return out.takeUtf8Sb(word);
}
bool ClsEmail::BEncodeString(const XString& text, const XString& charset, XString& out) {
  DataBuffer bytes;
  XString used;
  // A copy, since inCharset may change it to utf-8 and the argument is the caller's. BEncodeBytes
  // gets this copy, so that the name in the word agrees with the bytes.
  used.copyFromX(charset);
  inCharset(text, used, bytes);
  return BEncodeBytes(bytes, used, out);
}
bool ClsEmail::QEncodeString(const XString& text, const XString& charset, XString& out) {
  DataBuffer bytes;
  XString used;
  used.copyFromX(charset);
  inCharset(text, used, bytes);
  // As in BEncodeString, the charset passed on is the one the bytes are really in, which need not
  // be the one asked for.
  return QEncodeBytes(bytes, used, out);
}

}  // namespace tolvane
