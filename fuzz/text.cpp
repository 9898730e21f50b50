// Texts from outside: every conversion between code pages, every decoder of encoded bytes, and the edits of strings.
#include <cstdlib>
#include <functional>
#include <iterator>
#include <string>

#include "core/bytes/cpu.h"
#include "core/bytes/data_buffer.h"
#include "core/lists/arrays.h"
#include "core/lists/pairs.h"
#include "core/log/log_base.h"
#include "core/string/fields.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"
#include "fuzz.h"
#include "text/charset.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"
#include "text/encoding_mode.h"
#include "text/iso2022.h"
#include "text/punycode.h"
#include "text/unicode.h"
#include "text/utf7.h"

using namespace tolvane;

// The first three bytes choose the code pages and the error action. Both kinds of processor have to agree.
FUZZ(text_conversion, const uint8_t* data, size_t size) {
  static constexpr uint32_t kPages[] = {65001, 1200,  1201, 12000, 12001, 65000, 50220, 50225, 932, 936, 949,   950,
                                        51932, 51949, 1361, 10001, 1252,  1256,  10004, 20127, 37,  875, 28597, 20000};
  // The three choosing bytes have to exist. With exactly three, an empty text is converted.
  if (size < 3) return;
  // The remainder keeps each index inside the table of 24 pages: a byte of 25 picks entry 1, which
  // is 1200. Both bytes may pick the same page.
  const uint32_t from = kPages[data[0] % std::size(kPages)], to = kPages[data[1] % std::size(kPages)];
  const auto convert = [&](DataBuffer& out) {
    LogNull log;
    EncodingConvert convert;
    convert.setErrorAction(data[2] % 9);
    convert.setErrorBytes("?", 1);
    return convert.EncConvert(from, to, data + 3, size - 3, out, log);
  };
  DataBuffer fast, plain;
  const bool result = convert(fast);
  // The order matters: the first conversion ran before the mask existed, the second runs while it
  // lives. Result and bytes of the two have to be equal.
  const CpuMask mask(0);
  if (convert(plain) != result || !fast.equals(plain)) abort();
}

FUZZ(text_decoders, const uint8_t* data, size_t size) {
  LogNull log;
  const char* const text = reinterpret_cast<const char*>(data);
  // The input has no promised zero at its end. This copy has one, for the decoders that take no
  // length and so stop at the first zero byte.
  const std::string terminated(text, size);
  DataBuffer out, words;
  ContentCoding coding;
  ContentCoding::decodeBase64(text, size, out);
  ContentCoding::decodeBase32(text, size, out);
  ContentCoding::decodeEda(text, size, out);
  // Cut to 500 characters because the time for base58 grows with the square of the length.
  ContentCoding::decodeBase58(terminated.substr(0, 500).c_str(), out, log);
  ContentCoding::urlDecodeToDb(terminated.c_str(), out);
  coding.decodeQuotedPrintable(text, size, out);
  StringBuffer header(terminated), charset, value;
  ContentCoding::decodeEncodedWordsRaw(header, words);
  ContentCoding::decodeStarEncoded(header, nullptr, value, charset, log);
  ContentCoding::QB_DecodeToUtf8(header, log);
  // Reads what decodeEncodedWordsRaw put into words, so it has to come after that call.
  imapUtf7ToUtf16(words, out);
  isValidUtf8(data, size);
}

// The first byte chooses the encoding. Anything may be decoded, and what was encoded comes back.
FUZZ(text_encodings, const uint8_t* data, size_t size) {
  if (size < 2 || size > 2000) return;  // base58 and decimal take quadratic time
  using namespace EncodingMode;
  static constexpr int32_t kModes[] = {base64, base64Mime, base64url,   modBase64, base32,     base58,     eda,
                                       qp,     hex,        fingerprint, url,       urlRfc1738, urlRfc2396, declist};
  // The table has 14 modes, so a byte of 16 picks entry 2, base64url.
  const int32_t mode = kModes[data[0] % std::size(kModes)];
  const std::string_view bytes(reinterpret_cast<const char*>(data + 1), size - 1);
  LogNull log;
  DataBuffer decoded;
  // json and decimal are not in kModes: they are tried as decoders here, but the round trip below
  // never asks them to give the bytes back.
  for (const int32_t tried : {mode, int32_t{json}, int32_t{decimal}}) {
    StringBuffer text(bytes);
    // The bytes need not be valid in the encoding tried, so a refusal is as good as a result.
    decodeByEncodingMode(tried, text, decoded, false, log).anyway();
  }
  StringBuffer encoded;
  if (!encodeByEncodingMode(mode, bytes.data(), bytes.size(), encoded, log)) abort();
  // decoded still holds what the loop above left in it, so this comparison also demands that
  // decoding replaces old content instead of adding to it.
  if (!decodeByEncodingMode(mode, encoded, decoded, false, log) || decoded.view() != bytes) abort();

  XString text, unicode, puny, again;
  text.setFromUtf8N(bytes.data(), bytes.size());
  // Text that is no punycode, decodes to nothing or cannot be encoded ends the run quietly. After
  // this line the round trip has to hold.
  if (!punycodeDecode(text, unicode, log) || unicode.isEmpty() || !punycodeEncode(unicode, puny, log)) return;
  // Compares the two decoded texts and not puny with the input, because punycode digits may be
  // written in either case.
  if (!punycodeDecode(puny, again, log) || !again.equalsX(unicode)) abort();
}

// What scripts and engines do with a text from outside. The first line is what is looked for.
FUZZ(text_editing, const uint8_t* data, size_t size) {
  const std::string_view all(reinterpret_cast<const char*>(data), size);
  // Without a newline, find gives npos and substr takes everything, so the text is then searched
  // for itself.
  const std::string line(all.substr(0, all.find('\n')));
  // The word ends at the first zero byte, while line.size() also counts what follows it.
  const XString word(line.c_str());
  // Points into word, which therefore has to stay unchanged and outlive the edits.
  const char* const mark = word.getUtf8();
  const std::function<void(XString&)> edits[] = {
      &XString::entityDecode,
      &XString::toUpperCase,
      &XString::toCRLF,
      [&](XString& text) { text.shortenNumChars(uint32_t(line.size())); },
      [&](XString& text) { text.endsWithUtf8(mark, true); },
      [&](XString& text) { text.matchesUtf8(mark, false); },
      [&](XString& text) { text.replaceWholeWordCp(word, word, 1252); },
      [&](XString& text) { text.replaceInSectionsUtf8("<", ">", mark, "&"); },
      [&](XString& text) { text.getUtf8Sb_rw().replaceAllNoCase(mark, "long enough"); },
      [&](XString& text) {
        // The delimiter is the first byte of the word. For an empty word that is its terminating
        // zero, which may still be read.
        FieldsBetween{{mark, 1}, true, true}.set(text.getUtf8Sb_rw(), 2, word.getUtf8Sb());
      },
      [&](XString& text) { _qxParamSet().loadUrlEncodedPairs(text.getUtf8Sb(), true); },
      [&](XString& text) {
        ExtPtrArraySb parts;
        parts.ownsObjects = true;
        text.getUtf8Sb().split(parts, *mark, true, true);
      }};
  for (const auto& edit : edits) {
    // Each edit starts from a fresh copy of the input, so none depends on the result of another.
    XString text;
    text.setFromUtf8N(all.data(), all.size());
    edit(text);
    // Whatever an edit did, the stored size and the terminating zero have to agree.
    if (text.getUtf8()[text.getSizeUtf8()] != 0) abort();
  }
}
