// The part of ContentCoding for mail headers: encoded words and parameter values.
#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

#include "core/bytes/appender.h"
#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "core/string/string_buffer.h"
#include "text/charset.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"
#include "text/utf.h"

namespace tolvane {

namespace {

constexpr bool isBlank(char c) { return c == ' ' || c == '\t'; }
// True for an empty text too, which the callers rely on to pass over it.
bool allBlank(std::string_view text) { return std::all_of(text.begin(), text.end(), isBlank); }

// Besides bytes from 0x80 on, it looks for the signs of a charset that hides its letters in seven
// bits. Each character of marks counts by itself, so with one of the escaping code pages a lone
// "$" is enough.
bool needsEncoding(std::string_view text, uint32_t codePage) {
  constexpr uint32_t kHz = 52936;
  const bool escapes = codePage >= 50220 && codePage <= 50225;
  const std::string_view marks = codePage == kHz ? "~" : escapes ? "\x1B[$" : "\r\n";
  return std::any_of(text.begin(), text.end(),
                     [marks](char c) { return uint8_t(c) >= 0x80 || marks.find(c) != marks.npos; });
}

// A header value and its charset; UTF-8 when that is not named in full.
struct HeaderValue {
  // Page and name count only together. If one is missing both fall back to UTF-8, so the label on
  // a word can't differ from the code page used for cutting it. A null pointer gives an empty
  // text.
  HeaderValue(const void* p, size_t n, int32_t page, const char* name)
      : text(static_cast<const char*>(p), p ? n : 0),
        codePage(page && name ? uint32_t(page) : CodePage::utf8),
        charset(page && name ? name : "utf-8") {}

  // Only a view: the caller's bytes must stay until the words are written.
  std::string_view text;
  uint32_t codePage;
  const char* charset;
};

// Writes a long value as several words, each of so many bytes in a form of fixed width, and each on a line of its own.
template <class WriteWord>
bool writeWords(const HeaderValue& value, bool fold, uint32_t form, size_t wordBytes, StringBuffer& out,
                WriteWord writeWord) {
  // Up to 60 bytes go into one word, even with fold.
  constexpr size_t kLongestUnfolded = 60;
  const std::string_view text = value.text;
  LogNull log;
  DataBuffer wide, word;
  EncodingConvert convert;
  // In all other cases wide stays empty, which sends the value to the single word below.
  if (fold && text.size() > kLongestUnfolded)
    convert.EncConvert(value.codePage, form, text.data(), text.size(), wide, log).anyway();
  // A text that isn't what its code page says, or that was taken for a PDF file, had better stay whole.
  if (wide.isEmpty() || convert.hasUnconvertible() || (form != value.codePage && wide.view() == text))
    return writeWord(text);
  // Cutting happens in the wide form, where the width of a unit is known; in the original charset
  // a cut after so many bytes could fall inside a letter.
  const uint8_t* p = wide.getData();
  for (const uint8_t* const end = p + wide.getSize(); p < end; word.clear()) {
    size_t size = std::min(wordBytes, size_t(end - p));
    // A slice that ends with the first half of a surrogate pair leaves it to the next word, so 100
    // bytes become 98. At the very end there is no other half to wait for.
    if (form == CodePage::utf16le && p + size < end && utf::isHighSurrogate(utf::load16(p + size - 2))) size -= 2;
    // EncConvert appends, so the loop clears word after each round.
    convert.EncConvert(form, value.codePage, p, size, word, log).anyway();  // back to where it came from
    p += size;
    // The blank after the line end makes the next line a continuation of the same header. The last
    // word gets neither.
    if (!writeWord(word.view()) || (p < end && !out.append("\r\n "))) return false;
  }
  return true;
}

}  // namespace

bool ContentCoding::encodeBEncodedWord(const void* p, size_t n, const char* charset, StringBuffer& out) {
  if (!p || n == 0 || !charset) return true;
  // The base64 has to be the kind without line ends, because a word can't go on over a line.
  return out.append3("=?", charset, "?B?") && encodeBase64NoCrlf(p, n, out) && out.append("?=");
}

bool ContentCoding::encodeQEncodedWords(const void* data, size_t n, const char* charset, StringBuffer& out) const {
  if (!data || n == 0) return true;
  if (!out.append3("=?", charset && *charset ? charset : "utf-8", "?Q?")) return false;
  const uint8_t* p = static_cast<const uint8_t*>(data);
  // Three bytes for one is the worst case, "=C3" for the byte C3, so the room suffices for any
  // input; the end that is returned sets the true size. A blank becomes "_", and for that reason a
  // real "_" is written as "=5F".
  const bool written = appendInPlace(out, 3 * n, [&](uint8_t* to) {
    for (const uint8_t* const end = p + n; p < end; p++) {
      if (*p == ' ') {
        *to++ = '_';
      } else if (*p > 32 && *p < 127 && *p != '=' && *p != '?' && *p != '_' && (*p != ',' || !m_encodeCommas)) {
        *to++ = *p;
      } else {
        *to++ = '=';
        *to++ = uint8_t(kHexUpper[*p >> 4]);
        *to++ = uint8_t(kHexUpper[*p & 15]);
      }
    }
    return to;
  });
  return written && out.append("?=");
}

bool ContentCoding::encodeBEncodedWordsFolded(const void* p, size_t n, bool fold, int32_t codePage, const char* charset,
                                              StringBuffer& out, LogBase&) const {
  // Counted in characters: 18 letters of three UTF-8 bytes are 54 bytes, or 72 letters of base64.
  constexpr size_t kCharactersInAWord = 18;
  const HeaderValue value(p, n, codePage, charset);
  // Plain ASCII goes out as it is, without becoming a word.
  if (!needsEncoding(value.text, value.codePage)) return out.append(value.text);
  // UTF-32 has four bytes for each character, so a slice of 72 bytes can't cut one in two.
  return writeWords(value, fold, CodePage::utf32le, 4 * kCharactersInAWord, out, [&](std::string_view word) {
    return encodeBEncodedWord(word.data(), word.size(), value.charset, out);
  });
}

bool ContentCoding::encodeQEncodedWordsFolded(const void* p, size_t n, bool fold, int32_t codePage, const char* charset,
                                              StringBuffer& out) const {
  constexpr size_t kUnitsInAWord = 50;
  const HeaderValue value(p, n, codePage, charset);
  // Only an empty or blank value is left alone. Plain ASCII does become a word here, unlike in the
  // B form.
  if (allBlank(value.text)) return out.append(value.text);
  return writeWords(value, fold, CodePage::utf16le, 2 * kUnitsInAWord, out, [&](std::string_view word) {
    return encodeQEncodedWords(word.data(), word.size(), value.charset, out);
  });
}

namespace {

void decodeQ(std::string_view text, DataBuffer& out) {
  // No sign gives more than one byte, so the length of the text is room enough.
  appendInPlace(out, text.size(), [text](uint8_t* to) {
    for (size_t i = 0; i < text.size(); i++) {
      // Control characters and raw bytes from 127 to 159 are dropped, while a byte written as
      // "=XX" passes whatever its value.
      const uint8_t c = uint8_t(text[i]);
      if (c == '=') {
        // Two more characters must follow, and both must be hex digits. Otherwise the "=" stands
        // for itself and the next ones are read normally: "=4" stays "=4".
        const int high = i + 2 < text.size() ? hexDigitValue(text[i + 1]) : -1;
        const int low = high >= 0 ? hexDigitValue(text[i + 2]) : -1;
        *to++ = low >= 0 ? uint8_t(high << 4 | low) : '=';
        // The loop itself steps over the third character.
        if (low >= 0) i += 2;
      } else if (c == '_' || c == ' ') {
        *to++ = ' ';
      } else if (c > 32 && c != 127 && (c < 127 || c >= 160)) {
        *to++ = c;
      }
    }
    return to;
  });
}

// Goes through a header value: `plain` gets the text between encoded words, `word` the charset and the bytes of each
// word. What follows a word that is cut off is left out.
template <class Plain, class Word>
void readEncodedWords(std::string_view text, Plain plain, Word word) {
  // Each round takes the text up to a word and then the word. The flag is false only in the first,
  // where no word comes before.
  for (bool behindWord = false;; behindWord = true) {
    const size_t start = text.find("=?");
    const std::string_view before = text.substr(0, start);
    // The line end between two words belongs to the folding, not to the text.
    const bool folded =
        behindWord && start != std::string_view::npos && std::all_of(before.begin(), before.end(), isTextSpace);
    // Blanks alone are dropped wherever they stand, even at the front or the end. In "a =?" the
    // plain text is "a " and keeps its blank.
    if (!allBlank(before) && !folded) plain(before);
    if (start == std::string_view::npos) return;
    text.remove_prefix(start + 2);
    const size_t charsetEnd = text.find('?');
    // Behind the charset there must be one letter, a "?" and something more. In "utf-8?B?QQ==?="
    // charsetEnd is 5, the second "?" is at 7 and the content begins at 8.
    if (charsetEnd == std::string_view::npos || charsetEnd + 3 >= text.size() || text[charsetEnd + 2] != '?') return;
    const std::string_view charset = text.substr(0, charsetEnd);
    const char encoding = text[charsetEnd + 1];
    text.remove_prefix(charsetEnd + 3);
    const size_t end = text.find("?=");
    if (end == std::string_view::npos) return;
    DataBuffer bytes;
    // Any letter but B is read as Q.
    if (encoding == 'B' || encoding == 'b') {
      ContentCoding::decodeBase64(text.data(), end, bytes);
    } else {
      decodeQ(text.substr(0, end), bytes);
    }
    // An empty word isn't handed on, yet it still counts as a word for the line end that follows.
    if (end) word(charset, encoding, bytes);
    text.remove_prefix(end + 2);
  }
}

void appendWord(std::string_view charset, char encoding, DataBuffer& bytes, DataBuffer& out, LogBase& log) {
  StringBuffer name(charset);
  // What has other bytes isn't the ASCII that it claims to be.
  const bool utf8 = name.equalsIgnoreCase("8bit") || name.equalsIgnoreCase("utf-8") ||
                    uint32_t(codePageFromName(name.getString())) == CodePage::ascii;
  if (!utf8 && isKnownCharset(name)) {
    uint32_t codePage = readingCodePage(uint32_t(codePageFromName(name.getString())));
    // Without a mark its first byte is the highest.
    if (codePage == CodePage::utf32le && bytes.getSize() > 3 && bytes.byteAt(0) == 0) codePage = CodePage::utf32be;
    // Errors are logged and no more: what could be converted stays in out, and the rest of the
    // header is still read.
    if (!EncodingConvert().EncConvert(codePage, CodePage::utf8, bytes.getData(), bytes.getSize(), out, log)) {
      log.LogError("Errors in decoding from the specified charset.");
      log.LogDataSb("charset", name);
    }
    return;
  }
  if (!utf8 && log.m_verboseLogging) {
    log.LogDataSb(encoding == 'B' || encoding == 'b' ? "invalidBCharset" : "invalidQCharset", name);
  }
  // UTF-8, and also the bytes of an unknown charset, are taken over without conversion, except for
  // their nulls.
  out.appendSkipNulls(bytes.getData(), bytes.getSize());
}

}  // namespace

bool ContentCoding::QB_DecodeToUtf8(StringBuffer& text, LogBase& log) {
  if (log.m_verboseLogging) log.LogDataSb("QB_DecodeToUtf8_input", text);
  // Some writers cut a letter in two, and go on with it in the next word.
  DataBuffer decoded, pending;
  // Points into text, so text must not change before the last call of finish.
  std::string_view pendingCharset;
  char pendingEncoding = 0;
  // Converts what has been collected as one piece. C3 at the end of one word and A9 at the start
  // of the next thus become one "é", where each alone would be an error.
  const auto finish = [&] {
    if (!pending.isEmpty()) appendWord(pendingCharset, pendingEncoding, pending, decoded, log);
    pending.clear();
  };
  readEncodedWords(
      text.view(),
      [&](std::string_view plain) {
        // The words before this text have to come out first, to keep the order.
        finish();
        decoded.append(plain);
      },
      [&](std::string_view charset, char encoding, DataBuffer& bytes) {
        // Names are compared letter by letter, so "UTF-8" after "utf-8" starts anew. A change
        // between B and Q doesn't matter, because the bytes are decoded by then.
        if (charset != pendingCharset) finish();
        pendingCharset = charset;
        pendingEncoding = encoding;
        pending.appendDb(bytes);
      });
  // The last words have no plain text behind them that would bring them out.
  finish();
  text.setString(decoded.view());
  if (log.m_verboseLogging) log.LogDataSb("QB_DecodeToUtf8_output", text);
  return true;
}

// The bytes of each word go out in the charset they came in, and its name is ignored. Words of
// different charsets are therefore mixed in out.
bool ContentCoding::decodeEncodedWordsRaw(const StringBuffer& text, DataBuffer& out) {
  readEncodedWords(
      text.view(), [&out](std::string_view plain) { out.append(plain); },
      [&out](std::string_view, char, const DataBuffer& bytes) { out.appendDb(bytes); });
  return true;
}

namespace {

// Parameter values are percent-encoded too, but "+" is a plus sign in them.
void decodeParameter(std::string_view value, DataBuffer& out) {
  // Without a percent sign there is nothing to decode, and the value is taken as it is.
  if (value.find('%') == std::string_view::npos) {
    out.append(value);
    return;
  }
  StringBuffer text(value);
  // The decoder would make a blank of "+". So "a+b%20c" becomes "a%2Bb%20c" first, and then "a+b
  // c".
  text.replaceAllOccurrences("+", "%2B");
  ContentCoding::urlDecodeToDb(text.getString(), out);
}

// The charset that a value begins with, before one quote, a language or nothing, and another quote.
bool splitDeclared(std::string_view value, std::string_view& charset, std::string_view& text) {
  // From "utf-8'en'a%20b" it takes the charset "utf-8" and the text "a%20b"; the language is
  // passed over.
  const size_t first = value.find('\'');
  if (first == std::string_view::npos) return false;
  charset = value.substr(0, first);
  const size_t second = value.find('\'', first + 1);
  // A quote may be a mere apostrophe, as in "it's", so what stands before it must name a known
  // code page. Names of less than three letters aren't looked up.
  const int32_t codePage = first < 3 ? 0 : codePageFromName(std::string(charset).c_str());
  if (second != std::string_view::npos && (codePage >= 100 || codePage == 37)) {
    text = value.substr(second + 1);
    return true;
  }
  const size_t pair = value.find("''");  // an unknown charset, but declared all the same
  // On failure text is still what the caller put there, though charset may have been set.
  if (pair == std::string_view::npos) return false;
  text = value.substr(pair + 2);
  return true;
}

}  // namespace

bool ContentCoding::decodeStarEncoded(const StringBuffer& value, const char* defaultCharset, StringBuffer& out,
                                      StringBuffer& charset, LogBase& log) {
  LogContextExitor context(log, "decodeStarEncoded");
  charset.clear();
  // Starts as the whole value, which is what gets decoded when no charset is declared.
  std::string_view declared, text = value.view();
  _qxCharset source;
  if (splitDeclared(value.view(), declared, text)) {
    // The caller gets the declared name in small letters, even of an unknown charset, and an empty
    // one when the default was used.
    charset.setString(declared);
    charset.toLowerCase();
    source.setByName(charset.getString());
  } else {
    source.setByName(defaultCharset ? defaultCharset : "utf-8");
  }
  DataBuffer bytes, utf8;
  // Percent signs come first: only the bytes they stand for are in the charset.
  decodeParameter(text, bytes);
  // With an unknown charset the bytes are passed on unconverted, as UTF-8 is.
  if (source.getCodePage() == 0 || uint32_t(source.getCodePage()) == CodePage::utf8) return out.appendDataBuffer(bytes);
  EncodingConvert()
      .EncConvert(uint32_t(source.getCodePage()), CodePage::utf8, bytes.getData(), bytes.getSize(), utf8, log)
      .anyway();
  // Conversion errors don't make the call fail; only this last append decides.
  return out.appendDataBuffer(utf8);
}

}  // namespace tolvane
