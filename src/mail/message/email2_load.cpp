// How a MIME message becomes an e-mail. The MIME tree is only a step on the way: bodies move from it into the e-mail.
#include <algorithm>
#include <string>

#include "core/log/log_base.h"
#include "core/string/finder.h"
#include "core/string/text_view.h"
#include "mail/message/email2.h"
#include "mail/message/email_shown_items.h"
#include "mail/mime/header_text.h"
#include "mail/mime/line_ends.h"
#include "mail/mime/mime_limits.h"
#include "mail/mime/mime_message.h"
#include "mail/mime/unwrap_info.h"
#include "pki/certstore/system_certs.h"
#include "text/date_parser.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"
#include "text/uu.h"

namespace tolvane {

namespace {

// A text with a file name is a file, even if its disposition doesn't say so.
bool isBodyPart(const MimeMessage2& part, std::string_view type) {
  return part.hasType(type) && !part.isAttachment() && *part.getFilename() == 0;
}

bool hasBody(const MimeMessage2& enclosure) {
  for (int i = 0; i < enclosure.getNumParts(); ++i) {
    const MimeMessage2& part = *enclosure.getPart(i);
    // A nested multipart counts as a body without a look inside it.
    if (part.isMultipart() || isBodyPart(part, "text/plain") || isBodyPart(part, "text/html")) return true;
  }
  return false;
}

// Some programs send a text and then its HTML form as if they were two texts.
void groupMimeBodiesAsAlternative(MimeMessage2& message, LogBase& log) {
  // The caller has found a text and an HTML form, so with two parts there is nothing else, and the
  // message itself can become the alternative.
  if (message.getNumParts() == 2) return message.setContentType("multipart/alternative", true, log);
  auto group = std::make_unique<MimeMessage2>();
  group->newMultipartAlternative(log);
  bool hasText = false, hasHtml = false;
  // The first text and the first HTML form move into the group; a second of either kind stays
  // where it is. Taking a part out shifts the next one to the same index, so the index grows only
  // when a part stays. From text, HTML and PDF comes a group of the first two, followed by the
  // PDF.
  for (int i = 0; i < message.getNumParts();) {
    const MimeMessage2& part = *message.getPart(i);
    bool* const isTaken = isBodyPart(part, "text/plain")  ? &hasText
                          : isBodyPart(part, "text/html") ? &hasHtml
                                                          : nullptr;
    if (!isTaken || *isTaken) {
      ++i;
      continue;
    }
    *isTaken = true;
    group->addPart(message.extractPart(i));
  }
  // In front, so that the body comes before the files.
  message.prependPart(std::move(group));
}

// A message that is nothing but an attachment becomes one that has it.
void wrapAttachment(MimeMessage2& message, LogBase& log) {
  log.LogInfo("This email has no body and is simply an attachment...");
  auto text = std::make_unique<MimeMessage2>(), attachment = std::make_unique<MimeMessage2>();
  text->setContentType("text/plain", true, log);
  const MimeHeader& header = message.header();
  // The values are copied because the message loses or changes these fields below, after they have
  // been given to the attachment.
  const std::string type(header.valueOf("Content-Type")), disposition(header.valueOf("Content-Disposition")),
      encoding(header.valueOf("Content-Transfer-Encoding")), id(header.valueOf("Content-ID"));
  attachment->setHeaderField("Content-Type", type.c_str(), log);
  attachment->setHeaderField("Content-Transfer-Encoding", encoding.c_str(), log);
  attachment->setHeaderField("Content-Disposition", disposition.c_str(), log);
  attachment->setHeaderField("Content-ID", id.c_str(), log);
  DataBuffer body;
  message.takeBody(body);
  attachment->moveBodyIn(body);
  // These fields describe the attachment and would be wrong for the multipart that the message
  // becomes. Content-Type is replaced below instead of removed.
  for (const char* field : {"Content-Transfer-Encoding", "Content-Disposition", "Content-ID"}) {
    message.removeHeaderField(field, true, log);
  }
  StringBuffer boundary;
  generateMimeBoundary(boundary);
  message.setContentTypeAll({.type = "multipart/mixed", .name = "", .boundary = boundary.getString()}, log);
  // The empty text goes first, in the place where a body is looked for.
  message.addPart(std::move(text));
  message.addPart(std::move(attachment));
}

// Signed or encrypted data and EDIFACT are left out: there the single content is the message
// itself, and wrapping it would hide it one level deeper.
bool isOnlyAttachment(const MimeMessage2& message) {
  const std::string_view type = message.getContentType();
  return message.isAttachment() && message.getNumParts() == 0 && !message.isMultipart() &&
         !message.isPkcs7NotSignedData() && findNoCase(type, "pkcs7") == type.npos &&
         findNoCase(type, "edifact") == type.npos;
}

void mendStructure(MimeMessage2& message, LogBase& log) {
  const LogContextExitor context(log, "loadFromMimeTextProcessing");
  for (const char* field : {"to", "cc", "bcc"}) message.collapseMultipleFields(field, log);
  // Wrapping comes before the test for multipart/mixed, because a wrapped message has just become
  // one.
  if (isOnlyAttachment(message)) wrapAttachment(message, log);
  if (!message.isMultipartMixed()) return;
  bool hasText = false, hasHtml = false;
  for (int i = 0; i < message.getNumParts(); ++i) {
    // A text counts only if no HTML form came before it. Text then HTML is grouped, but HTML then
    // text is left as it is, since the text is then an addition and not another form of the same
    // content.
    hasText = hasText || (!hasHtml && isBodyPart(*message.getPart(i), "text/plain"));  // else a list has added it
    hasHtml = hasHtml || isBodyPart(*message.getPart(i), "text/html");
  }
  if (hasText && hasHtml) groupMimeBodiesAsAlternative(message, log);
}

// Whether this part, a text, is a file beside the body: one that the HTML body shows, or one that follows the text. In
// front of it only one that can't be the text itself is a file.
bool isTextFile(const MimeMessage2& enclosure, int index) {
  const MimeMessage2& part = *enclosure.getPart(index);
  const std::string_view name = part.contentType().m_name.view();
  const bool isPlain = part.hasType("") || part.hasType("text/plain");
  const bool isBodyType = isPlain || part.hasType("text/html");
  // In an alternative each text is a form of the body, so none is a file. A part without a type
  // counts as plain text.
  if (enclosure.isMultipartAlternative() || !(isPlain || part.typeBeginsWith("text/"))) return false;
  // The first part can be a file only in a multipart/mixed, only if it is neither plain text nor
  // HTML, and only if a body is found among the parts. A calendar in front of a plain text is a
  // file; alone it is the body.
  if (index == 0 && (isBodyType || !enclosure.isMultipartMixed() || !hasBody(enclosure))) return false;
  if (!enclosure.isMultipartRelated()) {
    // A file name is enough. A name beside the type is weaker: for plain text or HTML it counts
    // only with base64, so a 7bit text/plain with the name "a.txt" stays a body, while a text/csv
    // with such a name is a file.
    return *part.getFilename() || (!name.empty() && (!isBodyType || sameNoCase(part.getTransferEncoding(), "base64")));
  }
  // In a multipart/related, a style sheet and the like belong to the HTML. Plain text or HTML is a
  // file there only if it has both a name and an identifier by which the HTML can refer to it.
  if (!isBodyType) return true;
  return (*part.getFilename() || !name.empty()) && (*part.getContentId() || part.header().hasField("Content-Location"));
}

bool isWideCodePage(uint32_t codePage) {
  return codePage == CodePage::utf16le || codePage == CodePage::utf16be || codePage == CodePage::utf32le ||
         codePage == CodePage::utf32be;
}

// How long the file is that begins here, from its "begin 644 name" to its "end"; 0 for a text that only looks like one.
size_t lengthOfUuencoded(std::string_view text) {
  constexpr int kMostBytes = 45;  // in a line
  LineReader lines(text);
  // Skips the "begin" line, which findUuencodedFile has checked.
  lines.next();
  // The data ends at an empty line or one that begins with a blank or a backquote, both of which
  // stand for a length of 0. "end" must be tested here too: its 'e' would count as 69 bytes, and
  // the file would be refused.
  while (lines.next() && !lines.line.empty() && lines.line[0] != '`' && lines.line[0] != ' ' && lines.line != "end") {
    const int numBytes = lines.line[0] - ' ';
    // Three bytes become four signs, and one more sign gives the length. A full line begins with
    // 'M', which is 77 - 32 = 45 bytes, so it has 45 / 3 * 4 + 1 = 61 signs. Up to 63 are allowed
    // for a checksum, and shorter lines pass.
    const size_t size = size_t((numBytes + 2) / 3 * 4) + 1;
    const auto isSign = [](char c) { return c >= ' ' && c <= '`'; };
    // Blanks at its end may have been lost, and some programs add a checksum.
    if (numBytes < 1 || numBytes > kMostBytes || lines.line.size() > size + 2 ||
        !std::all_of(lines.line.begin(), lines.line.end(), isSign)) {
      return 0;
    }
  }
  while (lines.line != "end") {
    // Between the data and "end" only lines with at most one sign may stand. If the text runs out
    // before "end", it is no file.
    if (trimmedView(lines.line).size() > 1 || !lines.next()) return 0;
  }
  // Counts from "begin" to the end of the "end" line, so the caller can go on right behind it.
  return text.size() - lines.rest().size();
}

// Finds a file that stands in a text, as it did before there was MIME.
bool findUuencodedFile(std::string_view text, size_t from, size_t& start, size_t& end) {
  // After a false hit the search goes on one character further, so that ordinary words such as
  // "begin 6 weeks" don't hide a real file below them.
  for (start = from; (start = findText(text, "begin 6", start)) != text.npos; ++start) {
    const std::string_view mode = text.substr(start, 10);
    // "begin" must stand at the start of a line and be followed by one of four file modes. The ten
    // characters compared include the blank after the mode.
    const bool isBegin = (start == 0 || text[start - 1] == '\n') &&
                         (mode == "begin 644 " || mode == "begin 600 " || mode == "begin 664 " || mode == "begin 666 ");
    const size_t length = isBegin ? lengthOfUuencoded(text.substr(start)) : 0;
    end = start + length;
    if (length > 0) return true;
  }
  return false;
}

}  // namespace

// ---- From texts and bytes ----

Email2::Part Email2::createFromMimeText(_qxEmailCommon& common, std::string_view text, bool unwrap, SystemCerts& certs,
                                        LogBase& log) {
  MimeMessage2 message;
  // Letters beyond ASCII in the string are announced as UTF-8; a pure 7-bit text needs no such
  // mark.
  message.loadMimeComplete(text, true, StringBuffer(), !is7bit(text.data(), text.size()), log);
  return createMended(common, message, unwrap, certs, log);
}

Email2::Part Email2::createFromMimeDb(_qxEmailCommon& common, std::string_view bytes, bool unwrap, bool isUtf8,
                                      SystemCerts& certs, LogBase& log) {
  MimeMessage2 message;
  message.loadMimeComplete(bytes, false, StringBuffer(), isUtf8, log);
  return createMended(common, message, unwrap, certs, log);
}

Email2::Part Email2::createMended(_qxEmailCommon& common, MimeMessage2& message, bool unwrap, SystemCerts& certs,
                                  LogBase& log) {
  // Kept before the structure is mended, as mending may change the MIME tree, while this still
  // describes what came.
  const ReceivedText received = message.received();
  mendStructure(message, log);
  Part email = createFromMimePart(common, message, false, true, unwrap, certs, log);
  // A signature that fits the letters of a string proves that they are the bytes of the message.
  const bool isExact = !received.isRecoded || (email && email->m_wasSigned && common.m_signaturesValid);
  // If the text was recoded and no valid signature vouches for it, the e-mail is settled with an
  // empty record, so it doesn't pass off recoded text as the bytes that came.
  if (email) email->settle(isExact ? received : ReceivedText());
  return email;
}

Email2::Part Email2::createFromPop3(_qxEmailCommon& common, std::string_view bytes, bool unwrap, SystemCerts& certs,
                                    LogBase& log) {
  const LogContextExitor context(log, "createFromPop3");
  // The server ends a message with a line that holds only a dot. Three bytes are cut, the dot and
  // its line break, so the line break before them stays with the message.
  if (bytes.ends_with("\r\n.\r\n")) bytes.remove_suffix(3);
  // A line that begins with a dot got a second one.
  DataBuffer plain;
  // Most messages have no doubled dot and are parsed without a copy. A dot pair at the very start
  // has no line break before it and is handled on its own.
  if (bytes.starts_with("..") || findText(bytes, "\n..") != bytes.npos) {
    if (bytes.starts_with("..")) bytes.remove_prefix(1);
    plain.ensureBuffer(bytes.size());
    // Each round copies up to and including the line break and skips one dot. In "a", LF, "..b"
    // the hit is at 1: two bytes are copied, three are skipped, and ".b" is left. The search goes
    // on from the kept dot, so it isn't taken for another pair.
    for (size_t at; (at = findText(bytes, "\n..")) != bytes.npos; bytes.remove_prefix(at + 2)) {
      plain.append(bytes.substr(0, at + 1));
    }
    plain.append(bytes);
    bytes = plain.view();
  }
  MimeMessage2 message;
  message.loadMimeComplete(bytes, false, StringBuffer(), false, log);
  // Kept before names are stripped and an attachment is wrapped, since both can change the tree.
  const ReceivedText received = message.received();
  message.stripDirectoriesFromNames(log);
  if (isOnlyAttachment(message)) wrapAttachment(message, log);
  Part email = createFromMimeObject(common, message, true, unwrap, certs, log);
  if (!email) return email;
  // createFromMimeObject has settled the e-mail already, but with an empty record if the tree was
  // changed above. This call gives it what the server sent. The control fields go afterwards, so
  // that their removal is noted as a change to the received bytes.
  email->settle(received);
  email->removeControlFields();
  return email;
}

// ---- From a MIME tree ----

Email2::Part Email2::createFromMimeObject(_qxEmailCommon& common, MimeMessage2& mime, bool mayEmpty, bool unwrap,
                                          SystemCerts& certs, LogBase& log) {
  // Once the tree was changed or its text recoded, the received bytes no longer stand for it, and
  // an empty record is used.
  const bool isExact = !mime.isModified() && !mime.received().isRecoded;
  const ReceivedText received = isExact ? mime.received() : ReceivedText();
  Part email = createFromMimePart(common, mime, false, mayEmpty, unwrap, certs, log);
  if (email) email->settle(received);
  return email;
}

Email2::Part Email2::createFromMimePart(_qxEmailCommon& common, MimeMessage2& mime, bool isFile, bool mayEmpty,
                                        bool unwrap, SystemCerts& certs, LogBase& log) {
  const LogContextExitor context(log, "createFromMimeObject");
  Part part = createNewPart(common);
  if (!part) return part;
  // Callers ask for unwrapping only at the top; the call for the parts below passes false. A
  // multipart/mixed or an enclosed message is not unwrapped here. It must come before header and
  // body are taken, as it changes the MIME object they are taken from.
  if (unwrap && !mime.isMultipartMixed() && !mime.hasType("message/rfc822")) part->unwrapMime(mime, certs, log);
  if (!mime.isContentModified()) part->m_received = mime.received();  // before the body is taken out
  part->takeMimeHeader(mime, isFile, mayEmpty, log);
  if (mime.isTextInMultipart()) {  // its field stays until something changes
    part->m_contentType.clear();
    part->m_contentType.m_contentType.setString("text/plain");
  }
  common.m_pop3MessageNumber = -1;
  part->takeMimeBody(mime, mayEmpty, log);
  for (int i = 0; i < mime.getNumParts(); ++i) {
    // A file in two halves, as Macs send it, is replaced by the one file it contains. This is done
    // before the reference to the part is taken below, which would otherwise point to the replaced
    // part.
    if (mime.getPart(i)->hasType("multipart/appledouble")) {
      if (MimeMessage2::Part file = mime.getPart(i)->extractAppleDoubleData()) {
        file->setDispositionKeepFilename("attachment", log);
        mime.replacePartAt(i, std::move(file));
      }
    }
    MimeMessage2& below = *mime.getPart(i);
    // In a digest a part without a type is a message, not a text as elsewhere.
    if (mime.hasType("multipart/digest") && below.hasType("")) below.setContentType("message/rfc822", true, log);
    below.decodeUuencodedBody(log);
    if (Part child = createFromMimePart(common, below, isTextFile(mime, i), mayEmpty, false, certs, log)) {
      // A recoded part can't give back its bytes, so its record is dropped. Directly below a
      // multipart/signed it stays, where createMended can still let a valid signature vouch for
      // the text.
      if (child->m_received.isRecoded && !mime.hasType("multipart/signed")) child->m_received = {};
      StringBuffer& type = child->m_contentType.m_contentType;
      if (type.isEmpty() && !child->isStrictAttachment())
        type.setString("text/plain");  // what says nothing else is a text
      part->m_parts.read().push_back(std::move(child));
    }
  }
  return part;
}

void Email2::unwrapMime(MimeMessage2& mime, SystemCerts& certs, LogBase& log) {
  if (!mime.containsSignature() && !mime.containsEncryptedData()) return;
  const LogContextExitor context(log, "unwrapSecurity");
  UnwrapInfo info;
  // Both marks are read before the layers come off, because afterwards the message shows only its
  // content.
  const bool wasHidden = mime.isSignedData();
  m_wasSigned = mime.isMultipartSigned();
  unwrapSecurityLayers(mime, info, certs, log);
  if (!info.m_securityFound) return;
  if (info.m_numSigned > 0 && !info.m_isWholeSigned) {
    // Anybody can put a signed text beside his own, which is then the one that readers see.
    log.LogError("Only a part of this message is signed.");
    // Set before the shared result is worked out, so that a message signed only in part counts as
    // not valid there and in the log below.
    info.m_signaturesValid = false;
  }
  _qxEmailCommon& common = *m_common;
  // One bad signature spoils the result for good: with signed parts already counted, the earlier
  // verdict must have been valid too. If the first was invalid and the second is valid, the result
  // stays false. Without earlier signed parts the old value doesn't count.
  common.m_signaturesValid =
      info.m_numSigned > 0 && info.m_signaturesValid && (common.m_numPartsSigned == 0 || common.m_signaturesValid);
  // Opened means that a layer hid the content, by encryption or by signed data that encloses it,
  // and that everything could be decrypted. A multipart/signed alone leaves its content readable
  // and doesn't count.
  m_wasOpened = (wasHidden || info.m_numEncrypted > 0) && info.m_allDecrypted;
  if (info.m_numEncrypted > 0)
    common.m_decrypted = info.m_allDecrypted && (common.m_numPartsEncrypted == 0 || common.m_decrypted);
  common.m_receivedSecure = true;
  // The counts grow only after the verdicts above, which ask whether there were parts before this
  // message.
  common.m_numPartsSigned += int32_t(info.m_numSigned);
  common.m_numPartsEncrypted += int32_t(info.m_numEncrypted);
  for (const CheckedSigner& signer : info.m_signers) common.m_signerCerts.push_back(signer.cert);
  common.m_decryptCerts.insert(common.m_decryptCerts.end(), info.m_decryptCerts.begin(), info.m_decryptCerts.end());

  const bool isSigned = info.m_numSigned > 0, isEncrypted = info.m_numEncrypted > 0;
  if (isSigned || isEncrypted) {
    log.LogInfo(isSigned && isEncrypted ? "A signed and encrypted email was received"
                : isEncrypted           ? "An encrypted email was received"
                                        : "A digitally signed email was received");
  }
  if (!info.m_signaturesValid) {
    log.LogError("Not all signatures were valid");
  } else if (isSigned) {
    log.LogInfo("All signatures are valid");
  }
  if (!info.m_allDecrypted) {
    log.LogError("Not all data was decrypted");
  } else if (isEncrypted) {
    log.LogInfo("All data successfully decrypted");
  }
  if (isSigned) log.LogDataUint32("num_parts_signed", info.m_numSigned);
  if (isEncrypted) log.LogDataUint32("num_parts_encrypted", info.m_numEncrypted);
}

void Email2::takeMimeHeader(MimeMessage2& mime, bool isFile, bool mayEmpty, LogBase& log) {
  // The lists are read while the header is still in the MIME object; if that may be emptied, the
  // header moves out right below.
  mime.getAddressListField("To", m_to.read(), log);
  mime.getAddressListField("Cc", m_cc.read(), log);
  mime.getAddressListField("Bcc", m_bcc.read(), log);
  if (mayEmpty) {
    mime.takeHeader(m_header);
  } else {
    m_header.copyFrom(mime.header());
  }
  m_header.m_control.m_emailHeader = true;
  // The address is read first: what an encoded name holds must not count as one.
  if (const std::string from(m_header.valueOf("From")); !from.empty()) {
    StringBuffer decoded(from);
    // Without an '@' the address itself may be encoded, so the whole field is decoded first. With
    // one, the field is parsed as it came, and an encoded name that holds a second address stays a
    // name.
    if (from.find('@') == from.npos) decodeEncodedWords(decoded, log);
    if (m_from.loadSingleEmailAddr(decoded.getString(), log)) m_from.decodeName(log);
  }
  std::string_view date = m_header.valueOf("Date");
  if (date.empty()) date = m_header.valueOf("Delivery-Date");
  if (date.empty() || !DateParser::parseRfc822Date(std::string(date).c_str(), m_date, log)) {
    // It isn't from today. The last server on its way, which stands first, says when it came.
    const std::string_view received = m_header.valueOf("Received");
    // In a Received field the time follows the last semicolon; one in a comment before it doesn't
    // matter.
    const size_t mark = received.rfind(';');
    const std::string arrived(mark == received.npos ? "" : received.substr(mark + 1));
    const bool isKnown = !arrived.empty() && DateParser::parseRfc822Date(arrived.c_str(), m_date, log);
    // A date that is there but can't be read, with no arrival time to replace it, becomes the
    // start of 1970, so it isn't mistaken for a new e-mail. Without a date field this step is
    // skipped.
    if (!isKnown && !date.empty()) m_date.setFromUnixTime64(false, 0);
  }

  m_contentType.copyFrom(mime.contentType());
  StringBuffer format;
  m_header.getFieldAttribute("Content-Type", "format", format);
  m_contentType.m_formatFlowed = beginsNoCase(format.view(), "flowed");  // it would join the lines of another text
  m_disposition.setString(mime.getDisposition());
  m_transferEncoding.setString(mime.getTransferEncoding());
  m_contentId.setString(mime.getContentId());
  m_filename.setString(mime.getFilename());

  // Files keep their charset, all other texts were converted.
  m_keepsCharset = isFile || isStrictAttachment();
  StringBuffer named;
  m_header.getFieldAttribute("Content-Type", "charset", named);
  const uint32_t codePage = mime.getCharsetCodePage();
  if (m_keepsCharset) {
    // No charset named gives 0, so the file's charset stays unknown instead of being guessed.
    m_attachmentCodePage = named.isEmpty() ? 0 : uint32_t(codePageFromName(named.getString()));
  } else if (codePage != 0 && m_common->codePage() == 0 && !named.equalsIgnoreCase("default") &&
             !named.equalsIgnoreCase("x-user-defined")) {
    m_common->m_charset.copyFrom(mime.charset());
    // Texts in mail may not have zeros.
    if (isWideCodePage(codePage)) m_common->m_charset.setByCodePage(CodePage::utf8);
  }
}

void Email2::takeMimeBody(MimeMessage2& mime, bool mayEmpty, LogBase& log) {
  // Only a single text that doesn't keep its charset is treated as one below. Files and enclosures
  // keep their bytes.
  const bool isText = mime.getNumParts() == 0 && !m_keepsCharset && !isMultipart() &&
                      (m_contentType.m_contentType.isEmpty() || typeBeginsWith("text/"));
  // When files were found, body and attachments have been set already, so nothing more may be
  // taken.
  if (isText && takeUuencodedFiles(mime.getBodyRef().view(), log)) return;
  const bool wasConverted = !isText && !mime.getFileBytes().isEmpty();
  // For content other than text, the bytes of the file as it came are preferred to the converted
  // body. They are copied even if the MIME object may be emptied.
  if (wasConverted) {
    m_body.read().appendDb(mime.getFileBytes());
  } else if (mayEmpty) {
    mime.takeBody(m_body.read());
  } else {
    m_body.read().appendDb(mime.getBodyRef());
  }
  const uint32_t codePage = mime.getCharsetCodePage();
  if (isText) {
    // Zeros hint at UTF-16 and are dealt with first. What still has zeros afterwards and isn't
    // valid UTF-8 is converted from the charset the part names. Guessing a charset is left for a
    // text that names none, isn't 7-bit and has no zeros.
    if (m_body->containsChar(0)) mendWideText(log);
    // With a stray zero in it, it was taken for bytes so far.
    const bool isRaw = m_body->containsChar(0) && !isValidUtf8(m_body->getData(), m_body->getSize(), m_body->getSize());
    if (isRaw && codePage != 0 && codePage != CodePage::utf8) convertBodyToUtf8(codePage, log);
    if (codePage == 0 && !m_body->is7bit() && !m_body->containsChar(0)) detectAndSetCharset(log);
  } else if (hasType("text/html") && m_filename.endsWithIgnoreCase(".pdf")) {
    m_contentType.m_contentType.setString("application/pdf");
  }
}

// A text in UTF-16 that doesn't say so.
void Email2::mendWideText(LogBase& log) {
  const int codePage = m_body->detectObviousCodePage();
  // Only a wide code page is acted on here; another guess leaves the body unchanged.
  if (codePage < 0 || !isWideCodePage(uint32_t(codePage))) return;
  log.LogInfo("Converting email body from utf-16 to utf-8...");
  if (m_common->codePage() == 0) m_common->m_charset.setByCodePage(CodePage::utf8);
  convertBodyToUtf8(uint32_t(codePage), log);
}

// The files become attachments, and the text around them the body. False when there are none.
bool Email2::takeUuencodedFiles(std::string_view text, LogBase& log) {
  size_t start = 0, end = 0, at = 0;
  // Only asks whether there is a file at all; the loop below finds the first one again. Until then
  // nothing has changed, so on false the caller can go on as usual.
  if (!findUuencodedFile(text, 0, start, end)) return false;
  log.LogInfo("UU decoding MIME body and adding as attachment...");
  DataBuffer rest;
  std::vector<Part> files;
  // Each round keeps the text before a file and goes on behind its end. At the limit for parts the
  // loop stops, and files that are left remain in the body as text.
  for (; files.size() < kMostMimeParts && findUuencodedFile(text, at, start, end); at = end) {
    rest.append(text.substr(at, start - at));
    DataBuffer body;
    StringBuffer mode, name;
    if (!Uu::uudecode(std::string(text.substr(start, end - start)).c_str(), body, mode, name)) continue;
    files.push_back(createAttachment(*m_common, name.view(), nullptr, body, log));
  }
  rest.append(text.substr(at));
  // The body is set before the files are added, so that they are attached to an e-mail that
  // already has its text.
  setBody(rest, true, "text/plain", nullptr, log);
  for (Part& file : files) addAttachmentPart(std::move(file), nullptr, log);
  return true;
}

// ---- Mending ----

// Attachments that the HTML body shows belong to it.
void Email2::fixRelated(LogBase& log) {
  const LogContextExitor context(log, "fixRelated");
  const Email2* const html = getFirstHtmlLeaf();
  if (!html) return;
  const ShownItems shown(html->m_body->view());
  // The attachments are listed before the first one is moved, as taking parts out changes the
  // tree.
  for (Email2* const part : getAttachments(log)) {
    // An attachment belongs to the HTML if the body refers to its Content-ID. The HTML part itself
    // may be in the list and must not be moved into itself.
    if (part == html || !shown.has(part->m_contentId.view())) continue;
    if (Part item = extractPart(*part)) addRelatedPart(std::move(item), log);
  }
  // If moving the items left a multipart/mixed with nothing but an alternative, that level is of
  // no use any more.
  if (!isMultipartMixed() || m_parts->size() != 1 || !(*m_parts)[0]->isMultipartAlternative()) return;
  const Part alternative = removePartAt(0);
  // The alternative was taken out first, so the e-mail's own list is empty. The swap gives it the
  // inner parts, and the emptied alternative is freed at the end. The type must change with them,
  // and the header is then written from it.
  m_parts.change().swap(alternative->m_parts.change());
  m_contentType.m_contentType.setString("multipart/alternative");
  refreshContentTypeHeader(log);
}

}  // namespace tolvane
