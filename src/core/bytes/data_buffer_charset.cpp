// Finding out the code page of bytes, and turning them into UTF-8.
#include <string.h>

#include <algorithm>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "core/string/xstring.h"
#include "text/charset.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"
#include "text/xml_charset.h"

namespace tolvane {

// UTF-16 without a mark. The letters of a script have the same high byte, which is small for those with spaces between
// the words; the low one is NUL in few, such as U+3000 and U+4E00. Texts with a NUL here and there look otherwise, and
// so do letters that are whole in UTF-8.
static int unmarkedUtf16(std::string_view bytes) {
  const bool hasLetters = std::ranges::any_of(bytes, [](char c) { return (c & 0x80) != 0; });
  if (hasLetters && isValidUtf8(bytes.data(), bytes.size(), UINT32_MAX)) return -1;
  constexpr uint8_t kHighestPage = 8;
  constexpr size_t kOthersForEachNul = 8;
  size_t small[2] = {}, nuls[2] = {};
  for (size_t i = 0; i + 1 < bytes.size(); i += 2) {
    for (const size_t odd : {0, 1}) {
      small[odd] += uint8_t(bytes[i + odd]) <= kHighestPage;
      nuls[odd] += bytes[i + odd] == 0;
    }
  }
  const size_t half = bytes.size() / 4;  // of the letters
  if (nuls[1] > kOthersForEachNul * nuls[0] && small[1] > half) return int(CodePage::utf16le);
  if (nuls[0] > kOthersForEachNul * nuls[1] && small[0] > half) return int(CodePage::utf16be);
  return -1;
}

int DataBuffer::detectObviousCodePage() const {
  if (m_alive != kAlive || m_size == 0) return -1;
  if (beginsWith("\xFF\xFE\0\0", 4)) return int(CodePage::utf32le);
  if (beginsWith("\xFF\xFE", 2)) return int(CodePage::utf16le);
  if (beginsWith("\xFE\xFF", 2)) return int(CodePage::utf16be);
  if (beginsWith("\xEF\xBB\xBF", 3)) return int(CodePage::utf8);
  if (beginsWith("\0\0\xFE\xFF", 4)) return int(CodePage::utf32be);
  if (!memchr(m_data, 0, m_size)) return -1;
  return unmarkedUtf16(view());
}

bool DataBuffer::toUtf8From(uint32_t codePage, LogBase& log) {
  DataBuffer utf8;
  utf8.setSecureFlag(m_secure);
  const bool ok = EncodingConvert().EncConvert(readingCodePage(codePage), CodePage::utf8, m_data, m_size, utf8, log);
  if (ok) takeData(utf8);
  return ok;
}

bool DataBuffer::convertXmlToUtf8(LogBase& log) {
  if (m_size == 0) return false;
  if (beginsWith("\xEF\xBB\xBF", 3)) {
    removeHead(3);
    return true;
  }
  if (beginsWith("\xFF\xFE", 2) || beginsWith("\xFE\xFF", 2)) {
    toUtf8From(uint32_t(detectObviousCodePage()), log);
    return true;
  }
  if (memchr(m_data, 0, m_size < 200 ? m_size : 200)) {
    // The first character is "<", so the NUL bytes around it tell the form.
    const uint32_t first = byteAt(0)   ? byteAt(1) || byteAt(2) ? CodePage::utf16le : CodePage::utf32le
                           : byteAt(1) ? CodePage::utf16be
                                       : CodePage::utf32be;
    LogNull none;
    for (uint32_t codePage : {first, CodePage::utf16le, CodePage::utf16be, CodePage::utf32le, CodePage::utf32be}) {
      if (toUtf8From(codePage, none)) return true;
    }
  }
  const uint32_t declared = declaredXmlCodePage(view());
  if (declared && declared != CodePage::utf8) toUtf8From(declared, log);
  return true;
}

bool DataBuffer::getXmlEncoding(const char* text, StringBuffer& out) {
  out.clear();
  const char* p = safeStrchr(stristr(text, "encoding"), '=');
  if (!p) return false;
  for (++p; isTextSpace(*p);) ++p;
  if (*p == '"') ++p;
  if (*p == '\'') ++p;
  const size_t n = strcspn(p, "\"'");
  return p[n] && n && out.appendN(p, n);
}

bool DataBuffer::getXmlEncoding(StringBuffer& out) const {
  const StringBuffer text(view());
  return getXmlEncoding(text.getString(), out);
}

void DataBuffer::utf16LeToUtf8Sb(StringBuffer& out) const {
  DataBuffer utf8;
  utf16LeToUtf8Db(utf8);
  out.clearKeepCapacity();
  out.appendDataBuffer(utf8);
}

void DataBuffer::utf16LeToUtf8Db(DataBuffer& out) const {
  LogNull log;
  out.clear();
  EncodingConvert().EncConvert(CodePage::utf16le, CodePage::utf8, m_data, m_size, out, log).anyway();
}

}  // namespace tolvane
