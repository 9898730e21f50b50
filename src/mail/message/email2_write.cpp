// How an e-mail becomes MIME text, and how large that is.
#include <algorithm>
#include <string>

#include "core/log/log_base.h"
#include "core/string/finder.h"
#include "core/string/text_view.h"
#include "docs/html/html_help.h"
#include "io/output.h"
#include "mail/message/email2.h"
#include "mail/mime/charset_labels.h"
#include "mail/mime/line_ends.h"
#include "mail/mime/mime_boundary.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"

namespace tolvane {

// What one run of writing shares on its way down through the parts. Code that writes to `out`
// directly, as the encoders do, must call `flush` first, or its bytes would overtake the header
// that is still pending.
struct Email2::Writer {
  _qxOutput& out;
  MailForm form;
  _qxIoParams& io;
  LogBase& log;
  DataBuffer pending{};  // headers and boundaries, which leave together with what follows

  // Pieces below 8192 bytes are gathered until more than 32768 are pending; larger ones go out
  // uncopied, after what was waiting. A header of 200 bytes waits, and a body of 10000 behind it
  // first sends the header and then itself.
  bool write(std::string_view bytes) {
    constexpr size_t kSmall = 8192;
    if (bytes.size() < kSmall) pending.append(bytes);
    if (pending.getSize() > 4 * kSmall || bytes.size() >= kSmall) {
      if (!flush()) return false;
    }
    return bytes.size() < kSmall || out.writeBytes(bytes.data(), bytes.size(), io, log);
  }
  bool flush() {
    const bool ok = pending.isEmpty() || out.writeDb(pending, io, log);
    // Cleared after a failure too, so the same bytes are not written twice.
    pending.clear();
    return ok;
  }
};

bool Email2::assembleMimeBody(_qxOutput& out, MailForm form, _qxIoParams& io, LogBase& log) {
  const LogContextExitor context(log, "assembleMimeBody");
  return write(out, form, false, io, log);
}

bool Email2::assembleMimeBodyDb(DataBuffer& out, MailForm form, LogBase& log) {
  OutputDataBuffer output(out);
  _qxIoParams io;
  // The size is an estimate for a message that was changed, so it only prepares the buffer. It is
  // cut to INT32_MAX.
  output.ensureCapacity(size_t(std::min<int64_t>(getEmailSize(log), INT32_MAX)));
  return assembleMimeBody(output, form, io, log);
}

// What is signed and encrypted: of the header of the message, that which belongs to its content.
bool Email2::writeContent(DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "assembleMimeBody");
  OutputDataBuffer output(out);
  _qxIoParams io;
  return write(output, MailForm::Sent, true, io, log);
}

bool Email2::write(_qxOutput& out, MailForm form, bool contentFieldsOnly, _qxIoParams& io, LogBase& log) {
  // Must be asked before anything else, because writing itself may set encodings, boundaries and
  // the Content-Type. Without it, a message that was only written would count as changed, and
  // `keepsAll` would no longer give out its received text.
  const bool wasModified = isModified();
  chooseTransferEncodings(log);
  Writer writer{out, form, io, log};
  const bool isWritten = writePart(writer, contentFieldsOnly) && writer.flush();
  if (!wasModified) acceptChanges();  // which were none of the script's
  return isWritten;
}

// ---- What stays as it came ----

namespace {

using LeavesOut = bool (*)(std::string_view name);

bool isOurNote(std::string_view name) { return beginsNoCase(name, "qxx-imap-") || beginsNoCase(name, "qxz-"); }
bool isUidl(std::string_view name) { return sameNoCase(name, "x-uidl"); }  // of the mailbox that it was fetched from
// Wider than `isOurNote`: "QXX-Bcc" is ours but no note, "QXZ-Size" is both.
bool isOurs(std::string_view name) { return beginsNoCase(name, "qxx-") || isOurNote(name) || isUidl(name); }
bool isBcc(std::string_view name) { return sameNoCase(name, "bcc") || sameNoCase(name, "resent-bcc"); }
bool isHidden(std::string_view name) { return isOurs(name) || isBcc(name); }

bool isNoteOrHidden(std::string_view name) { return isOurNote(name) || isBcc(name); }

// Names the fields that may not stand in a form; `keepsAll` uses it to see whether the received
// text can go out whole. Drafts and mailboxes may show Bcc, the other forms may not.
LeavesOut leftOutOf(MailForm form) {
  switch (form) {
    case MailForm::Message:
    case MailForm::Sent:
      return isHidden;
    case MailForm::Text:
      return isNoteOrHidden;
    case MailForm::Mailbox:
      return isOurs;
    case MailForm::Draft:
      break;
  }
  return isOurNote;
}

}  // namespace

// Whether every server passes these bytes on as they are.
static bool isPlainMail(std::string_view text) {
  // The buffer only borrows the bytes for its tests, which change nothing; that is why the `const`
  // can be cast away.
  DataBuffer lent;
  lent.borrowData(reinterpret_cast<uint8_t*>(const_cast<char*>(text.data())), uint32_t(text.size()));
  return lent.is7bit() && !lent.containsChar(0) && !lent.containsBareCrOrLf() && !hasLongLine(text);
}

bool Email2::keepsContent(MailForm form) const {
  if (!keepsContent() || (m_wasOpened && form != MailForm::Mailbox)) return false;
  // What was signed had better come with strange bytes than with others.
  return form != MailForm::Sent || m_parts->empty() || m_wasSigned || isMultipartSigned() ||
         isPlainMail(m_received.content);
}

// For a content that stays as it came, but not on its way. Null: it can travel as it is.
const char* Email2::encodingToSend() const {
  const bool isEncoded =
      m_transferEncoding.equalsIgnoreCase("base64") || m_transferEncoding.equalsIgnoreCase("quoted-printable");
  // A multipart may not be in base64 or quoted-printable, and a body that has one of them must not
  // be encoded twice.
  if (!m_parts->empty() || m_wasSigned || isMultipart() || isEncoded || typeBeginsWith("message/") ||
      isPlainMail(m_received.content)) {
    return nullptr;
  }
  // A missing type means plain text. Raw 8-bit text leaves as quoted-printable and stays mostly
  // readable; a raw image leaves as base64.
  return typeBeginsWith("text/") || m_contentType.m_contentType.isEmpty() ? "quoted-printable" : "base64";
}

// True when the received text can be given out byte for byte, header included. Any change to the
// message rules that out, and so does a content that needs an encoding to travel.
bool Email2::keepsAll(MailForm form) const {
  if (!m_received.isKnown() || isModified() || (m_received.hasContent() && !keepsContent(form))) return false;
  if (form == MailForm::Sent && encodingToSend()) return false;
  const LeavesOut leavesOut = leftOutOf(form);
  for (int i = 0; i < m_header.getNumFields(); ++i) {
    const MimeField& field = *m_header.fieldAt(i);
    const std::string_view name = field.name().view();
    // A field that the form leaves out forces a new header: a received Bcc, for instance, in what
    // is sent. Two do no harm: X-UIDL, and a note that was added after the message came, as the
    // received text doesn't have it.
    if (leavesOut(name) && !isUidl(name) && (field.isReceived() || !isOurNote(name))) return false;
  }
  return true;
}

// What the script has asked for, in the words that others know.
void Email2::addWishes(MailForm form, StringBuffer& header, LogBase& log) const {
  // The wishes are gathered in a header of their own and put behind the others, so that `m_header`
  // stays as it is.
  MimeHeader wishes;
  wishes.m_control.m_emailHeader = true;
  // A receipt needs somebody to go to, so nothing is asked for without an address of the sender; a
  // field already in the header has precedence.
  if (m_header.valueOf("QXX-ReturnReceipt") == "YES" && !m_header.hasField("Disposition-Notification-To") &&
      !m_from.m_address.isEmpty()) {
    const std::string receiver = "<" + std::string(m_from.m_address.view()) + ">";
    wishes.addField("Disposition-Notification-To", receiver.c_str(), false, log);
  }
  // Receivers get only the Bcc text that was set for them in QXX-Bcc. The forms for storage get
  // the real list from `m_bcc`, and the form Text gets none.
  const bool isForReceivers = form == MailForm::Message || form == MailForm::Sent;
  StringBuffer bcc(isForReceivers ? m_header.valueOf("QXX-Bcc") : std::string_view());
  if (form == MailForm::Mailbox || form == MailForm::Draft) {
    _qxEmailAddress::emitAsMimeField(*m_bcc, m_common->codePage(), true, true, true, bcc, log);
  }
  wishes.replaceField("Bcc", bcc.getString(), log);
  if (wishes.getNumFields() == 0) return;
  if (!header.isEmpty()) header.appendCRLF();
  wishes.getMimeHeader(header, {.codePage = m_common->codePage()}, log);
}

// ---- Parts ----

// A boundary that is a line of the parts would end one of them early.
void Email2::ensureBoundary(LogBase& log) {
  const StringBuffer& boundary = m_contentType.m_boundary;
  const auto isAllowed = [](char c) {
    return isAsciiAlnum(c) || std::string_view("'()+_,-./:=? ").find(c) != std::string_view::npos;
  };
  const std::string_view text = boundary.view();
  // A boundary is kept if it has 1 to 200 allowed characters, doesn't end in a space, and "--"
  // with it is no line of the content.
  if (!text.empty() && text.size() <= 200 && text.back() != ' ' && std::all_of(text.begin(), text.end(), isAllowed) &&
      !holdsLine(*this, "--" + std::string(text))) {
    return;
  }
  generateMimeBoundary(m_contentType.m_boundary);
  // The header has to name the new boundary, or readers would not find the parts.
  refreshContentTypeHeader(log);
}

// There are three ways, from the least change to the most: the received text as a whole, a new
// header over the received content, or everything written from the body and the parts.
// `contentFieldsOnly` rules out the first, since the received text has all the fields.
bool Email2::writePart(Writer& writer, bool contentFieldsOnly) {
  if (!contentFieldsOnly && keepsAll(writer.form)) return writer.write(m_received.text);
  LogBase& log = writer.log;
  if (log.m_verboseLogging) {
    log.LogData("contentType", getContentType());
    log.LogData("contentTransferEncoding", getTransferEncoding());
  }
  const bool isKept = keepsContent(writer.form);
  uint32_t codePage = m_common->codePage();
  DataBuffer converted;
  // Before the header is written, as this may change the Content-Type, the boundary, the encoding
  // and the code page.
  if (!isKept) prepareToWrite(codePage, converted, log);
  const char* const encoding = isKept && writer.form == MailForm::Sent ? encodingToSend() : nullptr;

  StringBuffer header;
  m_header.getMimeHeader(
      header,
      {.codePage = codePage,
       .leavesOut = writer.form == MailForm::Draft || writer.form == MailForm::Text ? isNoteOrHidden : isHidden,
       .contentFieldsOnly = contentFieldsOnly,
       .encoding = encoding,
       .content = isKept ? &m_received : nullptr,
       .isContentNew = !isKept},
      log);
  if (!contentFieldsOnly) addWishes(writer.form, header, log);
  // Whatever line ends the header had, it now has one, and the blank line follows. A part without
  // fields begins with just the blank line.
  header.trimTrailingCRLFs();
  if (!header.isEmpty()) header.appendCRLF();
  header.appendCRLF();
  if (!writer.write(header.view())) return false;
  if (isKept && !encoding) return writer.write(m_received.content);
  if (isKept) {
    const ContentCoding coding;
    const std::string_view text = m_received.content;
    // The encoder writes past the pending bytes, so the header must leave first.
    return writer.flush() &&
           (*encoding == 'b'
                ? coding.encodeBase64ToOutput(text.data(), text.size(), writer.out, writer.io, log)
                : coding.encodeQuotedPrintableToOutput(text.data(), text.size(), writer.out, writer.io, log));
  }
  // `converted` is empty when the body can go out as it is.
  if (m_parts->empty()) return writeBody(writer, converted.isEmpty() ? *m_body : converted);

  const std::string delimiter = "--" + std::string(m_contentType.m_boundary.view());
  // The CR LF behind a part belongs to the delimiter that follows, not to the part. One part under
  // the boundary "b" gives "--b", the part, "--b--", each on lines of its own.
  for (const Part& part : *m_parts) {
    if (!writer.write(delimiter + "\r\n") || !part->writePart(writer, false) || !writer.write("\r\n")) return false;
  }
  return writer.write(delimiter + "--\r\n");
}

// Makes the header fit what will be written. `converted` gets the text in the code page, where that isn't UTF-8.
void Email2::prepareToWrite(uint32_t& codePage, DataBuffer& converted, LogBase& log) {
  mendEmptyEnclosure(log);
  const bool isText = m_parts->empty() && !m_keepsCharset &&
                      (typeBeginsWith("text/") || (m_contentType.m_contentType.isEmpty() && !m_body->isEmpty()));
  // Text with bytes above 127 needs a type to carry its charset, and an encoding if none was
  // chosen. A zero byte speaks against text, so such a body gets no label.
  if (isText && !m_body->is7bit() && !m_body->containsChar(0)) {
    if (m_contentType.m_contentType.isEmpty()) m_contentType.m_contentType.setString("text/plain");
    if (m_transferEncoding.isEmpty()) setTransferEncoding("quoted-printable", log);
  }
  if (!m_parts->empty()) {
    ensureBoundary(log);
    // The parts have encodings of their own.
    if (m_transferEncoding.equalsIgnoreCase("base64") || m_transferEncoding.equalsIgnoreCase("quoted-printable") ||
        isMultipartAlternative()) {
      m_header.removeField("Content-Transfer-Encoding", true);
      m_transferEncoding.clear();
    }
  }
  if (!m_contentType.m_contentType.isEmpty()) refreshContentTypeHeader(log);
  // `own` is the code page of this part alone; the one in `m_common` stays. With a Cyrillic letter
  // in a windows-1252 e-mail the conversion fails, `own` becomes UTF-8, and the Content-Type is
  // written again to say so.
  uint32_t own = codePage;
  if (isText && !convertText(own, converted, log)) own = CodePage::utf8;
  if (own == codePage) return;
  codePage = own;
  _qxCharset charset;
  charset.setByCodePage(int32_t(codePage));
  StringBuffer value;
  m_contentType.buildHeaderValue(value, charset, true, true);
  m_header.replaceField("Content-Type", value.getString(), log);
}

// From UTF-8 to the charset of the e-mail, which becomes the one to name. Nothing for a text that is sent as it is. False
// when the charset can't hold it: then it leaves as UTF-8.
bool Email2::convertText(uint32_t& codePage, DataBuffer& out, LogBase& log) const {
  const bool isUnicode = codePage == 0 || codePage == CodePage::utf8 || codePage == CodePage::ascii;
  // Plain ASCII is the same in these charsets, so `out` stays empty and the body is used.
  if (isUnicode && m_body->is7bit()) return true;
  if (log.m_verboseLogging) log.LogDataUint32("cp", codePage);
  StringBuffer html, declared;
  if (hasType("text/html")) _qxHtmlHelp::getCharset(m_body->view(), declared);
  // Acts only on a page that names a charset other than `page`; then `html` gets a corrected copy.
  // Each call starts from the body, so a second one is not troubled by the first.
  const auto declare = [&](uint32_t page, const char* name) {  // a page says it, too
    if (declared.isEmpty() || uint32_t(codePageFromName(declared.getString())) == page) return false;
    const LogContextExitor context(log, "processHtmlMeta");
    html.setString(m_body->view());
    _qxHtmlHelp::removeCharsetMetaTags(html);
    _qxHtmlHelp::addCharsetMetaTag(html, name, log);
    return true;
  };
  if (!isUnicode) {
    const bool isOther = declare(codePage, m_common->m_charset.getName());
    if (convertForMail(isOther ? html.view() : m_body->view(), codePage, out, log)) return true;
    // A failed conversion may have left something behind, and `writeBody` would get it in place of
    // the text.
    out.clear();
  }
  if (declare(CodePage::utf8, "utf-8")) out.append(html.view());
  // False for code page 0 and ASCII as well: the text has bytes above 127 here, and the caller
  // must name UTF-8 instead.
  return codePage == CodePage::utf8;
}

bool Email2::writeBody(Writer& writer, const DataBuffer& body) const {
  const ContentCoding coding;
  // Base64 keeps the bytes exactly, so line ends are not touched on this way.
  if (m_transferEncoding.equalsIgnoreCase("base64")) {
    return writer.flush() &&
           coding.encodeBase64ToOutput(body.getData(), body.getSize(), writer.out, writer.io, writer.log);
  }
  // Lines end in CR LF on their way, also those of a message that is attached.
  DataBuffer repaired;
  std::string_view text = body.view();
  // Only texts and messages have lines. In other types a lone LF is data, and a CR before it would
  // damage the file.
  const bool hasLines = (typeBeginsWith("text/") && !m_keepsCharset) || typeBeginsWith("message/");
  if (hasLines && body.containsBareCrOrLf() && appendWithCrlf(text, repaired)) text = repaired.view();
  if (!m_transferEncoding.equalsIgnoreCase("quoted-printable")) return writer.write(text);
  return writer.flush() &&
         coding.encodeQuotedPrintableToOutput(text.data(), text.size(), writer.out, writer.io, writer.log);
}

// ---- Sizes ----

int64_t Email2::getEmailSize(LogBase& log) const {
  // Only the header was fetched, so the size is taken from the note and not from what is here.
  if (!m_header.valueOf("QXZ-HeaderOnly").empty()) {
    return StringBuffer(m_header.valueOf("QXZ-Size")).uintValue();
  }
  // An unchanged message has its exact size; what follows is an estimate.
  if (m_received.isKnown() && !isModified()) return int64_t(m_received.text.size());
  constexpr int64_t kLine = 76;
  int64_t size = int64_t(m_header.getSizeEstimate()) + 4, body = m_body->getSize();
  if (m_transferEncoding.equalsIgnoreCase("base64")) {
    // Four characters for three bytes, rounded up, and a CR LF for each line of 76. A body of 3000
    // bytes gives 4002, then 105 + 3 more, so 4110.
    body = (4 * body + 8) / 3;
    body += 2 * body / kLine + 3;
  }
  const int64_t boundary = m_contentType.m_boundary.getSize();
  // The delimiter line takes "--" and CR LF besides the boundary, so 4; the closing one has two
  // more hyphens, so 6.
  for (const Part& part : *m_parts) size += boundary + 4 + part->getEmailSize(log);
  return size + body + (m_parts->empty() ? 0 : boundary + 6);
}

int64_t Email2::getSendSizeEstimate() const {
  int64_t size = int64_t(m_header.getRoughSize()) + m_body->getSize();
  for (const Part& part : *m_parts) size += part->getSendSizeEstimate();
  // A rough allowance of 2000 bytes for the signature, then a quarter more for encryption: 8000
  // bytes, signed and encrypted, count as 12500.
  if (isToBeSigned()) size += 2000;
  return isToBeEncrypted() ? size * 100 / 80 : size;
}

}  // namespace tolvane
