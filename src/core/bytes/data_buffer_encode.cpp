// Bytes as text in an encoding that a script names, and back.
#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/number_text.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "text/charset.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"
#include "text/encoding_mode.h"

namespace tolvane {

// Stricter than encodingModeFromName: whole names only. 0 for none.
static int32_t modeOfWholeName(std::string_view name) {
  static constexpr std::pair<std::string_view, int32_t> kOtherNames[] = {{"base-64", EncodingMode::base64},
                                                                         {"quoted-printable", EncodingMode::qp},
                                                                         {"hexidecimal", EncodingMode::hex},
                                                                         {"asc", EncodingMode::ansi},
                                                                         {"ascii", EncodingMode::ansi}};
  if (name.starts_with("finger") || name.starts_with("thumb")) return EncodingMode::fingerprint;
  for (int32_t mode = EncodingMode::base64; mode <= EncodingMode::hexLower; ++mode) {
    if (mode != EncodingMode::fingerprint && sameNoCase(name, encodingModeName(mode))) return mode;
  }
  for (const auto& [other, mode] : kOtherNames) {
    if (sameNoCase(name, other)) return mode;
  }
  return 0;
}

bool DataBuffer::encodeBytes(const char* encoding, const void* p, size_t n, StringBuffer& out) {
  constexpr std::string_view kQpWithLineLength = "qp-";
  const std::string_view name = trimmedView(encoding ? encoding : "");
  LogNull log;
  if (const int32_t mode = modeOfWholeName(name)) return encodeByEncodingMode(mode, p, n, out, log);
  if (beginsNoCase(name, kQpWithLineLength)) {
    ContentCoding coding;
    if (const uint32_t length = parseUnsigned(name.data() + kQpWithLineLength.size())) coding.setLineLength(length);
    return coding.encodeQuotedPrintable(p, n, out);
  }
  out.clearKeepCapacity();
  return false;
}

bool DataBuffer::encodeDB(const char* encoding, StringBuffer& out) const {
  return encodeBytes(encoding, m_data, m_size, out);
}

Kept DataBuffer::appendEncoded(std::string_view text, const char* encoding) {
  if (text.empty()) return true;
  if (!encoding) return false;
  const int mode = encodingModeFromName(encoding);
  return appendEncodedByCode(text, mode ? mode : codePageFromName(encoding));
}

Kept DataBuffer::appendEncodedByCode(std::string_view encoded, int code) {
  if (code == 0 || code == int(CodePage::utf8)) return append(encoded);
  LogNull log;
  if (code >= 100 || code == 37) {
    return EncodingConvert().EncConvert(CodePage::utf8, uint32_t(code), encoded.data(), encoded.size(), *this, log);
  }
  if (code >= EncodingMode::urlRfc1738 && code <= EncodingMode::b) return false;  // only _clsEncode reads these

  StringBuffer text;
  text.setSecureFlag(m_secure);
  return text.append(encoded) && decodeByEncodingMode(code, text, *this, true, log);
}

}  // namespace tolvane
