// A text from one code page into another.
#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"

namespace tolvane {

bool StringBuffer::isValidUtf8() const { return tolvane::isValidUtf8(m_data, m_length); }

// The output replaces the text even when some characters had no form.
template <class Convert>
Kept StringBuffer::convertWith(Convert convert) {
  if (isEmpty()) return true;
  DataBuffer out;
  out.setSecureFlag(m_secure);
  const Kept kept = convert(out);
  takeDataBuffer(out);
  return kept;
}

Kept StringBuffer::convertEncoding(int fromCodePage, int toCodePage, LogBase& log) {
  const uint32_t from = uint32_t(fromCodePage), to = uint32_t(toCodePage);
  if (!from || !to || from == to) return true;
  const bool extendsAscii = to == CodePage::utf8 || (to >= 1250 && to <= 1258) || (to >= 28591 && to <= 28605);
  if (from == CodePage::ascii && extendsAscii) return true;
  if (from == 437 && (to == CodePage::utf8 || to == 1252 || to == 28591) && is7bit()) return true;
  return convertWith(
      [&](DataBuffer& out) { return EncodingConvert().EncConvert(from, to, m_data, m_length, out, log); });
}

void StringBuffer::convertAnsiTo(int toCodePage) {
  LogNull log;
  convertWith([&](DataBuffer& out) {
    return EncodingConvert().EncConvertFromAnsi(uint32_t(toCodePage), m_data, m_length, out, log);
  }).anyway();
}

void StringBuffer::ansiToUtf8() { convertAnsiTo(int(CodePage::utf8)); }

}  // namespace tolvane
