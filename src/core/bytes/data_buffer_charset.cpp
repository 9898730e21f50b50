// Finding out the code page of bytes, and turning them into UTF-8.
#include <string.h>

#include <algorithm>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "core/string/xstring.h"
#include "text/charset.h"
#include "text/encoding_convert.h"
#include "text/xml_charset.h"

namespace tolvane {

// Whether enough bytes at odd or at even places are NUL for the text to be UTF-16.
static bool hasManyNuls(const uint8_t* p, uint32_t n, uint32_t first) {
  const uint32_t enough = n < 8 ? 1 : n / 8;
  uint32_t count = 0;
  for (uint32_t i = first; i < n && count <= 32; i += 2) count += p[i] == 0;
  return count > 32 || count >= enough;
}

int DataBuffer::detectObviousCodePage() const {
  if (m_alive != kAlive || m_size == 0) return -1;
  if (beginsWith("\xFF\xFE\0\0", 4)) return int(CodePage::utf32le);
  if (beginsWith("\xFF\xFE", 2)) return int(CodePage::utf16le);
  if (beginsWith("\xFE\xFF", 2)) return int(CodePage::utf16be);
  if (beginsWith("\xEF\xBB\xBF", 3)) return int(CodePage::utf8);
  if (beginsWith("\0\0\xFE\xFF", 4)) return int(CodePage::utf32be);
  if (!memchr(m_data, 0, m_size)) return -1;
  if (hasManyNuls(m_data, m_size, 1)) return int(CodePage::utf16le);
  if (hasManyNuls(m_data, m_size, 0)) return int(CodePage::utf16be);
  return -1;
}

bool DataBuffer::toUtf8From(uint32_t codePage, LogBase& log) {
  DataBuffer utf8;
  utf8.setSecureFlag(m_secure);
  const bool ok = EncodingConvert().EncConvert(codePage, CodePage::utf8, m_data, m_size, utf8, log);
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
    toUtf8From(m_data[0] == 0xFF ? CodePage::utf16le : CodePage::utf16be, log);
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
