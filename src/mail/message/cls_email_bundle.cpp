/*
 * Keeps an ordered list of e-mails, each in a container that makes an e-mail object when one is
 * asked for. What comes in from a server, a file, XML or a script goes through add, which puts it
 * at the end and counts its bytes. Searching, sorting and XML output reach the e-mails through
 * headerAt and emailAt, which count an entry again after using it. The total in m_heapBytes is the
 * sum of the sizes noted in the entries, so an entry must not be added, dropped or loaded past
 * these helpers.
 */
#include "mail/message/cls_email_bundle.h"

#include <algorithm>
#include <new>
#include <string>
#include <utility>

#include "core/classes/cls_string_array.h"
#include "core/log/refuse.h"
#include "io/file_sys.h"
#include "mail/mime/header_text.h"
#include "mail/mime/mime_message.h"

namespace tolvane {

ClsEmailBundle* ClsEmailBundle::createNew() { return new (std::nothrow) ClsEmailBundle; }

int32_t ClsEmailBundle::get_MessageCount() {
  const CritSecExitor lock(this);
  return int32_t(m_emails.size());
}

// ---- the list ----

bool ClsEmailBundle::add(std::unique_ptr<_clsEmailContainer> mail) {
  m_emails.push_back({std::move(mail)});
  countBytes(m_emails.back());
  return true;
}

// An e-mail takes more when somebody has asked for it.
void ClsEmailBundle::countBytes(Entry& entry) {
  // Adds only the difference from the size noted last, and notes the new one. An entry noted with
  // 2000 bytes that now takes 5000 adds 3000; a new entry has 0 noted and adds its whole size.
  const int64_t size = entry.mail->heapBytes();
  m_heapBytes += size - std::exchange(entry.size, size);
}

void ClsEmailBundle::remove(size_t index) {
  // Takes off the noted size and not a fresh heapBytes(), since the noted one is what the total
  // contains. The index must be in range.
  m_heapBytes -= m_emails[index].size;
  m_emails.erase(m_emails.begin() + ptrdiff_t(index));
}

void ClsEmailBundle::removeAllEmails() {
  const CritSecExitor lock(this);
  m_emails.clear();
  m_heapBytes = 0;
}

// The index is not checked here, and the result may be null; the callers loop below the size and
// test what they get.
Ref<ClsEmail> ClsEmailBundle::headerAt(size_t index, LogBase& log) {
  Ref<ClsEmail> header = m_emails[index].mail->getHeaderOrFullEmail(*getSystemCerts(), log);
  countBytes(m_emails[index]);
  return header;
}

Ref<ClsEmail> ClsEmailBundle::emailAt(int32_t index, LogBase& log) {
  if (index < 0 || size_t(index) >= m_emails.size()) return {};
  Ref<ClsEmail> email = m_emails[size_t(index)].mail->getFromEmailContainer(*getSystemCerts(), log);
  countBytes(m_emails[size_t(index)]);
  return email;
}

bool ClsEmailBundle::addReceived(DataBuffer& mime, ClientFields fields) {
  auto mail = std::make_unique<_clsEmailContainer>();
  mail->setReceived(mime, std::move(fields));
  const CritSecExitor lock(this);
  return add(std::move(mail));
}

bool ClsEmailBundle::addFromFile(DataBuffer& mime, const Accept& accept, LogBase& log) {
  auto mail = std::make_unique<_clsEmailContainer>();
  mail->setFromFile(mime);
  // Without a callback the file stays unparsed in its container. With one, the e-mail is made at
  // once, before this method takes the lock, and a refused one never enters the list.
  if (accept) {
    const Ref<ClsEmail> email = mail->getFromEmailContainer(*getSystemCerts(), log);
    if (!email || !accept(*email->getEmail2())) return false;
  }
  const CritSecExitor lock(this);
  return add(std::move(mail));
}

bool ClsEmailBundle::addEmailObject(Ref<ClsEmail> email) {
  if (!email) return false;
  auto mail = std::make_unique<_clsEmailContainer>();
  mail->setEmailObject(std::move(email));
  const CritSecExitor lock(this);
  return add(std::move(mail));
}

Ref<ClsEmail> ClsEmailBundle::getEmailReference(int32_t index, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "getEmailReference");
  if (log.m_verboseLogging) log.LogDataLong("index", index);
  const Ref<ClsEmail> email = emailAt(index, log);
  if (email) return email;
  log.LogError("No email container at index.");
  log.LogDataLong("index", index);
  return {};
}

bool ClsEmailBundle::AddEmail(ClsEmail* email) {
  MethodFrame frame(*this, "AddEmail");
  frame.quiet();
  if (!checkObjectArg(email, frame.log)) return false;
  // With all that the script has set, such as whom to encrypt it for.
  const CritSecExitor lock(email);
  // The bundle keeps the clone, so later changes to the caller's object do not reach it. If
  // cloning gives null, addEmailObject answers false.
  return addEmailObject(Ref<ClsEmail>::adopt(email->cloneEmail(frame.log)));
}

ClsEmail* ClsEmailBundle::GetEmail(int32_t index) {
  MethodFrame frame(*this, "GetEmail");
  frame.quiet();
  // The reference passes to the caller, who has to give it up. An index out of range gives null.
  return emailAt(index, frame.log).release();
}

bool ClsEmailBundle::RemoveEmailByIndex(int32_t index) {
  MethodFrame frame(*this, "RemoveEmailByIndex");
  frame.quiet();
  if (index < 0 || size_t(index) >= m_emails.size()) return refuse("Email bundle index out of range.", frame.log);
  remove(size_t(index));
  return true;
}

// ---- searching ----

static void getUidl(ClsEmail& email, StringBuffer& out) { email.getUidlUtf8(out); }
static void getMessageId(ClsEmail& email, StringBuffer& out) { email.getHeaderFieldNoLog("message-id", out); }

bool ClsEmailBundle::removeByField(std::string_view value, void (*getValue)(ClsEmail&, StringBuffer&), LogBase& log) {
  // An empty value must match nothing: otherwise an e-mail without a UIDL would remove the first
  // entry that has none either. Only the first match goes, and the loop ends there, so the shifted
  // indexes do no harm.
  for (size_t i = 0; !value.empty() && i < m_emails.size(); ++i) {
    const Ref<ClsEmail> header = headerAt(i, log);
    StringBuffer own;
    if (header) getValue(*header, own);
    if (own.view() != value) continue;
    remove(i);
    return true;
  }
  return false;
}

bool ClsEmailBundle::RemoveEmail(ClsEmail* email) {
  MethodFrame frame(*this, "RemoveEmail");
  frame.quiet();
  if (!checkObjectArg(email, frame.log)) return false;
  // Looks for the very object first, so that an e-mail got from this bundle removes itself and not
  // another with the same ids. The UIDL and then the Message-ID are for copies.
  const auto own = std::ranges::find_if(m_emails, [=](const Entry& entry) { return entry.mail->holds(*email); });
  if (own != m_emails.end()) {
    remove(size_t(own - m_emails.begin()));
    return frame.done(true);
  }
  StringBuffer uidl, messageId;
  getUidl(*email, uidl);
  getMessageId(*email, messageId);
  return (removeByField(uidl.view(), getUidl, frame.log) || removeByField(messageId.view(), getMessageId, frame.log)) &&
         frame.done(true);
}

ClsEmail* ClsEmailBundle::FindByHeader(const XString& name, const XString& value) {
  MethodFrame frame(*this, "FindByHeader");
  StringBuffer wanted(value.view());
  // Both sides are decoded, so "=?utf-8?Q?caf=C3=A9?=" in the header is found by "café" and the
  // other way round. The comparison after that is exact, including case.
  decodeEncodedWords(wanted, frame.log);
  for (size_t i = 0; i < m_emails.size(); ++i) {
    const Ref<ClsEmail> header = headerAt(i, frame.log);
    StringBuffer found;
    if (!header || !header->getHeaderFieldNoLog(name.getUtf8(), found)) continue;
    decodeEncodedWords(found, frame.log);
    if (found.view() != wanted.view()) continue;
    // The full e-mail is asked for only on a match. If it cannot be had, the search goes on to the
    // next entry.
    if (Ref<ClsEmail> email = emailAt(int32_t(i), frame.log)) return frame.done(email.release());
  }
  return frame.done<ClsEmail>(nullptr);
}

ClsStringArray* ClsEmailBundle::GetUidls() {
  MethodFrame frame(*this, "GetUidls");
  frame.quiet();
  auto uidls = Ref<ClsStringArray>::adopt(ClsStringArray::createNew());
  for (size_t i = 0; uidls && i < m_emails.size(); ++i) {
    const Ref<ClsEmail> header = headerAt(i, frame.log);
    StringBuffer uidl;
    if (header) getUidl(*header, uidl);
    // E-mails without a UIDL are left out, so a position in the result need not be an index in the
    // bundle.
    if (!uidl.isEmpty()) uidls->appendUtf8(uidl.view());
  }
  return uidls.release();
}

// ---- sorting ----

template <class GetKey>
void ClsEmailBundle::sort(bool ascending, GetKey getKey) {
  using Key = std::invoke_result_t<GetKey, ClsEmail&>;
  const CritSecExitor lock(this);
  LogNull quiet;
  // Each key is worked out once, before sorting, so that comparisons do not have to open e-mails
  // again.
  std::vector<std::pair<Key, Entry>> sorted;
  sorted.reserve(m_emails.size());
  for (size_t i = 0; i < m_emails.size(); ++i) {
    const Ref<ClsEmail> header = headerAt(i, quiet);
    // The entry is moved out only after headerAt has used it. An e-mail without a header gets an
    // empty key, an empty text or 0, which puts it among the first when ascending.
    sorted.emplace_back(header ? getKey(*header) : Key(), std::move(m_emails[i]));
  }
  std::stable_sort(sorted.begin(), sorted.end(), [ascending](const auto& a, const auto& b) {
    // Descending order swaps the operands and does not negate the result: negation would call
    // equal keys smaller than each other, which std::stable_sort does not allow. Equal keys keep
    // their order in both directions.
    return ascending ? a.first < b.first : b.first < a.first;
  });
  // The noted sizes move along inside the entries, so m_heapBytes stays right.
  for (size_t i = 0; i < sorted.size(); ++i) m_emails[i] = std::move(sorted[i].second);
}

void ClsEmailBundle::sortByText(bool ascending, void (*getText)(ClsEmail&, StringBuffer&)) {
  sort(ascending, [getText](ClsEmail& email) {
    StringBuffer text;
    getText(email, text);
    // The key has to own its text, as the buffer ends with this call. Keys compare byte by byte,
    // so "Zebra" (5A) comes before "apple" (61).
    return std::string(text.view());
  });
}

void ClsEmailBundle::SortBySubject(bool ascending) {
  sortByText(ascending, [](ClsEmail& email, StringBuffer& out) { email.getSubjectUtf8(out); });
}
void ClsEmailBundle::SortBySender(bool ascending) {
  sortByText(ascending, [](ClsEmail& email, StringBuffer& out) { email.getFromUtf8(out); });
}
void ClsEmailBundle::SortByRecipient(bool ascending) {
  sortByText(ascending, [](ClsEmail& email, StringBuffer& out) {
    const CritSecExitor lock(&email);
    email.getToNoLog(0, out);
  });
}
void ClsEmailBundle::SortByDate(bool ascending) {
  sort(ascending, [](ClsEmail& email) {
    TolvaneSysTime date;
    email.getEmailDate(date);
    return date.toUnixTime64();
  });
}

// ---- XML ----

bool ClsEmailBundle::getBundleXml(StringBuffer& out, LogBase& log) {
  log.LogDataLong("numEmails", int32_t(m_emails.size()));
  out.append("<email_bundle>\n");
  // Counts down with the test before the step: three e-mails give 2, 1, 0, and an empty list gives
  // none.
  for (int32_t i = int32_t(m_emails.size()); i-- > 0;) {
    const Ref<ClsEmail> email = emailAt(i, log);
    // An e-mail that fails is only logged, and the others still follow; the result does not show
    // it.
    if (email && !email->getEmailAsXml(false, out, log)) log.LogDataLong("failedAt", i);
  }
  return out.append("</email_bundle>\n");
}

bool ClsEmailBundle::GetXml(XString& out) {
  MethodFrame frame(*this, "GetXml");
  StringBuffer xml;
  return frame.done(getBundleXml(xml, frame.log) && out.takeUtf8Sb(xml));
}

bool ClsEmailBundle::toXString(XString& out) {
  const CritSecExitor lock(this);
  LogNull quiet;
  StringBuffer xml;
  return getBundleXml(xml, quiet) && out.takeUtf8Sb(xml);
}

bool ClsEmailBundle::SaveXml(const XString& path) {
  MethodFrame frame(*this, "SaveXml");
  // Only the file gets the XML declaration; GetXml gives the bare element.
  StringBuffer xml("<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n");
  if (getBundleXml(xml, frame.log) &&
      FileSys::writeFileUtf8(path.getUtf8(), xml.getString(), xml.getSize(), &frame.log))
    return frame.done(true);
  frame.log.LogError("Failed to write XML file");
  frame.log.LogDataX("path", path);
  return frame.done(false);
}

bool ClsEmailBundle::loadXmlSb(std::string_view xml, const Accept& accept, LogBase& log) {
  // The parser takes what there is, and nobody would miss the rest.
  if (xml.find("<email_bundle>") != xml.npos && xml.find("</email_bundle>") == xml.npos)
    return refuse("The XML text has been cut off.", log);
  std::vector<MimeMessage2::Part> messages;
  // The whole text is parsed before the first e-mail is added, so a parsing failure leaves the
  // bundle unchanged.
  if (!MimeMessage2::collectPartsFromXml(xml, nullptr, false, messages, log)) return false;
  for (const MimeMessage2::Part& mime : messages) {
    const Ref<_qxEmailCommon> common(new (std::nothrow) _qxEmailCommon);
    if (!common) return refuse("Out of memory.", log);
    Email2::Part email = Email2::createFromMimeObject(*common, *mime, true, true, *getSystemCerts(), log);
    // An e-mail that cannot be made or is refused is skipped, and the result is still true.
    if (!email || (accept && !accept(*email))) continue;
    email->removeBccHeader();  // the recipients are known now
    email->chooseTransferEncodings(log);
    addEmailObject(Ref<ClsEmail>::adopt(ClsEmail::createNewFromEmail2(std::move(email))));
  }
  return true;
}

bool ClsEmailBundle::loadXmlFile(const XString& path, const Accept& accept, LogBase& log) {
  DataBuffer xml;
  // The conversion must come before loadXmlSb, which searches and parses the text as UTF-8.
  return xml.loadFileUtf8(path.getUtf8(), &log) && xml.convertXmlToUtf8(log) && loadXmlSb(xml.view(), accept, log);
}

bool ClsEmailBundle::LoadXml(const XString& path) {
  MethodFrame frame(*this, "LoadXml");
  return frame.done(loadXmlFile(path, nullptr, frame.log));
}

bool ClsEmailBundle::LoadXmlString(const XString& xml) {
  MethodFrame frame(*this, "LoadXmlString");
  return frame.done(loadXmlSb(xml.view(), nullptr, frame.log));
}

}  // namespace tolvane
