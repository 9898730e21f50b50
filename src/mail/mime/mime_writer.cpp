// How a tree becomes MIME text, and its bodies what is sent or saved.
#include <algorithm>
#include <string>

#include "core/lists/arrays.h"
#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "core/string/finder.h"
#include "core/string/text_view.h"
#include "core/string/xstring.h"
#include "io/file_sys.h"
#include "mail/mime/file_name.h"
#include "mail/mime/line_ends.h"
#include "mail/mime/mime_limits.h"
#include "mail/mime/mime_message.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"
#include "text/uu.h"

namespace tolvane {

namespace {

bool isEncoding(const StringBuffer& encoding, std::initializer_list<const char*> names) {
  return std::any_of(names.begin(), names.end(), [&](const char* name) { return encoding.equalsIgnoreCase(name); });
}

}  // namespace

// Writes one tree, or a part of it, into a buffer for one goal. writePart decides how much of the
// received text can be reused and makes the header; writeBody does the children or hands over to
// writeLeaf, which encodes. Header and body agree because both go by the transfer encoding that is
// set on the part at that moment.
class MimeMessage2::Writer {
 public:
  // Bytes may hold anything. String must stay UTF-8, and Canonical is the form with CRLF line
  // ends. MessageInString is for a message enclosed in a string: also UTF-8, but text in another
  // charset is put into base64 in that charset, since it will be read by its label later.
  enum class Goal { Bytes, String, Canonical, MessageInString };
  Writer(DataBuffer& out, Goal goal, LogBase& log) : m_out(out), m_goal(goal), m_log(log) {}

  void writePart(MimeMessage2& part);
  void writeBody(MimeMessage2& part);
  void writeLeaf(const MimeMessage2& part);

 private:
  void prepare(MimeMessage2& part);
  const char* encodingInstead(const MimeMessage2& part) const;
  static bool isUtf8Throughout(const MimeMessage2& part);
  static bool isInCharset(const MimeMessage2& part);
  static uint32_t codePageOfText(const MimeMessage2& part);
  bool isForString() const { return m_goal == Goal::String || m_goal == Goal::MessageInString; }
  bool canHold(std::string_view text) const {  // else its letters are worth more than its signature
    return !isForString() || isValidUtf8(text.data(), text.size(), uint32_t(text.size()));
  }
  // Whether the bytes in which a part came mean the same here as they did there.
  bool canStand(const MimeMessage2& part) const {
    const std::string_view text = part.m_received.text;
    // Bytes can go out as they came, whatever they are, unless they were recoded on the way in.
    if (m_goal == Goal::Bytes) return !part.m_received.isRecoded;
    DataBuffer lent;
    lent.borrowData(reinterpret_cast<uint8_t*>(const_cast<char*>(text.data())), uint32_t(text.size()));
    if (lent.containsChar(0)) return false;
    // Letters beyond ASCII stay in a string only when they are valid UTF-8 and no part calls them
    // something else; a reader would otherwise decode them by the wrong label.
    if (isForString() && !lent.is7bit()) return canHold(text) && isUtf8Throughout(part);
    // What is left must be ASCII. The canonical form also refuses bare CR or LF, because
    // getCanonicalMime would rewrite them.
    return lent.is7bit() && !(m_goal == Goal::Canonical && lent.containsBareCrOrLf());
  }
  void appendLine(std::string_view a, std::string_view b, std::string_view c = {}) {
    m_out.append(a), m_out.append(b), m_out.append(c), m_out.append("\r\n", 2);
  }

  DataBuffer& m_out;
  const Goal m_goal;
  LogBase& m_log;
};

// Whether no part says that its letters are in another charset.
bool MimeMessage2::Writer::isUtf8Throughout(const MimeMessage2& part) {
  // A container answers for its children alone; its own charset has no say.
  if (!part.m_parts.empty())
    return std::ranges::all_of(part.m_parts, [](const Part& each) { return isUtf8Throughout(*each); });
  const uint32_t codePage =
      uint32_t((part.m_charset.getCodePage() ? part.m_charset : part.m_fileCharset).getCodePage());
  // An ASCII body fits under any label here, so the code page matters only when there are other
  // letters.
  return part.m_body.is7bit() || codePage == 0 || codePage == CodePage::utf8 || codePage == CodePage::ascii;
}

// The transfer encoding that a body needs here, though its own is another one; null when it needs none. A string holds
// nothing but UTF-8, whatever charset a part names, and what is signed may go through one.
const char* MimeMessage2::Writer::encodingInstead(const MimeMessage2& part) const {
  constexpr const char *kBase64 = "base64", *kQuotedPrintable = "quoted-printable";
  // Containers and enclosed messages take no encoding of their own here, and base64 already holds
  // any bytes.
  if (!part.m_parts.empty() || part.isMultipart() || part.hasType("message/rfc822") ||
      isEncoding(part.m_transferEncoding, {kBase64})) {
    return nullptr;
  }
  const std::string_view body = part.m_body.view();
  // A part without a content type counts as text.
  const bool isAscii = part.m_body.is7bit(), isText = part.typeBeginsWith("text/") || part.hasType("application/xml") ||
                                                      part.hasType("application/json") ||
                                                      part.m_contentType.m_contentType.isEmpty();
  // JSON with "é" in UTF-8 is not binary, since it is text and valid. A PDF with the same letter
  // is, since its type is not one of text.
  const bool isBinary = body.find('\0') != body.npos ||
                        (!isAscii && !(isText && isValidUtf8(body.data(), body.size(), uint32_t(body.size()))));
  if (isEncoding(part.m_transferEncoding, {kQuotedPrintable})) {  // in which some readers change line ends
    // Only a binary body with CRLF in it moves from quoted-printable to base64. Everything else
    // can stay as it is.
    return isBinary && !isText && findText(body, "\r\n") != body.npos ? kBase64 : nullptr;
  }
  if (m_goal == Goal::Bytes) return nullptr;
  if (isBinary) return kBase64;
  const uint32_t codePage = part.getCharsetCodePage();
  // The body is ASCII here. For a string it can stand; for the other goals, bare CR or LF would be
  // rewritten later, and base64 keeps them.
  if (!isText) return m_goal != Goal::String && part.m_body.containsBareCrOrLf() ? kBase64 : nullptr;
  // Charsets with wide units put zero bytes between ASCII letters, which no string carries as
  // text.
  if (isWide(codePage)) return kBase64;
  // Must follow the test for wide charsets, as an ASCII body would otherwise pass here even though
  // it will be written in such a charset.
  if (isAscii || codePage == 0 || codePage == CodePage::utf8 || hasSevenBitText(codePage)) return nullptr;
  if (m_goal != Goal::String || part.isAttachment()) return kBase64;
  // writeLeaf converts the stored UTF-8 to the named charset before it encodes. With windows-1252,
  // "é" is stored as C3 A9, converted to E9 and written as "=E9", so that the label stays true.
  return codePage == CodePage::ascii ? nullptr : kQuotedPrintable;
}

// Whether the body is text in the charset that the header names. One that names a charset alone speaks of plain text.
bool MimeMessage2::Writer::isInCharset(const MimeMessage2& part) {
  // JSON is missing here although encodingInstead takes it for text: it is written as stored,
  // without conversion.
  return part.typeBeginsWith("text/") || part.hasType("application/xml") ||
         (part.m_contentType.m_contentType.isEmpty() && part.getCharsetCodePage() != 0);
}

// The code page of a text, and 0 for what is written as it is stored.
uint32_t MimeMessage2::Writer::codePageOfText(const MimeMessage2& part) {
  const uint32_t codePage = part.getCharsetCodePage();
  // 0 tells writeLeaf not to convert. UTF-8 is what the body is stored in, and ASCII is a subset
  // of it.
  return !isInCharset(part) || codePage == CodePage::utf8 || codePage == CodePage::ascii ? 0 : codePage;
}

// Makes the header fit what will be written.
void MimeMessage2::Writer::prepare(MimeMessage2& part) {
  // Some writers put a ";" behind the name of the encoding.
  const std::string encoding(part.m_transferEncoding.view());
  // Compares the field in the header with the encoding that the part goes by, and writes the field
  // anew only when they differ.
  if (!sameNoCase(part.m_header.valueOf("Content-Transfer-Encoding"), encoding)) {
    part.setTransferEncoding(encoding.c_str(), m_log);
  }
  if (!part.m_parts.empty()) {
    const std::string boundary(part.m_contentType.m_boundary.view());
    // A boundary is kept unless it is empty or one of the lines within the part already begins a
    // boundary of that name, which would cut the part in the wrong place.
    if (!boundary.empty() && !holdsLine(part, "--" + boundary)) return;
    StringBuffer made;
    generateMimeBoundary(made);
    return part.setBoundary(made.getString(), m_log);
  }
  // A label that was set after the text may lack some of its letters. Attached texts without one keep their bytes.
  const bool keepsBytes = !part.m_fileBytes.isEmpty() || (part.isAttachment() && part.getCharsetCodePage() == 0);
  if (isInCharset(part) && !keepsBytes) part.chooseCharsetForText(m_log);
}

// There are three ways: an untouched part goes out as it was received, one with only its header
// changed gets a new header over the received content, and the others are written anew. The first
// needs no header work at all.
void MimeMessage2::Writer::writePart(MimeMessage2& part) {
  const ReceivedText& received = part.m_received;
  const bool isReceived = received.isKnown() && canStand(part);
  if (isReceived && !part.isModified()) {
    m_out.append(received.text);
    return;
  }
  StringBuffer header;
  const bool keepsContent = isReceived && received.hasContent() && !part.isContentModified();
  // Taken before prepare and put back at the end, so that the header edits made for writing do not
  // enter the record of changes.
  const FieldChanges changes = part.m_header.changes();
  const std::string encoding(part.m_transferEncoding.view());
  // prepare comes before encodingInstead, since it can choose another charset, on which the
  // encoding depends. The header follows both, because it states their results.
  if (!keepsContent) prepare(part);
  const char* const instead = keepsContent ? nullptr : encodingInstead(part);
  // Set for this one writing only. The header names it and writeLeaf reads it; the part gets its
  // own encoding back afterwards.
  if (instead) part.setTransferEncoding(instead, m_log);

  part.m_header.getMimeHeader(header,
                              {.codePage = part.getCharsetCodePage(),
                               .content = keepsContent ? &received : nullptr,
                               .isContentNew = !keepsContent},
                              m_log);
  if (!header.isEmpty()) appendLine(header.view(), {});
  // The empty line is written even without a header, since a reader needs it to know where the
  // body begins.
  m_out.append("\r\n", 2);
  writeBody(part);

  if (instead) part.setTransferEncoding(encoding.c_str(), m_log);
  part.m_header.setChanges(changes);
}

void MimeMessage2::Writer::writeBody(MimeMessage2& part) {
  // Checked again here because write calls this method directly for the body alone. On that way
  // prepare and encodingInstead do not run for this part, only for its children.
  if (part.m_received.hasContent() && !part.isContentModified() && canStand(part)) {
    m_out.append(part.m_received.content);
    return;
  }
  if (part.m_parts.empty()) return writeLeaf(part);
  if (part.m_usePreamble) m_out.append(kMimePreamble);
  const std::string_view boundary = part.m_contentType.m_boundary.view();
  // Null unless this is a signed message, so the comparison below then holds for no child.
  const MimeMessage2* const signedPart = part.findSignedPart();
  for (const Part& child : part.m_parts) {
    appendLine("--", boundary);
    // A signature holds for these very bytes. With S/MIME they also stand when somebody changed the part.
    const std::string_view bytes = child->m_received.text;
    if (child.get() == signedPart && !bytes.empty() && canHold(bytes) &&
        (part.isMultipartSigned() || !child->isModified())) {
      m_out.append(bytes);
    } else {
      writePart(*child);
    }
    // This line end belongs to the boundary that follows and not to the child, whose signed bytes
    // therefore stop before it.
    m_out.append("\r\n", 2);
  }
  appendLine("--", boundary, "--");
}

void MimeMessage2::Writer::writeLeaf(const MimeMessage2& part) {
  const StringBuffer& encoding = part.m_transferEncoding;
  const bool isBase64 = encoding.equalsIgnoreCase("base64");
  const bool isEncoded = isBase64 || encoding.equalsIgnoreCase("quoted-printable");
  // The bytes of the file go first where any bytes may stand, or where they get encoded. An
  // unencoded body in a string comes from m_body, which is UTF-8.
  const bool isFile = !part.m_fileBytes.isEmpty() && (isEncoded || m_goal == Goal::Bytes);
  std::string_view bytes = (isFile ? part.m_fileBytes : part.m_body).view();
  if (part.isMultipart() || bytes.empty()) {  // one that was not taken apart
    m_out.append(bytes);
    return;
  }
  // Only an enclosed message that is not UTF-8 is parsed and written again. At the depth limit the
  // recursion ends, and its bytes are treated like those of any other body.
  if (part.hasType("message/rfc822") && !canHold(bytes) && part.m_level < kMostMimeLevels) {
    // Whoever takes it out of the string goes by the charsets that it names.
    MimeMessage2 enclosed;
    enclosed.setLevel(part.m_level + 1);
    enclosed.loadMimeComplete(bytes, false, StringBuffer(), false, m_log);
    Writer(m_out, Goal::MessageInString, m_log).writePart(enclosed);
    return;
  }
  DataBuffer converted;
  // The bytes of a file are in their own charset already, so converting them would spoil them.
  const uint32_t codePage = isFile ? 0 : codePageOfText(part);
  const auto isText = [bytes] { return isValidUtf8(bytes.data(), bytes.size(), uint32_t(bytes.size())); };
  // Plain text in a string stays UTF-8, except for a charset that itself writes only seven-bit
  // bytes. When the text is not UTF-8 or the conversion fails, the bytes go on as stored.
  if (codePage && isText() && (isEncoded || m_goal != Goal::String || hasSevenBitText(codePage)) &&
      EncodingConvert().EncConvert(CodePage::utf8, codePage, bytes.data(), bytes.size(), converted, m_log)) {
    bytes = converted.view();
  }
  if (!isEncoded) {
    m_out.append(bytes);
    return;
  }
  // The encoders write to texts, so the output is one for a moment.
  StringBuffer text;
  // The output moves into the text, the encoder appends to it, and takeSb moves it back. In
  // between m_out holds nothing, so nothing else may write to it.
  if (!m_out.isEmpty()) text.takeDataBuffer(m_out);
  const ContentCoding coding;
  if (isBase64) {
    coding.encodeBase64(bytes.data(), bytes.size(), text);
  } else {
    coding.encodeQuotedPrintable(bytes.data(), bytes.size(), text);
  }
  m_out.takeSb(text);
}

// The part of a signed message that is not the signature.
const MimeMessage2* MimeMessage2::findSignedPart() const {
  // Looks for the first child whose type does not end in "-signature", as
  // "application/pgp-signature" does. The result belongs to m_parts and is null when there is no
  // such child.
  if (!hasType("multipart/signed")) return nullptr;
  const auto isSigned = [](const Part& part) { return !part->m_contentType.m_contentType.endsWith("-signature"); };
  const auto found = std::find_if(m_parts.begin(), m_parts.end(), isSigned);
  return found == m_parts.end() ? nullptr : found->get();
}

void MimeMessage2::getMimeTextDb(DataBuffer& out, bool bodyOnly, LogBase& log) {
  DataBuffer text;
  write(Writer(text, Writer::Goal::Bytes, log), bodyOnly);
  // The result is built apart and added to what the caller has; an empty buffer simply takes it
  // over.
  if (out.isEmpty()) {
    out.takeData(text);
  } else {
    out.appendDb(text);
  }
}

bool MimeMessage2::getMimeTextSb(StringBuffer& out, bool bodyOnly, LogBase& log) {
  DataBuffer text;
  write(Writer(text, Writer::Goal::String, log), bodyOnly);
  return out.isEmpty() ? out.takeDataBuffer(text) : out.appendDataBuffer(text);
}

void MimeMessage2::getCanonicalMime(DataBuffer& out, LogBase& log) {
  DataBuffer text;
  Writer(text, Writer::Goal::Canonical, log).writePart(*this);
  // Headers and plain texts may still have bare line ends here. Binary bodies do not, since
  // encodingInstead has put those into base64.
  if (text.containsBareCrOrLf()) {
    appendWithCrlf(text.view(), out);
  } else {
    out.appendDb(text);
  }
}

void MimeMessage2::write(Writer writer, bool bodyOnly) {
  if (bodyOnly) {
    writer.writeBody(*this);
  } else {
    writer.writePart(*this);
  }
}

void MimeMessage2::getHeaderText(StringBuffer& out, LogBase& log) const {
  m_header.getMimeHeader(out, {.codePage = getCharsetCodePage()}, log);
}

void MimeMessage2::getMimeBodyEncoded2(StringBuffer& out, LogBase& log) const {
  DataBuffer body;
  // Only the body of this part is written, in its own encoding. No child is visited, and no
  // encoding is chosen instead.
  Writer(body, Writer::Goal::String, log).writeLeaf(*this);
  out.appendDataBuffer(body);
}

void MimeMessage2::getMimeBody8Bit(DataBuffer& out, uint32_t codePage) const {
  LogNull quiet;
  // When the conversion fails, the caller gets the body in UTF-8 as it is stored.
  if (EncodingConvert().EncConvert(CodePage::utf8, codePage, m_body.getData(), m_body.getSize(), out, quiet)) return;
  out.copyFrom(m_body);
}

void MimeMessage2::make7bitSafe(LogBase& log) {
  // Children come first; a container itself has no body to encode and ends here.
  for (const Part& part : m_parts) part->make7bitSafe(log);
  if (!m_parts.empty() || isMultipart()) return;
  if (hasType("message/rfc822")) {
    // It may have no encoding, but its parts may.
    MimeMessage2 enclosed;
    enclosed.setLevel(m_level + 1);
    // An ASCII message needs no work. One that is nested too deeply or cannot be read stays as it
    // is.
    if (m_body.is7bit() || m_level >= kMostMimeLevels ||
        !enclosed.loadMimeComplete(m_body.view(), false, StringBuffer(), false, log)) {
      return;
    }
    enclosed.make7bitSafe(log);
    // getMimeTextDb appends to what it finds, so the old body must go first. labelMessage then
    // looks at the new one.
    changeBody().clear();
    enclosed.getMimeTextDb(m_body, false, log);
    return labelMessage(log);
  }
  const bool isFormData = m_disposition.equalsIgnoreCase("form-data") && m_transferEncoding.isEmpty();
  // Form data without an encoding is treated like "8bit". Other parts without one, and those
  // already in quoted-printable or base64, are left alone.
  if (!isEncoding(m_transferEncoding, {"8bit", "binary"}) && !isFormData) return;
  StringBuffer name(m_filename.view());
  name.toLowerCase();
  // The name helps where the type says little; ".htm" also finds ".html". Any ASCII body counts as
  // text too, since quoted-printable barely changes it.
  const bool isText = typeBeginsWith("text/") || name.endsWith(".txt") || name.endsWith(".xml") ||
                      name.containsSubstring(".htm") || m_body.is7bit();
  // Sets only the label; the body is encoded when writeLeaf writes it.
  setTransferEncoding(isText ? "quoted-printable" : "base64", log);
}

// What a message encloses has no transfer encoding, but says what its bytes are.
void MimeMessage2::labelMessage(LogBase& log) { setTransferEncoding(m_body.is7bit() ? "7bit" : "8bit", log); }

void MimeMessage2::getStructure(bool xml, StringBuffer& out) const { appendStructure(xml, 0, out); }

void MimeMessage2::appendStructure(bool xml, uint32_t indent, StringBuffer& out) const {
  StringBuffer type(m_contentType.m_contentType.view());
  if (type.isEmpty()) type.setString("text/plain");  // what it is when nobody says it
  // Whatever the sender wrote, it stays within the tag.
  if (xml) {
    // "text/html" becomes "text-html", because the type is used as the name of the element.
    for (const char sign : {'/', '<', '>', '&', '"', '\''}) type.replaceChar(sign, '-');
  }
  const auto line = [&](const char* before, const char* behind) {
    out.appendCharN(' ', indent);
    out.append3(before, type.getString(), behind);
    out.appendCRLF();
  };
  if (!xml) {
    line("", "");
  } else {
    // A leaf closes itself, as in "<text-plain />". A container gets its closing tag after its
    // children, at the same indent.
    line("<", m_parts.empty() ? " />" : ">");
  }
  for (const Part& part : m_parts) part->appendStructure(xml, indent + 4, out);
  if (xml && !m_parts.empty()) line("</", ">");
}

// ---- Files ----

namespace {

// One saver serves a whole tree, so that names from different branches meet in the same m_names
// and the paths are numbered through.
class BodySaver {
 public:
  BodySaver(const char* directory, ExtPtrArraySb& paths, LogBase& log)
      : m_directory(directory), m_paths(paths), m_log(log) {}

  bool saveTree(const MimeMessage2& part) {
    // A leaf without a file name is passed over and counts as success.
    if (part.getNumParts() == 0) return *part.getFilename() == 0 || save(part);
    bool areAllSaved = true;
    for (int i = 0; i < part.getNumParts(); ++i) {
      const LogContextExitor context(m_log, "subPart");
      // The call stands before the &&, so that the remaining parts are still saved after one has
      // failed.
      areAllSaved = saveTree(*part.getPart(i)) && areAllSaved;
    }
    return areAllSaved;
  }

 private:
  bool save(const MimeMessage2& part) {
    // Also chooses the ending of a made-up name: ".txt" for a text with a charset, otherwise
    // ".dat".
    const uint32_t codePage = part.typeBeginsWith("text/") ? part.getCharsetCodePage() : 0;
    StringBuffer name(part.getFilename());
    // The sender chooses this name, so its directories are dropped before anything else is done
    // with it.
    name.stripDirectory();
    name.setString(shortFileName(std::string(name.view())));
    if (name.isEmpty() || name.equals(".") || name.equals("..")) {
      name.setString("part_");
      // Counts the paths so far: with two already listed, the third is "part_3".
      name.appendInt(m_paths.getSize() + 1);
      name.append(codePage ? ".txt" : ".dat");
    }
    // Comes after all other changes to the name, since those can make two different names equal.
    name.setString(m_names.take(std::string(name.view())));
    XString path;
    if (!FileSys::combineInside(m_directory, XString(name.getString()), path))
      return refuse("A file name leads out of the directory.", "filename", name, m_log);
    m_log.LogDataX("savingFile", path);
    // The path is listed before the file is written, so it is there even when writing fails.
    m_paths.appendString(path.getUtf8());
    DataBuffer converted;
    // Texts are stored as UTF-8 and go back to their charset for the file. Without a conversion,
    // the stored body is saved directly.
    if (codePage && codePage != CodePage::utf8) part.getMimeBody8Bit(converted, codePage);
    return (converted.isEmpty() ? part.getBodyRef() : converted).saveToFileUtf8(path.getUtf8(), &m_log);
  }

  const XString m_directory;
  ExtPtrArraySb& m_paths;
  LogBase& m_log;
  UniqueNames m_names;
};

}  // namespace

bool MimeMessage2::saveBodiesToDir(const char* directory, ExtPtrArraySb& paths, LogBase& log) const {
  return BodySaver(directory, paths, log).saveTree(*this);
}

// ---- Changes ----

void MimeMessage2::decodeUuencodedBody(LogBase& log) {
  if (!m_transferEncoding.beginsWithIgnoreCase("x-uuencode")) return;
  StringBuffer encoded;
  // Moves the body out, so that the decoder fills m_body from empty. The result can be any bytes,
  // which is why base64 becomes the encoding.
  encoded.takeDataBuffer(m_body);
  Uu().uudecodeSb(encoded, m_body);
  setTransferEncoding("base64", log);
}

bool MimeMessage2::urlEncodeBody(const char* charset, LogBase& log) {
  DataBuffer converted;
  const Kept kept =
      EncodingConvert().convertToCharset(CodePage::utf8, charset, m_body.getData(), m_body.getSize(), converted, log);
  // Leaves before the body is touched, so a failure keeps the old one.
  if (!kept) return refuse(kept, charset, log);
  StringBuffer encoded;
  // The escapes stand for the bytes of the chosen charset: "é" becomes %E9 in windows-1252 but
  // %C3%A9 in UTF-8.
  ContentCoding::urlEncode(converted.getData(), converted.getSize(), encoded);
  setBodyRaw(encoded.getString(), encoded.getSize());
  return true;
}

}  // namespace tolvane
