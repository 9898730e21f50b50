// What is made from an e-mail: copies, answers, reports, keys. And the patterns that are replaced when it is sent.
#include <algorithm>
#include <string>
#include <vector>

#include "core/classes/cls_string_array.h"
#include "core/lists/pairs.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/message/cls_email.h"
#include "mail/mime/mime_message.h"
#include "text/cls_date_time.h"
#include "text/date_parser.h"
#include "xml/tree/tree_node.h"

namespace tolvane {

// ---- Copies and answers ----

ClsEmail* ClsEmail::cloneEmail(LogBase& log) {
  if (!checkEmail(log)) return nullptr;
  const LogContextExitor context(log, "cloneEmail");
  ClsEmail* const copy = createNewFromEmail2(m_email->clone_v3(false, log));
  if (!copy) {
    log.LogError("Clone failed!");
    return nullptr;
  }
  for (int i = 0; i < m_replacePatterns.getSize(); ++i) {
    const auto& pair = *static_cast<const StringPair*>(m_replacePatterns.elementAt(i));
    // New pairs are made, not shared: SetReplacePattern deletes the pair it removes, so a shared
    // one would be gone from the other e-mail as well.
    copy->m_replacePatterns.appendObject(StringPair::createNewObject(pair.getKey(), pair.getValue()));
  }
  // The clone carries the content. These settings belong to the object around it and have to be
  // copied one by one; a new setting of that kind needs its own line here. createAnswer takes over
  // m_security alone.
  copy->m_cryptoSettings.copyFrom(m_cryptoSettings);
  copy->m_security = m_security;
  copy->m_prependHeaders = m_prependHeaders;
  copy->m_unpackUseRelPaths = m_unpackUseRelPaths;
  copy->m_log.m_verboseLogging = m_log.m_verboseLogging;
  return copy;
}

// Without content an empty part comes back, which the caller has to test for. The patterns are
// logged pair by pair and then handed on together; the list itself stays as it is.
Email2::Part ClsEmail::cloneWithReplacements(bool shareBodies, LogBase& log) {
  if (!m_email) return {};
  const LogContextExitor context(log, "cloneWithReplacements");
  for (int i = 0; i < m_replacePatterns.getSize(); ++i) {
    const auto& pair = *static_cast<const StringPair*>(m_replacePatterns.elementAt(i));
    log.LogInfo((std::string("Replacing [") + pair.getKey() + "] with [" + pair.getValue() + "]").c_str());
  }
  return m_email->cloneAndReplace(shareBodies, m_replacePatterns, log);
}

ClsEmail* ClsEmail::Clone() {
  return runQuietly("Clone", [this](Email2&, LogBase& log) { return cloneEmail(log); });
}

// It is signed and encrypted as this one: the wish and the certificates are in the content, the algorithms are not.
ClsEmail* ClsEmail::createAnswer(Email2::Part content) const {
  ClsEmail* const answer = createNewFromEmail2(std::move(content));
  if (answer) answer->m_security = m_security;
  return answer;
}

ClsEmail* ClsEmail::CreateForward() {
  return run("CreateForward", [this](Email2& email, LogBase& log) -> ClsEmail* {
    if (refusePart(log)) return nullptr;
    Email2::Part copy = email.clone_v3(false, log);
    if (copy) copy->convertToForward(log);
    return createAnswer(std::move(copy));
  });
}
ClsEmail* ClsEmail::CreateReply() {
  return run("CreateReply", [this](Email2& email, LogBase& log) {
    Email2::Part copy = email.clone_v3(false, log);
    if (copy) {
      // All of this is done on the clone, so the e-mail that is answered keeps its attachments and
      // attached messages. CreateForward has no step that removes them.
      copy->convertToReply(log);
      copy->dropAttachments();
      copy->removeAttachedMessages();
    }
    return createAnswer(std::move(copy));
  });
}

// ---- Reports about this message ----

namespace {

// In a report about delivery, the fields about each recipient stand behind an empty line.
class RecipientGroups {
 public:
  // Tells whether the field opens a new group: it is one of the four names, and the group is empty
  // or already has that name. Traced: Reporting-MTA gives false and leaves the group alone,
  // Final-Recipient gives true, Action and Status join and give false, and the next
  // Final-Recipient is a repeat, so the group is cleared and true comes back. Looking for a
  // repeat, not for one fixed name, lets a group begin with any of the four.
  bool beginWith(std::string_view field) {
    const auto is = [field](std::string_view name) { return sameNoCase(name, field); };
    constexpr std::string_view kFields[] = {"Original-Recipient", "Final-Recipient", "Action", "Status"};
    if (std::ranges::none_of(kFields, is)) return false;
    const bool isNew = m_group.empty() || std::ranges::any_of(m_group, is);
    if (isNew) m_group.clear();
    m_group.emplace_back(field);
    return isNew;
  }

 private:
  std::vector<std::string> m_group;
};

}  // namespace

ClsEmail* ClsEmail::createReportEmail(const char* reportType, const char* reportContentType, const XString& explanation,
                                      const XString& fieldsXml, bool headersOnly, LogBase& log) {
  MimeMessage2 report;
  report.newMultipartReport(reportType, log);
  StringBuffer now;
  DateParser::generateCurrentDateRFC822(now);
  report.addHeaderField("MIME-Version", "1.0", log);
  report.addHeaderField("Date", now.getString(), log);
  auto text = std::make_unique<MimeMessage2>(), status = std::make_unique<MimeMessage2>(),
       original = std::make_unique<MimeMessage2>();
  text->setBodyFromPlainText(explanation, log);

  std::string fields;
  RecipientGroups groups;
  const bool hasGroups = sameNoCase(reportType, "delivery-status");
  // When parseXml gives no root, the loop does not run and the status part gets an empty body.
  const NodeRef root = TreeNode::parseXml(fieldsXml.view(), true);
  for (const TreeNode* child = root ? root->getFirstChild() : nullptr; child; child = child->getNextSibling()) {
    StringBuffer value;
    child->copyDecodedContent(value);
    std::string line = child->getTag() + std::string(": ") + std::string(value.view());
    std::erase_if(line, [](char c) { return c == '\r' || c == '\n'; });  // one element, one field
    // beginWith stands before the test of fields, so that a group is noted even when it opens the
    // text. With Reporting-MTA, Final-Recipient and Action, an empty line goes before
    // Final-Recipient; if Final-Recipient is the first element, none is written.
    if (hasGroups && groups.beginWith(child->getTag()) && !fields.empty()) fields += "\r\n";
    fields += line + "\r\n";
  }
  status->setContentType(reportContentType, true, log);
  status->setBodyRaw(fields.data(), fields.size());

  LogNull quiet;
  DataBuffer mime;
  if (!getMimeText(mime, MailForm::Message, quiet)) return nullptr;
  // This only views mime, which must stay unchanged until the body has been set.
  std::string_view message = mime.view();
  // Cut before the empty line: of the fields A and B and a body, the two fields remain, without
  // the line end behind B. If there is no empty line, find gives npos and substr keeps the whole
  // text.
  if (headersOnly) message = message.substr(0, message.find("\r\n\r\n"));
  original->setContentType(headersOnly ? "text/rfc822-headers" : "message/rfc822", true, log);
  original->setBodyRaw(message.data(), message.size());

  // The order is that of a multipart/report: the text for people, the fields for programs, then
  // the message reported on. The parts are moved from, so the three variables are not to be used
  // afterwards.
  for (MimeMessage2::Part* part : {&text, &status, &original}) report.addPart(std::move(*part));
  // The reference holds the new object until its content is in. On failure the object is dropped
  // here; on success release hands it to the caller.
  auto email = Ref<ClsEmail>::adopt(createNew());
  return email && email->setFromMimeMessage2(report, log) ? email.release() : nullptr;
}

ClsEmail* ClsEmail::CreateDsn(const XString& explanation, const XString& fieldsXml, bool headersOnly) {
  return run("CreateDsn", [&](Email2&, LogBase& log) {
    return createReportEmail("delivery-status", "message/delivery-status", explanation, fieldsXml, headersOnly, log);
  });
}
ClsEmail* ClsEmail::CreateMdn(const XString& explanation, const XString& fieldsXml, bool headersOnly) {
  return run("CreateMdn", [&](Email2&, LogBase& log) {
    return createReportEmail("disposition-notification", "message/disposition-notification", explanation, fieldsXml,
                             headersOnly, log);
  });
}

// ---- Reading reports ----

bool ClsEmail::GetDeliveryStatusInfo(const XString& field, XString& out) {
  return readText("GetDeliveryStatusInfo", out, [&](const Email2& email, StringBuffer& text, LogBase& log) {
    // The trimmed name becomes a string of its own, since a view does not promise the closing zero
    // that a C string needs.
    return email.getDeliveryStatusInfo(std::string(trimmedView(field.view())).c_str(), text, log);
  });
}
ClsStringArray* ClsEmail::GetDsnFinalRecipients() {
  return runQuietly("GetDsnFinalRecipients", [](const Email2& email, LogBase& log) {
    ClsStringArray* const list = ClsStringArray::createNew();
    ExtPtrArraySb recipients;
    recipients.ownsObjects = true;
    // No result is tested, so a message without such recipients gives an empty list and not null.
    email.getDsnFinalRecipients(recipients, log);
    if (list) list->appendSbArray(recipients);
    return list;
  });
}
bool ClsEmail::GetReport(int32_t index, XString& out) {
  return askText("GetReport", true, out, [=, this](StringBuffer& text, LogBase&) {
    const auto& reports = m_email.list("reports", [](const Email2& email) { return email.getReports(false); });
    const Email2* const part = partAt(reports, index);
    return part && text.append(part->getBodyRef().view());
  });
}
bool ClsEmail::IsMultipartReport() {
  return look([](const Email2& email) { return email.isMultipartReport(); });
}

// ---- Replace patterns ----

StringPair* ClsEmail::findReplacePattern(std::string_view pattern, int* index) const {
  // The comparison is exact, with upper and lower case kept apart. The index is written only on a
  // hit, and the pair still belongs to the list.
  for (int i = 0; i < m_replacePatterns.getSize(); ++i) {
    auto* const pair = static_cast<StringPair*>(m_replacePatterns.elementAt(i));
    if (pattern != pair->getKey()) continue;
    if (index) *index = i;
    return pair;
  }
  return nullptr;
}

bool ClsEmail::SetReplacePattern(const XString& pattern, const XString& replacement) {
  MethodFrame frame(*this, "SetReplacePattern");
  if (pattern.isEmpty()) return refuse("Pattern is empty", frame.log);
  frame.log.LogDataX("pattern", pattern);
  frame.log.LogDataX("replace_string", replacement);
  int index = 0;
  // The old pair is taken out and the new one goes to the end. So there is one pair for a pattern,
  // but positions move: from A, B, setting A again gives B, A. The list gives up a removed pair,
  // which is why it is deleted here.
  if (findReplacePattern(pattern.view(), &index)) delete m_replacePatterns.removeAt(index);
  return frame.done(
      m_replacePatterns.appendObject(StringPair::createNewObject(pattern.getUtf8(), replacement.getUtf8())));
}
bool ClsEmail::GetReplacePattern(int32_t index, XString& out) {
  MethodFrame frame(*this, "GetReplacePattern");
  const auto* const pair = static_cast<const StringPair*>(m_replacePatterns.elementAt(index));
  if (pair) return frame.done(out.setFromUtf8(pair->getKey()));
  frame.log.LogDataLong("index", index);
  return refuse("No pattern at the specified index", frame.log);
}
bool ClsEmail::GetReplaceString(int32_t index, XString& out) { return GetReplacePattern(index, out); }
bool ClsEmail::GetReplaceString2(const XString& pattern, XString& out) {
  MethodFrame frame(*this, "GetReplaceString2");
  if (pattern.isEmpty()) return refuse("Pattern is empty", frame.log);
  if (const StringPair* const pair = findReplacePattern(pattern.view())) {
    return frame.done(out.setFromUtf8(pair->getValue()));
  }
  frame.log.LogDataX("pattern", pattern);
  return refuse("Pattern not found", frame.log);
}

// ---- Identifiers and dates ----

// The same for the same message, however it came here.
bool ClsEmail::ComputeGlobalKey2(const XString& encoding, bool fold, XString& out) {
  return readText("ComputeGlobalKey2", out, [&](const Email2& email, StringBuffer& key, LogBase& log) {
    log.LogDataBool("bFold", fold);
    StringBuffer subject(trimmedView(email.getSubject())), from(email.from().m_address.view());
    // Runs of spaces in the subject and the case of addresses are evened out, so that a refolded
    // subject or an address in capitals does not lead to another key.
    subject.collapseWhitespace();
    from.toLowerCase();
    // The text to hash has a fixed order: Message-ID, subject, sender, date, recipients. A change
    // of the order, of a trim or of a separator gives other keys than those computed and kept
    // earlier.
    StringBuffer data(email.header().valueOf("Message-ID"));
    data.append3("\r\n", subject.getString(), "\r\n");
    data.append2(from.getString(), "\r\n");
    data.append(trimmedView(email.header().valueOf("Date")));
    data.appendCRLF();
    std::vector<std::string> recipients;
    // Bcc is left out: the copy that a recipient gets normally lacks it, so the sender's copy
    // would have another key.
    for (const int kind : {Email2::kTo, Email2::kCc}) {
      for (int i = 0; i < email.getNumRecipients(kind); ++i) {
        StringBuffer address(email.getRecipient(kind, i)->m_address.view());
        address.toLowerCase();
        if (!address.isEmpty()) recipients.emplace_back(address.view());
      }
    }
    // Sorting comes first, as unique drops only equal neighbours. The recipients B, a, A are b, a,
    // a by now; sorted they are a, a, b, and a,b is what goes into the hash.
    std::sort(recipients.begin(), recipients.end());
    recipients.erase(std::unique(recipients.begin(), recipients.end()), recipients.end());
    for (const std::string& address : recipients) {
      if (&address != &recipients.front()) data.appendChar(',');
      data.append(address);
    }
    log.LogDataSb("dataToHash", data);
    DataBuffer digest;
    hashBytesToDb(data.getString(), data.getSize(), kHashMd5, digest);
    // An MD5 digest has 16 bytes. Folding puts byte 0 xor byte 8 into byte 0, and so on up to byte
    // 7 with byte 15, then keeps the first 8. The encoding works on what is left.
    if (fold) {
      const uint32_t half = digest.getSize() / 2;
      for (uint32_t i = 0; i < half; ++i) digest.getData()[i] ^= digest.getData()[half + i];
      digest.shorten(half);
    }
    return digest.encodeDB(encoding.getUtf8(), key);
  });
}

int32_t ClsEmail::GetImapUid() {
  return runQuietly("GetImapUid", [](const Email2& email, LogBase& log) {
    // A number is given back only if both fields are there, the second says YES in any case of
    // letters, and the value is not -1. In all other cases control falls through to the error
    // below and the result is -1.
    const MimeField *const uid = email.header().findField("qxx-imap-uid"), *const isUid = email.header().findField(
                                                                               "qxx-imap-isUid");
    if (!uid) {
      log.LogInfo("No qxx-imap-uid header field is present.");
    } else if (!isUid) {
      log.LogInfo("No qxx-imap-isUid header found.");
    } else if (!isUid->value().equalsIgnoreCase("YES")) {
      log.LogInfo("This email was fetched by sequence number and therefore no UID is available.");
    } else if (const int32_t number = uid->value().intValue(); number != -1) {
      return number;
    }
    log.LogError("No IMAP UID found within email object.");
    return -1;
  });
}

bool ClsEmail::UidlEquals(ClsEmail* other) {
  if (!checkMagic(other)) return false;
  StringBuffer own, theirs;
  getUidlUtf8(own);
  other->getUidlUtf8(theirs);
  // Two e-mails without a UIDL are not taken as equal, though their empty texts would be.
  return !own.isEmpty() && own.equalsSb(theirs);
}

bool ClsEmail::GenerateFilename(XString& out) {
  const CritSecExitor lock(this);
  StringBuffer name;
  // Without content the name stays empty, so false comes back and the caller's text is left alone.
  if (m_email) m_email.view().generateEmlFilename(name);
  return !name.isEmpty() && out.takeUtf8Sb(name);
}

ClsDateTime* ClsEmail::GetDt() {
  MethodFrame frame(*this, "GetDt");
  frame.quiet();
  TolvaneSysTime time;
  getEmailDate(time);
  return ClsDateTime::createFrom(time);
}
bool ClsEmail::SetDt(ClsDateTime* time) {
  return run("SetDt", [=, this](Email2&, LogBase& log) {
    if (!checkObjectArg(time, log)) return false;
    TolvaneSysTime value;
    time->GetAsDateTime(false, value);
    log.LogDataSysTime("dateTime", value);
    putEmailDate(value);
    return true;
  });
}

}  // namespace tolvane
