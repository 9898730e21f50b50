// Texts from outside: every conversion between code pages, and every decoder of encoded bytes.
#include <cstdlib>
#include <iterator>
#include <string>

#include "core/arrays.h"
#include "core/cpu.h"
#include "core/data_buffer.h"
#include "core/log_base.h"
#include "core/string_buffer.h"
#include "fuzz.h"
#include "text/charset.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"
#include "text/iso2022.h"
#include "text/unicode.h"
#include "text/utf7.h"
#include "text/uu.h"

using namespace tolvane;

// The first three bytes choose the code pages and the error action. Both kinds of processor have to agree.
FUZZ(text_conversion, const uint8_t* data, size_t size) {
  static constexpr uint32_t kPages[] = {65001, 1200,  1201, 12000, 12001, 65000, 50220, 50225, 932, 936, 949,   950,
                                        51932, 51949, 1361, 10001, 1252,  1256,  10004, 20127, 37,  875, 28597, 20000};
  if (size < 3) return;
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
  const CpuMask mask(0);
  if (convert(plain) != result || !fast.equals(plain)) abort();
}

FUZZ(text_decoders, const uint8_t* data, size_t size) {
  LogNull log;
  const char* const text = reinterpret_cast<const char*>(data);
  const std::string terminated(text, size);
  DataBuffer out, words;
  ContentCoding coding;
  coding.setEntityEscapes(true);
  ContentCoding::decodeBase64(text, size, out);
  ContentCoding::decodeBase32(text, size, out);
  ContentCoding::decodeEda(text, size, out);
  ContentCoding::decodeBase58(terminated.substr(0, 500).c_str(), out, log);
  ContentCoding::urlDecodeToDb(terminated.c_str(), out);
  coding.decodeQuotedPrintable(text, size, out);
  StringBuffer header(terminated), charset, value;
  ContentCoding::decodeEncodedWordsRaw(header, words);
  ContentCoding::decodeStarEncoded(header, nullptr, value, charset, log);
  ContentCoding::QB_DecodeToUtf8(header, log);
  imapUtf7ToUtf16(words, out);
  isValidUtf8(data, size);
  utf8SequenceLength(data, int(size));
  utf8ToUtf32(false, data, size, out);
  ExtPtrArray buffers, names;
  buffers.ownsObjects = names.ownsObjects = true;
  Uu::uudecodeAll(terminated.c_str(), buffers, names);
  // What quoted-printable encodes comes back, but for line ends that aren't CR LF
  StringBuffer quoted;
  coding.encodeQuotedPrintable(text, size, quoted);
}
