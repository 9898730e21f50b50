// The properties of an e-mail.
#include <string>

#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "mail/message/cls_email.h"
#include "mail/message/cls_email_text.h"
#include "mail/mime/header_text.h"
#include "text/date_parser.h"
#include "text/encoding_convert.h"

namespace tolvane {

namespace {

// The properties with these names live in header fields of the e-mail and not in members of this
// class.
constexpr const char *kBounceAddress = "QXX-Bounce-Address", *kFileDistList = "QXX-FileDistList",
                     *kReturnReceipt = "QXX-ReturnReceipt", *kNotificationTo = "Disposition-Notification-To";

// The result is true whatever became of the field, and nothing about it is logged.
bool setField(Email2& email, const char* name, const char* value) {
  LogNull quiet;
  email.setHeaderField(name, value, false, quiet);
  return true;
}

// Encoded words are part of the name, and none of them can hold the address: they are decoded behind the address, or
// where there is no address at all.
void decodeIfNoAddress(StringBuffer& text, LogBase& log) {
  // A name with encoded words in front of a plain address is left alone. "=?utf-8?Q?a=40b?=" has
  // no at sign as it stands, since =40 stands for one, and so it is decoded.
  if (text.containsChar('@') || !hasEncodedWords(text.view())) return;
  decodeEncodedWords(text, log);
  // Decoding can bring line breaks to light, and a header value has to stay on one line.
  text.removeChar('\r');
  text.removeChar('\n');
}

// The time is a copy, so the caller's one keeps its form. It is first brought into local time or
// UTC, then put in order, and then written, so that the text shows the form asked for.
void dateText(TolvaneSysTime time, bool local, XString& out) {
  time.toForm(local);
  StringBuffer text;
  DateParser::fixupSysTime(time);
  DateParser::SysTimeToRfc822(time, text);
  out.takeUtf8Sb(text);
}

void subjectOf(const std::vector<Ref<Certificate>>& certs, XString& out, LogBase& log) {
  out.clear();
  // Only the first certificate counts; with none, the text stays empty.
  if (!certs.empty()) certs.front()->getSubjectDN(out, log);
}

void hashName(int id, XString& out) {
  StringBuffer name;
  hashAlgorithmName(id, name);
  out.takeUtf8Sb(name);
}

}  // namespace

// ---- Sender, subject and other fields ----

void ClsEmail::get_Body(XString& out) {
  // Emptied first, so that no old text is left if nothing can be read.
  out.clear();
  readText("Body", out, [this](const Email2&, StringBuffer& text, LogBase& log) {
    getBodyUtf8(text, log);
    return true;
  });
}

void ClsEmail::put_Body(const XString& body) {
  runQuietly("Body", [&](Email2& email, LogBase& log) { replaceShownBody(email, body, log); });
}

void ClsEmail::get_BounceAddress(XString& out) {
  lookText(out, [](const Email2& email, StringBuffer& text) { text.append(email.header().valueOf(kBounceAddress)); });
}

void ClsEmail::put_BounceAddress(const XString& address) {
  look([&](Email2& email) { return setField(email, kBounceAddress, address.getUtf8()); });
}

void ClsEmail::get_Sender(XString& out) {
  lookText(out, [](const Email2& email, StringBuffer& text) {
    // A bounce address hides the field "Sender" as soon as its field is there.
    email.header().getReadableValue(email.header().hasField(kBounceAddress) ? kBounceAddress : "Sender", text);
  });
}

// Writes the field for the bounce address and leaves "Sender" alone. get_Sender prefers that
// field, so it gives back what was set here.
void ClsEmail::put_Sender(const XString& address) { put_BounceAddress(address); }

void ClsEmail::get_FileDistList(XString& out) {
  lookText(out, [](const Email2& email, StringBuffer& text) { text.append(email.header().valueOf(kFileDistList)); });
}

void ClsEmail::put_FileDistList(const XString& path) {
  look([&](Email2& email) {
    const std::string text = trimmed(path);
    // An empty path removes the field instead of leaving it there without a value.
    if (text.empty()) return email.removeHeaderField(kFileDistList);
    setField(email, kFileDistList, text.c_str());
  });
}

bool ClsEmail::choseFileDistList() {
  return look([](const Email2& email) { return email.common().m_choseFileDistList; });
}

void ClsEmail::get_From(XString& out) {
  lookText(out, [](const Email2& email, StringBuffer& text) {
    LogNull quiet;
    email.getFromText(text, quiet);
    decodeIfNoAddress(text, quiet);
    // Needed although decodeIfNoAddress does the same: with an at sign in the text, that one
    // returns before it gets to the line breaks.
    text.removeChar('\r');
    text.removeChar('\n');
  });
}

void ClsEmail::put_From(const XString& mailbox) {
  runQuietly("put_From", [&](Email2& email, LogBase& log) {
    StringBuffer text(trimmedView(mailbox.view()));
    log.LogDataSb("fromStr", text);
    // Decoded before the comma is looked for, since a comma may be hidden in an encoded word.
    decodeIfNoAddress(text, log);
    // A name with a comma, as people write it.
    const size_t bracket = text.view().find('<');
    // Without quotes the comma would separate two addresses. Sales, North <x> becomes "Sales,
    // North" <x>; a text that starts with a quote is left as it is.
    if (text.containsChar(',') && bracket != std::string_view::npos && text.charAt(0) != '"') {
      // A copy and not a view, because text is overwritten below. Quotes inside the name go, as
      // they would end the quoted name too early.
      std::string name(trimmedView(text.view().substr(0, bracket)));
      std::erase(name, '"');
      text.setString("\"" + name + "\" " + std::string(text.view().substr(bracket)));
    }
    // Chosen by the final text and before the field is set, so that the sender is written with a
    // charset that fits.
    email.chooseCharsetIfNecessary(text.view(), log);
    email.setFromText(text.getString(), log);
  });
}

void ClsEmail::get_FromAddress(XString& out) {
  out.clear();
  readText("FromAddress", out, [](const Email2& email, StringBuffer& text, LogBase& log) {
    email.getFromAddress(text);
    log.LogDataSb("fromAddress", text);
    return true;
  });
}

void ClsEmail::put_FromAddress(const XString& address) {
  look([&](Email2& email) {
    LogNull quiet;
    email.setFromAddress(address.getUtf8(), quiet);
  });
}

void ClsEmail::get_FromName(XString& out) {
  // Filled through its UTF-8 buffer and copied at the end, so out is replaced even if there is no
  // name.
  XString name;
  getFromNameUtf8(name.getUtf8Sb_rw());
  out.copyFromX(name);
}

void ClsEmail::put_FromName(const XString& name) {
  runQuietly("put_FromName", [&](Email2& email, LogBase& log) {
    // The charset has to be settled before the name goes into the header.
    email.chooseCharsetIfNecessary(name.view(), log);
    email.setFromName(name.getUtf8(), log);
  });
}

void ClsEmail::get_Header(XString& out) {
  out.clear();
  readText("Header", out, [](const Email2& email, StringBuffer& text, LogBase& log) {
    email.getHeaderText(text, log);
    return true;
  });
}

void ClsEmail::get_Mailer(XString& out) {
  lookText(out, [](const Email2& email, StringBuffer& text) { text.append(email.header().valueOf("X-Mailer")); });
}

void ClsEmail::put_Mailer(const XString& text) {
  look([&](Email2& email) { return setField(email, "X-Mailer", trimmed(text).c_str()); });
}

void ClsEmail::get_ReplyTo(XString& out) {
  lookText(out, [](const Email2& email, StringBuffer& text) {
    LogNull quiet;
    StringBuffer value(email.header().valueOf("Reply-To"));
    // Deals with a value that has no address in plain sight. With an address, the names are still
    // encoded here and are decoded one by one after the list has been split, so a comma in a
    // decoded name can't split it.
    decodeIfNoAddress(value, quiet);
    ExtPtrArray list;
    // The list has to own the parsed addresses, or they would not be freed at the end.
    list.ownsObjects = true;
    _qxEmailAddress::parseOneOrSeveral(value.getString(), list, quiet);
    for (int i = 0; i < list.getSize(); ++i) static_cast<_qxEmailAddress*>(list.elementAt(i))->decodeName(quiet);
    _qxEmailAddress::emitAsMimeField(list, 0, true, false, false, text, quiet);
    // A long list is folded over several lines for the header; as a property it is one line.
    text.replaceAllOccurrences("\r\n", "");
  });
}

void ClsEmail::put_ReplyTo(const XString& mailbox) {
  look([&](Email2& email) {
    LogNull quiet;
    // As with the other fields, the charset is chosen before the value is written.
    email.chooseCharsetIfNecessary(mailbox.view(), quiet);
    email.setReplyTo(mailbox.getUtf8(), quiet);
  });
}

bool ClsEmail::get_ReturnReceipt() {
  return look([](const Email2& email) {
    // Either sign is enough: the value "YES", in capitals, or a field that names somebody to
    // notify.
    return email.header().valueOf(kReturnReceipt) == "YES" || !email.header().valueOf(kNotificationTo).empty();
  });
}

void ClsEmail::put_ReturnReceipt(bool on) {
  look([on](Email2& email) {
    // Switching on writes one field; switching off removes both, since either of them would make
    // get_ReturnReceipt true again. The cast gives both ways out of the lambda the same type.
    if (on) return void(setField(email, kReturnReceipt, "YES"));
    email.removeHeaderField(kReturnReceipt);
    email.removeHeaderField(kNotificationTo);
  });
}

void ClsEmail::get_Subject(XString& out) {
  out.clear();
  readText("Subject", out, [](const Email2& email, StringBuffer& text, LogBase& log) {
    text.append(email.getSubject());
    log.LogDataSb("subject", text);
    return true;
  });
}

void ClsEmail::put_Subject(const XString& text) {
  runQuietly("put_Subject", [&](Email2& email, LogBase& log) {
    // Comes first, so that the subject is written with a charset that has its letters.
    email.chooseCharsetIfNecessary(text.view(), log);
    email.setHeaderField("Subject", text.getUtf8(), false, log);
  });
}

void ClsEmail::get_Uidl(XString& out) {
  lookText(out, [](const Email2& email, StringBuffer& text) { text.append(email.header().valueOf("X-UIDL")); });
}

// ---- Charset ----

void ClsEmail::get_Charset(XString& out) {
  lookText(out, [](const Email2& email, StringBuffer& text) { text.append(email.common().m_charset.getName()); });
}

void ClsEmail::put_Charset(const XString& name) {
  runQuietly("put_Charset", [&](Email2& email, LogBase& log) {
    // Kept for the comparison at the end, because charset below refers to the e-mail's own object
    // and changes it at once.
    const uint32_t former = email.common().codePage();
    _qxCharset& charset = email.common().m_charset;
    charset.setByName(trimmed(name).c_str());
    // Mail programs know no texts with zeros.
    for (const uint32_t wide : {CodePage::utf16le, CodePage::utf16be, CodePage::utf32le, CodePage::utf32be}) {
      // The name is accepted first and then replaced by UTF-8 if it stands for UTF-16 or UTF-32.
      if (email.common().codePage() == wide) charset.setByCodePage(CodePage::utf8);
    }
    // The e-mail is only worked over if the code page really changed. On a UTF-8 e-mail, a name
    // for UTF-16 ends up at UTF-8 again, and nothing happens.
    if (email.common().codePage() != former) email.applyCharset(log);
  });
}

void ClsEmail::get_PreferredCharset(XString& out) {
  lookText(out, [](const Email2& email, StringBuffer& text) { text.append(email.common().m_preferredCharset.view()); });
}

void ClsEmail::put_PreferredCharset(const XString& name) {
  // This is only noted; unlike put_Charset, it doesn't work over the text.
  look([&](Email2& email) { email.common().m_preferredCharset.setString(trimmed(name)); });
}

// ---- Date ----

void ClsEmail::getEmailDate(TolvaneSysTime& out) {
  // The present time is the answer if there is no e-mail to ask.
  out.getCurrentGmt();
  look([&](const Email2& email) { out = email.getDate(); });
  // The date may come in local form; callers can rely on UTC.
  out.toUtc();
  DateParser::fixupSysTime(out);
}

void ClsEmail::putEmailDate(const TolvaneSysTime& time) {
  look([&](Email2& email) {
    LogNull quiet;
    XString text;
    // The form of the given time is kept: a local time is written as local time, any other as UTC.
    dateText(time, time.isLocal, text);
    email.setDate(text.getUtf8(), quiet);
  });
}

void ClsEmail::putLocalDate(const TolvaneSysTime& time) {
  // A copy, because the caller's time must not change. Marked as local, it makes putEmailDate
  // write the local form.
  TolvaneSysTime local = time;
  local.toLocalTime();
  putEmailDate(local);
}

void ClsEmail::get_EmailDateStr(XString& out) {
  TolvaneSysTime time;
  getEmailDate(time);
  // get_LocalDateStr starts from the same UTC time; the two texts differ in form and not in the
  // moment they name.
  dateText(time, false, out);
}

void ClsEmail::get_LocalDateStr(XString& out) {
  TolvaneSysTime time;
  getEmailDate(time);
  dateText(time, true, out);
}

void ClsEmail::put_EmailDateStr(const XString& text) {
  runQuietly("put_EmailDateStr", [&](Email2&, LogBase& log) {
    TolvaneSysTime time;
    // A blank or unreadable text leaves the date of the e-mail as it is. The trimmed copy serves
    // for the test only.
    if (!trimmed(text).empty() && DateParser::parseRfc822Date(text.getUtf8(), time, log)) putEmailDate(time);
  });
}

void ClsEmail::put_LocalDateStr(const XString& text) {
  runQuietly("put_LocalDateStr", [&](Email2&, LogBase& log) {
    TolvaneSysTime time;
    // Same rule as above; a readable time is turned into local time before it is written, whatever
    // zone the text names.
    if (!trimmed(text).empty() && DateParser::parseRfc822Date(text.getUtf8(), time, log)) putLocalDate(time);
  });
}

int32_t ClsEmail::get_NumDaysOld() {
  constexpr int32_t kNoDate = -9999;
  const CritSecExitor lock(this);
  // An e-mail without a date is told apart here by its field, before the parsed date is asked for.
  if (!m_email || trimmedView(m_email.view().header().valueOf("Date")).empty()) return kNoDate;
  const TolvaneSysTime& date = m_email.view().getDate();
  // The very first second of 1970 is therefore taken for unreadable as well.
  return date.toUnixTime64() == 0 ? kNoDate : date.ageInDays();  // 0: the field can't be read
}

// ---- Counts ----

int32_t ClsEmail::get_NumBcc() {
  return look([](const Email2& email) { return email.getNumRecipients(Email2::kBcc); });
}
int32_t ClsEmail::get_NumCC() {
  return look([](const Email2& email) { return email.getNumRecipients(Email2::kCc); });
}
int32_t ClsEmail::get_NumTo() {
  return look([](const Email2& email) { return email.getNumRecipients(Email2::kTo); });
}
int32_t ClsEmail::get_NumHeaderFields() {
  return look([](const Email2& email) { return email.header().getNumFields(); });
}
int32_t ClsEmail::get_NumReports() {
  return look([this](const Email2&) {
    return int32_t(m_email.list("all reports", [](const Email2& email) { return email.getReports(true); }).size());
  });
}
int32_t ClsEmail::get_NumReplacePatterns() {
  const CritSecExitor lock(this);
  // The patterns belong to this object, so they are counted even if there is no e-mail.
  return m_replacePatterns.getSize();
}

int32_t ClsEmail::get_Size() {
  return look([](const Email2& email) {
    LogNull quiet;
    // If this field is there, its number counts and the e-mail is not measured.
    const std::string_view total = email.header().valueOf("qxx-imap-totalsize");
    const int64_t size = total.empty() ? email.getEmailSize(quiet) : StringBuffer(total).intValue();
    // A size that doesn't fit is given as 2,147,483,647 instead of a wrapped, perhaps negative
    // number.
    return int32_t(std::min<int64_t>(size, INT32_MAX));
  });
}

// ---- Signing and encrypting ----

bool ClsEmail::get_Decrypted() {
  return look([](const Email2& email) { return email.common().m_decrypted; });
}
bool ClsEmail::get_SignaturesValid() {
  return look([](const Email2& email) { return email.common().m_signaturesValid; });
}
bool ClsEmail::get_ReceivedEncrypted() {
  return look([](const Email2& email) { return email.getReceivedEncrypted(); });
}
bool ClsEmail::get_ReceivedSigned() {
  return look([](const Email2& email) { return email.getReceivedSigned(); });
}

void ClsEmail::get_EncryptedBy(XString& out) {
  LogNull quiet;
  out.clear();
  look([&](const Email2& email) { subjectOf(email.common().m_decryptCerts, out, quiet); });
}
void ClsEmail::get_SignedBy(XString& out) {
  LogNull quiet;
  out.clear();
  look([&](const Email2& email) { subjectOf(email.common().m_signerCerts, out, quiet); });
}

bool ClsEmail::get_SendEncrypted() {
  return look([](const Email2& email) { return email.isToBeEncrypted(); });
}
void ClsEmail::put_SendEncrypted(bool on) {
  look([on](Email2& email) { email.setToBeEncrypted(on); });
}
bool ClsEmail::get_SendSigned() {
  return look([](const Email2& email) { return email.isToBeSigned(); });
}
void ClsEmail::put_SendSigned(bool on) {
  look([on](Email2& email) { email.setToBeSigned(on); });
}

void ClsEmail::get_OaepHash(XString& out) { hashName(get(m_security.oaepHash), out); }
// The id is stored and not the name, so get_OaepHash gives the name that belongs to the id, which
// may be spelled differently from the one set.
void ClsEmail::put_OaepHash(const XString& name) { set(m_security.oaepHash, hashIdFromExactName(name.getUtf8())); }
void ClsEmail::get_OaepMgfHash(XString& out) { hashName(get(m_security.oaepMgfHash), out); }
void ClsEmail::put_OaepMgfHash(const XString& name) {
  set(m_security.oaepMgfHash, hashIdFromExactName(name.getUtf8()));
}
bool ClsEmail::get_OaepPadding() { return get(m_security.useOaep); }
void ClsEmail::put_OaepPadding(bool on) { set(m_security.useOaep, on); }

void ClsEmail::get_Pkcs7CryptAlg(XString& out) {
  StringBuffer name;
  cryptAlgorithmName(get(m_security.cryptAlg), name);
  out.takeUtf8Sb(name);
}
void ClsEmail::put_Pkcs7CryptAlg(const XString& name) {
  set(m_security.cryptAlg, cryptAlgorithmIdFromName(name.getUtf8()));
}
int32_t ClsEmail::get_Pkcs7KeyLength() { return get(m_security.keyLength); }
void ClsEmail::put_Pkcs7KeyLength(int32_t bits) { set(m_security.keyLength, bits); }

void ClsEmail::get_SigningAlg(XString& out) { out.setFromUtf8(get(m_security.usePss) ? "RSASSA-PSS" : "PKCS1-V1_5"); }
// Any name with "pss" in it, in any case of letters, chooses PSS; every other name means
// PKCS1-V1_5. So "rsa-pss" is read back as "RSASSA-PSS".
void ClsEmail::put_SigningAlg(const XString& name) {
  set(m_security.usePss, name.getUtf8Sb().containsSubstringNoCase("pss"));
}
void ClsEmail::get_SigningHashAlg(XString& out) { hashName(get(m_security.signingHash), out); }
void ClsEmail::put_SigningHashAlg(const XString& name) {
  // Two things change here, so one lock covers both: the stored id and the hash named in the
  // e-mail stay in step.
  const CritSecExitor lock(this);
  m_security.signingHash = hashIdFromExactName(name.getUtf8());
  // Without an e-mail the id alone is kept. The name is derived from the id, so the e-mail gets
  // the usual spelling and not the caller's.
  look([this](Email2& email) {
    LogNull quiet;
    XString hash;
    hashName(m_security.signingHash, hash);
    email.setMicalg(hash.getUtf8(), quiet);
  });
}

// ---- Other settings ----

bool ClsEmail::get_OverwriteExisting() {
  // This setting belongs to the e-mail's common data, while the two below are members of this
  // object.
  return look([](const Email2& email) { return email.common().m_overwriteExisting; });
}
void ClsEmail::put_OverwriteExisting(bool on) {
  look([on](Email2& email) { email.common().m_overwriteExisting = on; });
}
bool ClsEmail::get_PrependHeaders() { return get(m_prependHeaders); }
void ClsEmail::put_PrependHeaders(bool on) { set(m_prependHeaders, on); }
bool ClsEmail::get_UnpackUseRelPaths() { return get(m_unpackUseRelPaths); }
void ClsEmail::put_UnpackUseRelPaths(bool on) { set(m_unpackUseRelPaths, on); }

// ---- For other classes ----

void ClsEmail::getSubjectUtf8(StringBuffer& out) {
  // Cleared first, so that the result is empty and not left over if there is no e-mail.
  out.clear();
  look([&](const Email2& email) { out.append(email.getSubject()); });
}
void ClsEmail::getFromUtf8(StringBuffer& out) {
  LogNull quiet;
  out.clear();
  // Gives the text as the e-mail has it; get_From also decodes words without an address and
  // removes line breaks.
  look([&](const Email2& email) { email.getFromText(out, quiet); });
}
void ClsEmail::getFromNameUtf8(StringBuffer& out) {
  LogNull quiet;
  out.clear();
  look([&](const Email2& email) { email.getFromName(out, quiet); });
}
void ClsEmail::getUidlUtf8(StringBuffer& out) {
  out.clear();
  look([&](const Email2& email) { out.append(email.header().valueOf("X-UIDL")); });
}

}  // namespace tolvane
