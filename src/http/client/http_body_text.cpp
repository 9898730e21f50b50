#include "http/client/http_body_text.h"

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "docs/html/html_help.h"
#include "http/message/body_unpacker.h"
#include "http/message/response_header.h"
#include "io/limited_buffer.h"
#include "text/charset.h"
#include "text/encoding_convert.h"
#include "text/old_ansi.h"
#include "text/unicode.h"

namespace tolvane {

using std::string_view;

// ---- packed bodies ----

// What could be unpacked takes the place of the body when all of it was, or when a part will do.
static bool unpack(BodyCoding coding, uint64_t maxSize, bool isPartEnough, DataBuffer& body, ProgressMonitor* monitor,
                   LogBase& log) {
  if (coding == BodyCoding::None || body.isEmpty()) return true;
  log.LogInfo("decompressing the response...");
  if (monitor) monitor->progressInfo("HttpInfo", "UnGzipping response data");
  DataBuffer unpacked;
  LimitedBuffer limited(unpacked, maxSize == 0 ? UINT64_MAX : maxSize);
  _qxIoParams io(monitor);
  BodyUnpacker unpacker(coding, limited, maxSize == 0 ? kLargeAnswer : maxSize);
  const bool ok = unpacker.writeBytes(body.getData(), body.getSize(), io, log) && unpacker.end(io, log);
  if (!ok && !isPartEnough) return refuse("Failed to ungzip response data.", log);
  if (monitor) monitor->progressInfoInt64("UnGzippedLength", unpacked.getSize());
  return body.takeData(unpacked);
}

void unpackBeginning(const HttpResponseHeader& header, DataBuffer& body, LogBase& log) {
  unpack(bodyCodingOf(header), 0, true, body, nullptr, log);
}

void unpackGzipFile(const HttpResponseHeader& header, uint64_t maxSize, DataBuffer& body, LogBase& log) {
  if (header.hasFieldMatching("Content-Type", "*gzip*")) unpack(BodyCoding::Gzip, maxSize, false, body, nullptr, log);
}

bool checkUngzipResponse(const HttpResponseHeader& header, uint64_t maxSize, DataBuffer& body, ProgressMonitor* monitor,
                         LogBase& log) {
  return unpack(bodyCodingOf(header), maxSize, false, body, monitor, log);
}

// ---- text ----

constexpr int32_t kNoCharsets = 100;  // below are names such as "base64"

static bool isTextType(string_view type) {
  if (beginsNoCase(type, "text/")) return true;
  const string_view alone = trimmedView(type.substr(0, type.find(';')));
  for (const string_view known : {"application/xml", "application/json", "application/x-javascript"})
    if (sameNoCase(alone, known)) return true;
  const string_view form = alone.substr(std::min(alone.rfind('+'), alone.size()));  // of application/rss+xml
  return sameNoCase(form, "+xml") || sameNoCase(form, "+json");
}

static const char* charsetOfMark(const DataBuffer& body) {
  return body.beginsWith("\xEF\xBB\xBF", 3) ? "utf-8"
         : body.beginsWith("\xFF\xFE", 2)   ? "utf-16"
         : body.beginsWith("\xFE\xFF", 2)   ? "utf-16be"
                                            : nullptr;
}

// ISO-2022-JP and its kin have but seven bits, and switch between alphabets with escapes.
static bool mayBeIso2022(const DataBuffer& body) { return body.containsChar('\x1B') && body.is7bit(); }

bool isUtf8Body(const DataBuffer& body) { return isValidUtf8(body.getData(), body.getSize()) && !mayBeIso2022(body); }

void checkCharset(const DataBuffer& body, bool isHtml, StringBuffer& charset, LogBase& log) {
  const bool is7bit = body.is7bit();
  const auto dropIfUseless = [&] {
    const int32_t named = codePageFromName(charset.getString());
    if (!is7bit && (named < kNoCharsets || named == int32_t(CodePage::ascii))) charset.clear();
  };
  dropIfUseless();
  if (isHtml && charset.isEmpty() && (!is7bit || mayBeIso2022(body))) {
    _qxHtmlHelp::getCharset(body.view(), charset);
    log.LogDataSb("htmlCharset", charset);
    dropIfUseless();
  }
  if (const char* const marked = charsetOfMark(body)) {  // which counts more than any name
    log.LogInfo(string_view(marked) == "utf-8" ? "Response begins with utf-8 preamble."
                                               : "Response begins with utf-16 preamble.");
    charset.setString(marked);
  } else if (charset.isEmpty() && !is7bit) {
    const bool isUtf8 = isUtf8Text(body.view());
    log.LogInfo(isUtf8 ? "No charset specified, but it is utf-8" : "No charset specified, assuming Windows-1252");
    charset.setString(isUtf8 ? "utf-8" : "windows-1252");
  }
}

void convertResponseBodyToUtf8(const HttpResponseHeader& header, DataBuffer& body, StringBuffer& out, LogBase& log) {
  out.clear();
  if (body.isEmpty()) return;
  const LogContextExitor context(log, "convertResponseBodyToUtf8");
  StringBuffer type, charset;
  header.getFieldValue("Content-Type", type);
  if (log.m_verboseLogging) log.LogDataSb("responseContentType", type);
  const string_view start = body.view().substr(0, 1024);
  const bool isTyped = !type.isEmpty();
  const bool isHtml = isTyped ? type.containsSubstringNoCase("html") && !type.containsSubstringNoCase("+xml")
                              : start.find("<!DOCTYPE HTML") != start.npos;
  const bool isXml = !isHtml && (isTyped ? type.containsSubstringNoCase("xml") : start.find("<?xml") != start.npos);
  const bool isJson = !isHtml && !isXml && type.containsSubstringNoCase("json");
  header.getCharset(charset);
  // Scripts and forms, for instance. Some servers name a charset for all that they have, pictures too.
  const bool isCalledText =
      !charset.isEmpty() && codePageFromName(charset.getString()) >= kNoCharsets && !body.containsChar(0);
  if (isCalledText || (isTyped ? isTextType(type.view()) : isHtml || isXml || charsetOfMark(body))) {
    if (!charset.isEmpty()) {
      log.LogDataSb("responseHdrCharset", charset);
      // Many services name the charset of their system here, and write UTF-8 all the same.
      if ((isXml || isJson || !beginsNoCase(type.view(), "text/")) && !body.containsChar(0) && isUtf8Body(body))
        charset.setString("utf-8");
    } else if (isXml && (!body.is7bit() || mayBeIso2022(body))) {
      if (body.convertXmlToUtf8(log)) {
        charset.setString("utf-8");
      } else {
        log.LogError("Failed to convert XML response body to utf-8");
      }
    }
    checkCharset(body, isHtml, charset, log);
    const int32_t codePage = codePageFromName(charset.getString());
    if (codePage >= kNoCharsets && codePage != int32_t(CodePage::utf8) && codePage != int32_t(CodePage::ascii)) {
      log.LogInfo("Converting to utf-8 charset.");
      log.LogDataLong("fromCodePage", codePage);
      DataBuffer converted;
      EncodingConvert()
          .EncConvert(uint32_t(codePage), CodePage::utf8, body.getData(), body.getSize(), converted, log)
          .anyway();
      if (!converted.isEmpty()) body.takeData(converted);
    }
  } else {
    log.LogError("HTTP response body was binary (not text)");
  }
  if (body.containsChar(0)) body.replaceChar(0, ' ');
  out.takeDataBuffer(body);
}

}  // namespace tolvane
