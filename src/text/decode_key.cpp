/*
 * Turns the text of a secret into bytes and refuses what a lenient decoder would pass over. The
 * overloads that take a name resolve it to a number, which is either an encoding mode or a code
 * page, and end in the one that takes a code. There the letters are checked first, then the text
 * is decoded into a buffer of its own, and the result reaches the caller's buffer as the last
 * step.
 */
#include "text/decode_key.h"

#include <algorithm>

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "text/charset.h"
#include "text/cls_encode.h"

namespace tolvane {

namespace {

// What a text in an encoding consists of, beside blanks: letters up to one, in both cases, numerals, and other signs.
struct Digits {
  // A lastLetter of 0 admits no letters, as the decimal sets need.
  char lastLetter, firstNumeral, lastNumeral;
  std::string_view others;

  bool has(char c) const {
    return isTextSpace(c) || (isAsciiAlpha(c) && asciiLower(c) <= lastLetter) ||
           (c >= firstNumeral && c <= lastNumeral) || others.find(c) != others.npos;
  }
};

// Null where the decoder itself tells.
const Digits* digitsOf(int32_t mode) {
  // The set for base64url also admits "+" and "/", so a key in either alphabet passes.
  static constexpr Digits kBase64{'z', '0', '9', "+/="}, kBase64Url{'z', '0', '9', "-_+/="},
      kBase32{'z', '2', '7', "="}, kHex{'f', '0', '9', ":-"}, kDecimal{0, '0', '9', ""}, kDecList{0, '0', '9', ","};
  switch (mode) {
    case EncodingMode::base64:
    case EncodingMode::base64Mime:
      return &kBase64;
    case EncodingMode::base64url:
    case EncodingMode::modBase64:
      return &kBase64Url;
    case EncodingMode::base32:
      return &kBase32;
    case EncodingMode::hex:
    case EncodingMode::hexLower:
    case EncodingMode::fingerprint:
      return &kHex;
    case EncodingMode::decimal:
      return &kDecimal;
    case EncodingMode::declist:
      return &kDecList;
    default:
      return nullptr;
  }
}

// Whether the decoder will use all of the text: it stops at the first "=", and passes over foreign letters.
bool isWholly(int32_t mode, std::string_view text) {
  const Digits* const digits = digitsOf(mode);
  if (!digits) return true;
  // Without "=" this is the size of the text, and the search that follows finds nothing. With it,
  // only more "=" and blanks may follow: "QUI=" passes, "QQ==QQ" does not.
  const size_t padding = std::min(text.find('='), text.size());
  return text.find_first_not_of("= \t\r\n", padding) == text.npos &&
         std::ranges::all_of(text, [&](char c) { return digits->has(c); });
}

}  // namespace

Kept decodeKey(std::string_view text, int32_t code, DataBuffer& out, LogBase& log) {
  // Numbers above the last mode are code pages, for which there is no check of letters.
  const bool isMode = code > 0 && code <= EncodingMode::hexLower;
  if (text.empty()) return refuse("The text is empty.", log);
  if (isMode && !isWholly(code, text))
    return refuse("The text has letters that do not belong to its encoding.", "encoding", encodingModeName(code), log);
  // Decoding goes here and not into `out`, so a failure halfway leaves nothing behind in the
  // caller's buffer.
  DataBuffer bytes;
  bytes.setSecureFlag(true);
  XString copy;
  copy.setSecureX(true);
  if (!copy.setFromUtf8N(text.data(), text.size())) return false;
  _clsEncode encoding;
  encoding.setMode(code);
  const bool decoded =
      isMode ? encoding.decodeBinary(copy, bytes, false, log) : bytes.appendEncodedByCode(copy.getUtf8(), code);
  if (!decoded) return refuse("The text cannot be read in its encoding.", log);
  return bytes.isEmpty() ? refuse("The text gives no bytes in its encoding.", log) : out.appendDb(bytes);
}

Kept decodeKey(std::string_view text, const char* encoding, DataBuffer& out, LogBase& log) {
  const int32_t mode = encodingModeFromName(encoding);
  // Modes come first, so a name that both lists know is taken as a mode; 0 means that it is none.
  return decodeKey(text, mode ? mode : int32_t(codePageFromName(encoding)), out, log);
}

Kept decodeKey(const XString& text, const XString& encoding, DataBuffer& out, LogBase& log) {
  return decodeKey(text.view(), encoding.getUtf8(), out, log);
}

}  // namespace tolvane
