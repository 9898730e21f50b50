// Mime: bodies.
#include <algorithm>
#include <string>

#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "io/file_sys.h"
#include "mail/mime/cls_mime.h"
#include "mail/mime/content_type_table.h"
#include "pki/asn1/asn_item.h"
#include "text/encoding_convert.h"
#include "text/encoding_mode.h"
#include "text/unicode.h"

namespace tolvane {

// ---- Setting ----

namespace {

// They would be written in the place of the new body, which their type doesn't fit either.
void dropParts(MimeMessage2& part, const char* newType, LogBase& log) {
  if (part.getNumParts() == 0) return;
  part.removeAllParts();
  part.setContentTypeAll({.type = newType, .protocol = "", .micalg = "", .boundary = ""}, log);
}

// A message that was sealed names itself as a file, which the next text is not.
void dropNamesOfLayer(MimeMessage2& part, LogBase& log) {
  if (!part.isPkcs7Mime()) return;
  part.setName("", log);
  part.setDisposition("", "", log);
}

}  // namespace

bool ClsMime::SetBody(const XString& text) {
  PartFrame frame(*this, "SetBody");
  dropParts(frame.part, "text/plain", frame.log);
  frame.part.setBodyFromXString(text);
  frame.part.keepLines(frame.log);
  if (!text.is7bit() && sameNoCase(frame.part.getTransferEncoding(), "7bit")) {
    frame.part.setTransferEncoding("8bit", frame.log);  // the former text may not have needed it
  }
  m_heapBytes += text.getSizeUtf8();
  return frame.done(true);
}

bool ClsMime::setText(const char* method, const char* type, const XString& text) {
  PartFrame frame(*this, method);
  dropParts(frame.part, type, frame.log);
  dropNamesOfLayer(frame.part, frame.log);
  frame.part.setBoundary("", frame.log);
  frame.part.setTextBody(type, text, frame.log);
  m_heapBytes += text.getSizeUtf8();
  return frame.done(true);
}

bool ClsMime::SetBodyFromPlainText(const XString& text) { return setText("SetBodyFromPlainText", "text/plain", text); }
bool ClsMime::SetBodyFromHtml(const XString& text) { return setText("SetBodyFromHtml", "text/html", text); }
bool ClsMime::SetBodyFromXml(const XString& text) { return setText("SetBodyFromXml", "text/xml", text); }

bool ClsMime::SetBodyFromBinary(const DataBuffer& bytes) {
  PartFrame frame(*this, "SetBodyFromBinary");
  dropParts(frame.part, "application/octet-stream", frame.log);
  frame.part.setBodyRaw(bytes.getData(), bytes.getSize());
  frame.part.setTransferEncoding("base64", frame.log);
  m_heapBytes += bytes.getSize();
  return frame.done(true);
}

namespace {

bool isMailEncoding(std::string_view name) {
  constexpr std::string_view kNames[] = {"base64", "quoted-printable", "7bit",      "8bit",
                                         "binary", "uuencode",         "x-uuencode"};
  return name.empty() || std::ranges::any_of(kNames, [name](std::string_view each) { return sameNoCase(name, each); });
}

bool isBase64Text(std::string_view text) {
  return std::all_of(text.begin(), text.end(), [](char c) {
    return isAsciiAlnum(c) || isTextSpace(c) || std::string_view("+/=-_").find(c) != std::string_view::npos;
  });
}

}  // namespace

bool ClsMime::SetBodyFromEncoded(const XString& encoding, const XString& encoded) {
  PartFrame frame(*this, "SetBodyFromEncoded");
  MimeMessage2& part = frame.part;
  StringBuffer name(trimmedView(encoding.view())), text(encoded.view());
  if (!isMailEncoding(name.view())) {  // such as hex: nobody could read it
    DataBuffer bytes;
    const int32_t mode = encodingModeFromName(name.getString());
    if (mode == 0 || !bytes.appendEncodedByCode(encoded.view(), mode)) {
      return refuse("The text can't be decoded.", "encoding", name, frame.log);
    }
    name.setString("base64");
    text.clear();
    bytes.encodeDB("base64", text);
  }
  const bool isBase64 = sameNoCase(name.view(), "base64");
  if (isBase64 && !isBase64Text(text.view())) return refuse("This is no base64.", frame.log);
  const bool isEncoded = isBase64 || sameNoCase(name.view(), "quoted-printable");
  const char* const type = isBase64 ? "application/octet-stream" : "text/plain";
  dropParts(part, type, frame.log);
  part.setTransferEncoding(name.getString(), frame.log);
  if (!*part.getContentType()) part.setContentType(type, true, frame.log);
  part.setBodyFromEncoded(name.getString(), text.view(), part.charset(), isEncoded && part.typeBeginsWith("text/"),
                          frame.log);
  return frame.done(true);
}

bool ClsMime::SetBodyFromFile(const XString& path) {
  PartFrame frame(*this, "SetBodyFromFile");
  frame.log.LogDataX("path", path);
  if (!setBodyFromFileTyped(path, frame.part, false, frame.log)) return false;
  m_heapBytes += frame.part.getBodyRef().getSize();
  return frame.done(true);
}

namespace {

void decodePemOfMessage(DataBuffer& data, LogBase& log) {
  log.LogInfo("Input file contains only 7bit bytes, perhaps this is Base64 encoded data?");
  StringBuffer text(data.view());
  text.replaceFirstOccurrence("-----BEGIN PKCS7-----", "");
  text.replaceFirstOccurrence("-----END PKCS7-----", "");
  data.clear();
  data.appendEncoded(text.getString(), "base64").anyway();  // half a message is refused when it is read
  log.LogDataUint32("NumBytesAfterBase64Decoding", data.getSize());
}

// What the bytes of a text file are, where nobody said it.
void chooseCharset(const DataBuffer& data, bool isXml, _qxCharset& charset) {
  StringBuffer named;
  if (isXml && data.getXmlEncoding(named) && charset.setByName(named.getString())) return;
  const bool isUtf8 = isValidUtf8(data.getData(), data.getSize(), data.getSize());
  charset.setByName(data.is7bit() ? "us-ascii" : isUtf8 ? "utf-8" : "iso-8859-1");
}

}  // namespace

bool ClsMime::setBodyFromFileTyped(const XString& path, MimeMessage2& part, bool asAttachment, LogBase& log) {
  const LogContextExitor context(log, "setBodyFromFileTyped");
  DataBuffer data;
  if (!data.loadFileUtf8(path.getUtf8(), &log)) return false;
  if (data.isEmpty()) return refuse("File is empty.", log);
  const size_t dot = path.view().rfind('.');
  const std::string_view extension = dot == std::string_view::npos ? "" : path.view().substr(dot + 1);
  const std::string type = extension.empty() ? "application/octet-stream" : lookupExtensionContentType(extension);
  if ((type == "application/x-pkcs7-mime" || type == "application/pkcs7-mime") && data.is7bit()) {
    decodePemOfMessage(data, log);
  }
  XString filename;
  FileSys::getFinalPathPart(path, filename);
  // Texts in UTF-16, and what is no text at all, keep their bytes.
  const bool isText = beginsNoCase(type, "text/") && !data.containsChar(0);

  _qxCharset charset;
  if (isText) {
    charset.copyFrom(part.charset());
    const int32_t codePage = charset.getCodePage();
    // The charset may be that of the text before.
    const bool isOther =
        codePage != CodePage::utf8 && !data.is7bit() && isValidUtf8(data.getData(), data.getSize(), data.getSize());
    if (codePage == 0 || codePage == CodePage::ascii || isOther) chooseCharset(data, type == "text/xml", charset);
  }
  part.removeAllParts();
  dropNamesOfLayer(part, log);
  const bool wasOtherFile = *part.getFilename() && *part.getContentType() && !part.typeBeginsWith("text/");
  part.setCharsetObj(charset, log);
  const bool isAscii = data.is7bit();
  part.setTransferEncoding(!isText ? "base64" : isAscii ? "7bit" : "quoted-printable", log);
  const bool isNamed = !isText || asAttachment || wasOtherFile;
  part.setContentTypeAll({.type = type.c_str(),
                          .name = isNamed ? filename.getUtf8() : "",
                          .protocol = "",
                          .micalg = "",
                          .boundary = "",
                          .smimeType = ""},
                         log);
  if (isNamed) {
    const std::string disposition = part.getDisposition();
    part.setDisposition(disposition.empty() ? "attachment" : disposition.c_str(), filename.getUtf8(), log);
  }
  if (isText) {
    part.setBodyFromText(data.view(), charset, log);
    if (isAscii || charset.getCodePage() == CodePage::utf8) return true;
    DataBuffer back;
    part.getMimeBody8Bit(back, part.getCharsetCodePage());
    if (back.equals(data)) return true;
    part.clearCharset(log);  // it would lose some of the bytes
    part.setTransferEncoding("base64", log);
  }
  part.moveBodyIn(data);
  return true;
}

// ---- Getting ----

namespace {

// Attached texts keep the bytes of their charset, which only the field tells. Replaces what out holds.
void getText(const MimeMessage2& part, DataBuffer& out, LogBase& log) {
  StringBuffer charset;
  int32_t codePage = 0;
  if (part.getCharsetCodePage() == 0 && part.getHeaderFieldAttribute("Content-Type", "charset", charset)) {
    codePage = codePageFromName(charset.getString());
  }
  out.copyFrom(part.getBodyRef());
  if (!MimeMessage2::isWide(uint32_t(codePage))) out.replaceChar(0, ' ');
  if (codePage < 100 || codePage == CodePage::utf8 || codePage == CodePage::ascii) return;
  DataBuffer utf8;
  if (EncodingConvert().EncConvert(uint32_t(codePage), CodePage::utf8, out.getData(), out.getSize(), utf8, log)) {
    out.takeData(utf8);
  }
}

}  // namespace

bool ClsMime::GetBodyDecoded(XString& out) {
  PartFrame frame(*this, "GetBodyDecoded");
  frame.log.LogData("contentType", frame.part.getContentType());
  if (!frame.part.typeBeginsWith("text/")) {
    const std::string_view body = withoutUtf8Mark(frame.part.getBodyRef().view());
    return frame.done(out.setFromUtf8N(body.data(), body.size()));
  }
  DataBuffer text;
  getText(frame.part, text, frame.log);
  return frame.done(out.takeUtf8Db(text));
}

bool ClsMime::GetBodyEncoded(XString& out) {
  PartFrame frame(*this, "GetBodyEncoded");
  StringBuffer text;
  frame.part.getMimeBodyEncoded2(text, frame.log);
  return frame.done(out.takeUtf8Sb(text));
}

bool ClsMime::GetBodyBinary(DataBuffer& out) {
  PartFrame frame(*this, "GetBodyBinary");
  return frame.done(out.copyFrom(frame.part.getBodyRef()));
}

bool ClsMime::GetBodyBd(ClsBinData* out) {
  PartFrame frame(*this, "GetBodyBd");
  return frame.done(checkObjectArg(out, frame.log) && out->AppendBinary(frame.part.getBodyRef()));
}

bool ClsMime::SaveBody(const XString& path) {
  PartFrame frame(*this, "SaveBody");
  frame.log.LogDataQPText("destPathUtf8_QP", path.getUtf8());
  const uint32_t codePage = frame.part.typeBeginsWith("text/") ? frame.part.getCharsetCodePage() : 0;
  if (codePage == 0 || codePage == CodePage::utf8 || codePage == CodePage::ascii) {
    return frame.done(frame.part.getBodyRef().saveToFileUtf8(path.getUtf8(), &frame.log));
  }
  DataBuffer converted;
  frame.part.getMimeBody8Bit(converted, codePage);
  return frame.done(converted.saveToFileUtf8(path.getUtf8(), &frame.log));
}

void ClsMime::Convert8Bit() {
  PartFrame frame(*this, "Convert8Bit");
  frame.quiet();
  frame.part.make7bitSafe(frame.log);
}

bool ClsMime::UrlEncodeBody(const XString& charset) {
  PartFrame frame(*this, "UrlEncodeBody");
  frame.log.LogDataX("charset", charset);
  return frame.done(frame.part.urlEncodeBody(charset.getUtf8(), frame.log));
}

bool ClsMime::AsnBodyToXml(XString& out) {
  PartFrame frame(*this, "AsnBodyToXml");
  StringBuffer xml;
  if (Der::der_to_xml(frame.part.getBodyRef().view(), true, true, xml, frame.log)) {
    return frame.done(out.takeUtf8Sb(xml));
  }
  frame.log.LogError("Failed to convert MIME body from ASN.1 to XML");
  frame.log.LogInfo("Make sure body is actually ASN.1 data.");
  return false;
}

}  // namespace tolvane
