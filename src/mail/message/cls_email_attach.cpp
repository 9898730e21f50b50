// Attachments, the items that the HTML body shows, attached messages and digests.
#include <algorithm>
#include <string>

#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/message/cls_email.h"
#include "mail/message/cls_email_text.h"
#include "mail/mime/charset_labels.h"
#include "mail/mime/mime_message.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"
#include "text/uu.h"

namespace tolvane {

namespace {

// The code page of the bytes, or 0.
uint32_t toCharset(const XString& text, const XString& charset, DataBuffer& out, LogBase& log) {
  const std::string name = trimmed(charset);
  if (!ClsBase::getStringBytesInCharsetName(XString(name.empty() ? "utf-8" : name.c_str()), text, out, false, log)) {
    return 0;
  }
  return labelFor(uint32_t(XString::codePageOfCharsetX(charset)), out.view());
}

// The type is that of the name when there is none.
bool attach(Email2& email, const XString& filename, const DataBuffer& bytes, const std::string& type, LogBase& log,
            uint32_t codePage = 0) {
  log.LogDataX("filename", filename);
  log.LogDataUint32("numBytes", bytes.getSize());
  return email.addDataAttachment(trimmed(filename).c_str(), type.empty() ? nullptr : type.c_str(), codePage, bytes,
                                 nullptr, log);
}

// From the charset that the caller named; what turns out to be in another one is read in that. The e-mail may name it.
void decodeText(DataBuffer& bytes, uint32_t codePage, uint32_t declared, LogBase& log) {
  const auto convert = [&](uint32_t from, bool mustBeWhole) {
    DataBuffer utf8;
    const bool isWhole =
        EncodingConvert().EncConvert(from, CodePage::utf8, bytes.getData(), bytes.getSize(), utf8, log);
    if (isWhole || !mustBeWhole) bytes.takeData(utf8);
    return isWhole;
  };
  const bool isUtf8 = isValidUtf8(bytes.getData(), bytes.getSize(), bytes.getSize());
  int detected = bytes.detectObviousCodePage();
  // A few zeros make no text of two bytes a letter.
  const auto numZeros = std::count(bytes.view().begin(), bytes.view().end(), '\0');
  if (isUtf8 && size_t(numZeros) * 4 < bytes.getSize() && !bytes.view().starts_with("\xFF\xFE")) detected = -1;
  const bool isWide = codePage == CodePage::utf16le || codePage == CodePage::utf16be;
  if (detected > 0) {
    log.LogDataLong("detectedCodePage", detected);
    codePage = uint32_t(detected);
  } else if (isWide && bytes.getSize() > 32 && !bytes.containsChar(0)) {
    log.LogInfo("text has no nulls, unlikely to be utf-16LE/BE");
    codePage = CodePage::utf8;
  } else if (!isWide && isUtf8 && !(bytes.is7bit() && MimeMessage2::hasSevenBitText(codePage))) {
    return;
  }
  if (codePage != CodePage::utf8) {
    if (!convert(codePage, false)) log.LogInfo("charset conversion to utf-8 was not perfect.");
    return;
  }
  if (isUtf8) return;
  log.LogInfo("Not valid utf-8.");
  if (declared != 0 && declared != CodePage::ascii && declared != CodePage::utf8 && convert(declared, true)) return;
  for (const uint32_t guess : {1252u, 1250u, 1251u, 1254u, 1255u, 1253u, 932u, 1200u, 1201u}) {
    if (convert(guess, true)) return;
  }
}

bool giveText(DataBuffer& utf8, bool crlf, XString& out) {
  StringBuffer text;
  text.takeDataBuffer(utf8);
  if (crlf) text.toCRLF();
  return out.takeUtf8Sb(text);
}

constexpr char kAttachments[] = "attachments", kRelatedItems[] = "related items";

std::string idWithoutBrackets(const Email2& part) {
  std::string id = part.getContentId();
  std::erase_if(id, [](char c) { return c == '<' || c == '>'; });
  return id;
}

}  // namespace

// ---- Finding parts ----

ClsEmail::HeldEmail::List& ClsEmail::attachments() {
  return m_email.list(kAttachments, [](const Email2& email) {
    LogNull quiet;
    return email.getAttachments(quiet);
  });
}
ClsEmail::HeldEmail::List& ClsEmail::relatedItems() {
  return m_email.list(kRelatedItems, [](const Email2& email) { return email.getRelatedItems(); });
}
ClsEmail::HeldEmail::List& ClsEmail::attachedMessages() {
  return m_email.list("messages", [](const Email2& email) { return email.getAttachedMessages(); });
}

Email2* ClsEmail::attachmentAt(int32_t index, LogBase& log) {
  if (!checkEmail(log)) return nullptr;
  Email2* const part = partAt(attachments(), index);
  if (part) return part;
  log.LogError("Attachment index out of range.");
  log.LogDataLong("attachmentIndex", index);
  log.LogDataInt64("numAttachments", int64_t(attachments().size()));
  return nullptr;
}

Email2* ClsEmail::relatedItemAt(int32_t index, LogBase& log) {
  if (!checkEmail(log)) return nullptr;
  Email2* const part = partAt(relatedItems(), index);
  if (!part) log.LogDataLong("indexOutOfRange", index);
  return part;
}

ClsEmail::HeldEmail::List& ClsEmail::digests() {
  return m_email.list("digests", [](const Email2& email) { return email.getDigests(); });
}

// What counts as an attachment wherever it stands is still one.
void ClsEmail::noteChangeOfAttachment(const Email2& part) {
  LogNull quiet;
  m_email.dropListsBut(part.isStrictAttachment() && part.isEmailAttachment(false, quiet) ? kAttachments : "");
}
void ClsEmail::noteChangeOfRelatedItem() { m_email.dropListsBut(kRelatedItems); }

void ClsEmail::dropFrom(HeldEmail::List& list, const char* name, int32_t index) {
  const Email2& part = *list[size_t(index)];
  list.erase(list.begin() + index);
  m_email.dropListsBut(name);
  const Email2::Part dropped = m_email.extractFile(part);
  if (dropped) m_heapBytes -= int64_t(sizeof(Email2)) + dropped->getAllocatedSize();
}

// ---- Adding attachments ----

bool ClsEmail::AddFileAttachment(const XString& path, XString& contentType) {
  return runForText("AddFileAttachment", contentType, [&](Email2& email, StringBuffer& type, LogBase& log) {
    log.LogDataX("path", path);
    if (!email.addFileAttachmentX(trimmed(path).c_str(), nullptr, &type, log)) {
      return refuse("Failed to add file attachment", log);
    }
    log.LogDataSb("contentType", type);
    return true;
  });
}
bool ClsEmail::AddFileAttachment2(const XString& path, const XString& contentType) {
  return run("AddFileAttachment2", [&](Email2& email, LogBase& log) {
    log.LogDataX("path", path);
    log.LogDataX("contentType", contentType);
    StringBuffer type(trimmedView(contentType.view()));
    type.toLowerCase();
    if (type.equals("text")) type.setString("text/plain");
    return email.addFileAttachmentX(trimmed(path).c_str(), type.isEmpty() ? nullptr : type.getString(), nullptr, log);
  });
}

bool ClsEmail::AddDataAttachment(const XString& filename, const DataBuffer& bytes) {
  return run("AddDataAttachment", [&](Email2& email, LogBase& log) { return attach(email, filename, bytes, "", log); });
}
bool ClsEmail::AddDataAttachment2(const XString& filename, const DataBuffer& bytes, const XString& contentType) {
  return run("AddDataAttachment2",
             [&](Email2& email, LogBase& log) { return attach(email, filename, bytes, trimmed(contentType), log); });
}
bool ClsEmail::AddAttachmentBd(const XString& filename, ClsBinData* bytes, const XString& contentType) {
  return run("AddAttachmentBd", [&](Email2& email, LogBase& log) {
    DataBuffer copy;
    return checkObjectArg(bytes, log) && bytes->GetBinary(copy) &&
           attach(email, filename, copy, trimmed(contentType), log);
  });
}
bool ClsEmail::AddStringAttachment(const XString& filename, const XString& text) {
  return run("AddStringAttachment", [&](Email2& email, LogBase& log) {
    DataBuffer bytes;
    bytes.append(text.view());
    return attach(email, filename, bytes, "", log, CodePage::utf8);
  });
}
bool ClsEmail::AddStringAttachment2(const XString& filename, const XString& text, const XString& charset) {
  return run("AddStringAttachment2", [&](Email2& email, LogBase& log) {
    DataBuffer bytes;
    const uint32_t codePage = toCharset(text, charset, bytes, log);
    return codePage != 0 && attach(email, filename, bytes, "", log, codePage);
  });
}

// ---- Adding related items ----

bool ClsEmail::addRelatedByLocation(const DataBuffer& bytes, const XString& filename, LogBase& log, uint32_t codePage) {
  if (!checkEmail(log)) return false;
  Email2* const item = m_email->addRelatedPart(
      Email2::createRelatedByLocation(m_email->common(), trimmed(filename).c_str(), bytes, log), log);
  if (!item) return refuse("Failed to add related content", log);
  if (codePage) item->setAttachmentCodePage(codePage, log);
  return true;
}

bool ClsEmail::addRelatedData(const XString& filename, const DataBuffer& bytes, StringBuffer& contentId, LogBase& log,
                              uint32_t codePage) {
  const LogContextExitor context(log, "addRelatedData");
  log.LogDataX("path", filename);
  log.LogDataUint32("numBytes", bytes.getSize());
  if (!checkEmail(log)) return false;
  Email2* const item = m_email->addRelatedPart(
      Email2::createRelatedWithContentId(m_email->common(), trimmed(filename).c_str(), nullptr, bytes, log), log);
  if (!item) return refuse("Failed to add related content", log);
  if (codePage) item->setAttachmentCodePage(codePage, log);
  contentId.setString(idWithoutBrackets(*item));
  log.LogDataSb("contentId", contentId);
  return !contentId.isEmpty();
}

bool ClsEmail::AddRelatedFile(const XString& path, XString& contentId) {
  return runForText("AddRelatedFile", contentId, [&](Email2& email, StringBuffer& id, LogBase& log) {
    const Email2* const item = email.addRelatedPart(
        Email2::createRelatedFromFileWithContentId(email.common(), trimmed(path).c_str(), nullptr, log), log);
    if (!item) return refuse("Failed to add related file", log);
    id.setString(idWithoutBrackets(*item));
    log.LogDataSb("ContentID", id);
    return true;
  });
}
bool ClsEmail::AddRelatedFile2(const XString& path, const XString& nameInHtml) {
  return run("AddRelatedFile2", [&](Email2& email, LogBase& log) {
    return email.addRelatedPart(Email2::createRelatedFromFileByLocation(email.common(), trimmed(path).c_str(),
                                                                        trimmed(nameInHtml).c_str(), log),
                                log) ||
           refuse("Failed to add related file", log);
  });
}
bool ClsEmail::AddRelatedData(const XString& filename, const DataBuffer& bytes, XString& contentId) {
  return runForText("AddRelatedData", contentId,
                    [&](Email2&, StringBuffer& id, LogBase& log) { return addRelatedData(filename, bytes, id, log); });
}
bool ClsEmail::AddRelatedBd(const XString& filename, ClsBinData* bytes, XString& contentId) {
  return runForText("AddRelatedBd", contentId, [&](Email2&, StringBuffer& id, LogBase& log) {
    DataBuffer copy;
    return checkObjectArg(bytes, log) && bytes->GetBinary(copy) && addRelatedData(filename, copy, id, log);
  });
}
bool ClsEmail::AddRelatedString(const XString& filename, const XString& text, const XString& charset,
                                XString& contentId) {
  return runForText("AddRelatedString", contentId, [&](Email2&, StringBuffer& id, LogBase& log) {
    DataBuffer bytes;
    const uint32_t codePage = toCharset(text, charset, bytes, log);
    return codePage != 0 && addRelatedData(filename, bytes, id, log, codePage);
  });
}
bool ClsEmail::AddRelatedData2(const DataBuffer& bytes, const XString& nameInHtml) {
  return run("AddRelatedData2", [&](Email2&, LogBase& log) { return addRelatedByLocation(bytes, nameInHtml, log); });
}
bool ClsEmail::AddRelatedBd2(ClsBinData* bytes, const XString& nameInHtml) {
  return run("AddRelatedBd2", [&](Email2&, LogBase& log) {
    DataBuffer copy;
    return checkObjectArg(bytes, log) && bytes->GetBinary(copy) && addRelatedByLocation(copy, nameInHtml, log);
  });
}
bool ClsEmail::AddRelatedString2(const XString& nameInHtml, const XString& text, const XString& charset) {
  return run("AddRelatedString2", [&](Email2&, LogBase& log) {
    DataBuffer bytes;
    const uint32_t codePage = toCharset(text, charset, bytes, log);
    return codePage != 0 && addRelatedByLocation(bytes, nameInHtml, log, codePage);
  });
}

// ---- Removing ----

void ClsEmail::DropAttachments() {
  runQuietly("DropAttachments", [](Email2& email, LogBase&) { email.dropAttachments(); });
}
bool ClsEmail::DropSingleAttachment(int32_t index) {
  return ask("DropSingleAttachment", false, [=, this](LogBase& log) {
    HeldEmail::List& list = attachments();
    if (partAt(list, index)) {
      dropFrom(list, kAttachments, index);
      return true;
    }
    log.LogDataLong("index", index);
    return refuse("No attachment at the given index.", "num_attachments", int(list.size()), log);
  });
}
void ClsEmail::DropRelatedItem(int32_t index) {
  ask("DropRelatedItem", true, [=, this](LogBase& log) {
    log.LogDataLong("index", index);
    HeldEmail::List& list = relatedItems();
    if (partAt(list, index)) dropFrom(list, kRelatedItems, index);
  });
}
void ClsEmail::DropRelatedItems() {
  runQuietly("DropRelatedItems", [](Email2& email, LogBase&) { email.dropRelatedItems(); });
}
void ClsEmail::RemoveAttachmentPaths() {
  look([](Email2& email) {
    LogNull quiet;
    email.removeAttachmentPaths(quiet);
  });
}

// ---- Reading and changing attachments ----

// Some programs write a file as a uuencoded text and call that its transfer encoding.
bool ClsEmail::uudecodeBodyIfNeeded(const Email2& part, DataBuffer& out, bool& wasUuencoded, LogBase& log) {
  const std::string_view body = part.getBodyRef().view();
  wasUuencoded = false;
  if (!sameNoCase(part.getTransferEncoding(), "uuencode") || body.size() <= 6 || !body.starts_with("begin ")) {
    return true;
  }
  if (!Uu().uudecodeSb(StringBuffer(body), out)) return refuse("UU decoding of email body failed.", log);
  log.LogInfo("Successfully UU decoded email body.");
  return wasUuencoded = true;
}

bool ClsEmail::getAttachmentData(int32_t index, DataBuffer& out, StringBuffer& contentType, LogBase& log) {
  out.clear();
  contentType.clear();
  log.LogDataLong("index", index);
  const Email2* const part = attachmentAt(index, log);
  bool wasUuencoded = false;
  if (!part || !uudecodeBodyIfNeeded(*part, out, wasUuencoded, log)) return false;
  contentType.setString(part->getContentType());
  if (!wasUuencoded && !out.appendDb(part->getBodyRef())) return false;
  log.LogDataUint32("numBytes", out.getSize());
  return true;
}

bool ClsEmail::getAttachmentString(int32_t index, const char* charset, bool crlf, XString& out, LogBase& log) {
  out.clear();
  uint32_t codePage = uint32_t(codePageFromName(charset));
  if (codePage == 0) {
    log.LogInfo("Unrecognized charset, assuming utf-8.");
    codePage = CodePage::utf8;
  }
  DataBuffer bytes;
  StringBuffer type;
  if (!getAttachmentData(index, bytes, type, log)) return false;
  log.LogDataUint32("codePage", codePage);
  decodeText(bytes, codePage, attachmentAt(index, log)->getAttachmentCodePage(), log);
  return giveText(bytes, crlf, out);
}

bool ClsEmail::GetAttachmentData(int32_t index, DataBuffer& out) {
  return ask("GetAttachmentData", false, [&](LogBase& log) {
    StringBuffer type;
    return getAttachmentData(index, out, type, log);
  });
}
bool ClsEmail::GetAttachmentBd(int32_t index, ClsBinData* out) {
  return ask("GetAttachmentBd", false, [=, this](LogBase& log) {
    DataBuffer bytes;
    StringBuffer type;
    return checkObjectArg(out, log) && getAttachmentData(index, bytes, type, log) && out->takeBytes(bytes);
  });
}
bool ClsEmail::GetAttachmentString(int32_t index, const XString& charset, XString& out) {
  return ask("GetAttachmentString", false,
             [&](LogBase& log) { return getAttachmentString(index, trimmed(charset).c_str(), false, out, log); });
}
bool ClsEmail::GetAttachmentStringCrLf(int32_t index, const XString& charset, XString& out) {
  return ask("GetAttachmentStringCrLf", false,
             [&](LogBase& log) { return getAttachmentString(index, trimmed(charset).c_str(), true, out, log); });
}

bool ClsEmail::getAttachmentFilename(int32_t index, XString& out, LogBase& log) {
  log.LogDataLong("index", index);
  const Email2* const part = attachmentAt(index, log);
  if (!part) return false;
  StringBuffer name;
  part->getPartFilename(name, log);
  log.LogDataSb("filename", name);
  const bool hasName = !name.isEmpty();
  return out.takeUtf8Sb(name) && hasName;
}
bool ClsEmail::GetAttachmentFilename(int32_t index, XString& out) {
  return ask("GetAttachmentFilename", false, [&](LogBase& log) { return getAttachmentFilename(index, out, log); });
}

int32_t ClsEmail::getAttachmentSize(int32_t index, LogBase& log) {
  const Email2* const part = attachmentAt(index, log);
  return part ? int32_t(std::min<uint32_t>(part->getBodyRef().getSize(), INT32_MAX)) : -1;
}
int32_t ClsEmail::GetAttachmentSize(int32_t index) {
  MethodFrame frame(*this, "GetAttachmentSize");
  frame.quiet();
  return getAttachmentSize(index, frame.log);
}

bool ClsEmail::SetAttachmentCharset(int32_t index, const XString& charset) {
  return ask("SetAttachmentCharset", true, [&](LogBase& log) {
    Email2* const part = attachmentAt(index, log);
    if (!part) return false;
    part->setAttachmentCodePage(uint32_t(codePageFromName(trimmed(charset).c_str())), log);
    noteChangeOfAttachment(*part);
    return true;
  });
}
bool ClsEmail::SetAttachmentDisposition(int32_t index, const XString& disposition) {
  return ask("SetAttachmentDisposition", true, [&](LogBase& log) {
    log.LogDataLong("index", index);
    log.LogDataX("disposition", disposition);
    Email2* const part = attachmentAt(index, log);
    if (!part) return false;
    part->setDisposition(disposition.getUtf8(), log);
    noteChangeOfAttachment(*part);
    return true;
  });
}
bool ClsEmail::SetAttachmentFilename(int32_t index, const XString& filename) {
  return ask("SetAttachmentFilename", true, [&](LogBase& log) {
    log.LogDataX("filename", filename);
    Email2* const part = attachmentAt(index, log);
    if (!part) return false;
    part->setFilename(filename.getUtf8(), log);
    noteChangeOfAttachment(*part);
    return true;
  });
}

// ---- Reading and changing related items ----

bool ClsEmail::getRelatedData(int32_t index, DataBuffer& out, LogBase& log) {
  const Email2* const part = relatedItemAt(index, log);
  return part && out.appendDb(part->getBodyRef());
}
bool ClsEmail::GetRelatedData(int32_t index, DataBuffer& out) {
  return ask("GetRelatedData", false, [&](LogBase& log) { return getRelatedData(index, out, log); });
}
bool ClsEmail::getRelatedText(int32_t index, const XString& charset, bool crlf, XString& out) {
  return ask("GetRelatedString", false, [&](LogBase& log) {
    const Email2* const part = relatedItemAt(index, log);
    if (!part) return false;
    const uint32_t codePage = uint32_t(codePageFromName(trimmed(charset).c_str()));
    const DataBuffer& bytes = part->getBodyRef();
    DataBuffer utf8;
    if (codePage == 0 || codePage == CodePage::utf8) {
      part->getText(utf8, log);  // the e-mail may name another charset
    } else {
      EncodingConvert().EncConvert(codePage, CodePage::utf8, bytes.getData(), bytes.getSize(), utf8, log).anyway();
    }
    return giveText(utf8, crlf, out);
  });
}
bool ClsEmail::GetRelatedString(int32_t index, const XString& charset, XString& out) {
  return getRelatedText(index, charset, false, out);
}
bool ClsEmail::GetRelatedStringCrLf(int32_t index, const XString& charset, XString& out) {
  return getRelatedText(index, charset, true, out);
}
bool ClsEmail::GetRelatedFilename(int32_t index, XString& out) {
  return askText("GetRelatedFilename", true, out, [=, this](StringBuffer& name, LogBase& log) {
    const Email2* const part = relatedItemAt(index, log);
    if (part) part->getPartFilename(name, log);
    return part != nullptr;
  });
}
bool ClsEmail::setRelatedFilename(int32_t index, const XString& filename, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "setRelatedFilename");
  log.LogDataLong("index", index);
  log.LogDataX("filename", filename);
  Email2* const part = relatedItemAt(index, log);
  if (!part) return false;
  part->setFilename(filename.getUtf8(), log);
  noteChangeOfRelatedItem();
  return true;
}
bool ClsEmail::SetRelatedFilename(int32_t index, const XString& filename) {
  return ask("SetRelatedFilename", false, [&](LogBase& log) { return setRelatedFilename(index, filename, log); });
}

// ---- Attached messages ----

bool ClsEmail::AttachMessage(const DataBuffer& mime) {
  return run("AttachMessage", [&](Email2& email, LogBase& log) { return email.attachMessage(mime.view(), log); });
}

ClsEmail* ClsEmail::GetAttachedMessage(int32_t index) {
  return ask("GetAttachedMessage", true, [=, this](LogBase& log) -> ClsEmail* {
    const Email2* const part = attachedMessageAt(index);
    if (part) return createNewFromEmail2(part->loadMessage(*getSystemCerts(), log));
    log.LogError("Attached message index out of range.");
    log.LogDataLong("index", index);
    log.LogDataInt64("num_attached_msgs", int64_t(attachedMessages().size()));
    return nullptr;
  });
}
bool ClsEmail::GetAttachedMessageAttr(int32_t index, const XString& field, const XString& attribute, XString& out) {
  return askText("GetAttachedMessageAttr", false, out, [&](StringBuffer& text, LogBase& log) {
    const Email2* const part = attachedMessageAt(index);
    if (part && sameNoCase(trimmed(field), "Content-Disposition") && sameNoCase(trimmed(attribute), "filename")) {
      return text.append(part->getFilename()) && !text.isEmpty();
    }
    return getPartAttribute(part, field, attribute, text, log);
  });
}
bool ClsEmail::GetAttachedMessageFilename(int32_t index, XString& out) {
  return askText("GetAttachedMessageFilename", false, out, [=, this](StringBuffer& text, LogBase&) {
    const Email2* const part = attachedMessageAt(index);
    return part && text.append(part->getFilename()) && !text.isEmpty();
  });
}
void ClsEmail::RemoveAttachedMessage(int32_t index) {
  look([=](Email2& email) { email.removeAttachedMessage(index); });
}
void ClsEmail::RemoveAttachedMessages() {
  look([](Email2& email) { email.removeAttachedMessages(); });
}
ClsEmail* ClsEmail::GetDigest(int32_t index) {
  return ask("GetDigest", true, [=, this](LogBase& log) {
    const Email2* const part = partAt(digests(), index);
    return createNewFromEmail2(part ? part->loadMessage(*getSystemCerts(), log) : Email2::Part());
  });
}

// ---- How many there are ----

int32_t ClsEmail::get_NumAttachments() {
  return runQuietly("NumAttachments", [this](const Email2& email, LogBase& log) {
    return log.m_verboseLogging ? email.getNumAttachments(log) : int(attachments().size());
  });
}
int32_t ClsEmail::get_NumRelatedItems() {
  return ask("NumRelatedItems", true, [this](LogBase& log) {
    const int count = int(relatedItems().size());
    log.LogDataLong("numRelatedItems", count);
    return count;
  });
}
int32_t ClsEmail::get_NumAttachedMessages() {
  return runQuietly("NumAttachedMessages", [this](const Email2& email, LogBase& log) {
    log.LogData("contentType", email.getContentType());
    return int(attachedMessages().size());
  });
}
int32_t ClsEmail::get_NumDigests() {
  return look([this](const Email2&) { return int(digests().size()); });
}

}  // namespace tolvane
