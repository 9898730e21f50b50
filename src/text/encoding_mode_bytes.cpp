// From the number of an encoding to its encoder and its decoder.
#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "core/string/string_buffer.h"
#include "text/content_coding.h"
#include "text/encoding_mode.h"
#include "text/large_number.h"
#include "text/uu.h"

namespace tolvane {

// Lowers only what this call wrote: the start is noted first, so text that out held before keeps
// its capitals.
static bool encodeHex(const uint8_t* p, size_t n, bool lowerCase, bool colons, StringBuffer& out) {
  const uint32_t start = out.getSize();
  DataBuffer::hexEncodeToSb(p, n, colons, out);
  if (lowerCase) toLowerLatin1(out.pointerAt(start));
  // No result of the encoder is looked at here, so growth of out is the sign of success. With n ==
  // 0 there is nothing to grow by, and that counts as done.
  return n == 0 || out.getSize() > start;
}

static bool encodeUnpaddedBase64Url(const uint8_t* p, size_t n, StringBuffer& out) {
  if (!ContentCoding::encodeBase64Url(p, n, out)) return false;
  // Takes the padding off again: one byte left over has two signs of it (3 - 1 = 2), two have one,
  // and for a multiple of three the outer % 3 turns 3 into 0.
  out.shorten(uint32_t(3 - n % 3) % 3);
  return true;
}

// The bytes 1 and 255 become "1,255". The comma goes before each number but the first, so none is
// left at the end, and no bytes give no text.
static bool encodeDecList(const uint8_t* p, size_t n, StringBuffer& out) {
  for (size_t i = 0; i < n; ++i) {
    if ((i && !out.appendChar(',')) || !out.appendInt(p[i])) return false;
  }
  return true;
}

static bool encodeUu(const uint8_t* p, size_t n, StringBuffer& out) {
  DataBuffer bytes;
  // The copy is to be kept as carefully as out is, so the flag is set before any byte goes in.
  bytes.setSecureFlag(out.isSecure());
  if (!bytes.append(p, n)) return false;
  Uu::uuencode(bytes, "", "", out);
  return true;
}

// Escapes in a text of its own, because jsonEscape works on a whole buffer: done in out, it would
// escape what was there already a second time.
static bool encodeJson(const uint8_t* p, size_t n, StringBuffer& out) {
  StringBuffer text;
  text.setSecureFlag(out.isSecure());
  return text.appendN(p, n) && text.jsonEscape() && out.appendSb(text);
}

bool encodeByEncodingMode(int32_t mode, const void* bytes, size_t n, StringBuffer& out, LogBase& log) {
  const auto* const p = static_cast<const uint8_t*>(bytes);
  // A null pointer means no bytes, whatever n says, so the encoders below don't get a length
  // without data.
  if (!p) n = 0;
  switch (mode) {
    case EncodingMode::base64:
      return ContentCoding::encodeBase64NoCrlf(p, n, out);
    case EncodingMode::base64Mime:
      return ContentCoding().encodeBase64(p, n, out);
    case EncodingMode::modBase64:
      return ContentCoding::encodeBase64Url(p, n, out);
    case EncodingMode::base64url:
      return encodeUnpaddedBase64Url(p, n, out);
    case EncodingMode::qp:
      return ContentCoding().encodeQuotedPrintable(p, n, out);
    case EncodingMode::hex:
    case EncodingMode::hexLower:
    case EncodingMode::fingerprint:
      // Three modes share one encoder: hex keeps capitals, hexLower and fingerprint are lowered,
      // and fingerprint alone asks for colons.
      return encodeHex(p, n, mode != EncodingMode::hex, mode == EncodingMode::fingerprint, out);
    case EncodingMode::url:
      return ContentCoding::urlEncode(p, n, out);
    case EncodingMode::urlRfc3986:
    case EncodingMode::urlOauth:
      return ContentCoding::percentEncodeRfc3986(p, n, out);
    case EncodingMode::urlRfc1738:
      return ContentCoding::urlEncodeRfc1738(p, n, out);
    case EncodingMode::urlRfc2396:
      return ContentCoding::urlEncodeRfc2396(p, n, out);
    case EncodingMode::ansi:
      return out.appendN(p, n);
    case EncodingMode::base32:
      return ContentCoding::encodeBase32(p, n, out);
    case EncodingMode::base58:
      return ContentCoding::encodeBase58(p, n, out, log);
    case EncodingMode::eda:
      return ContentCoding::encodeEda(p, n, out);
    case EncodingMode::decimal:
      return encodeDecimal(p, n, out);
    case EncodingMode::declist:
      return encodeDecList(p, n, out);
    case EncodingMode::uu:
      return encodeUu(p, n, out);
    case EncodingMode::q:
      return ContentCoding().encodeQEncodedWords(p, n, "utf-8", out);
    case EncodingMode::b:
      return ContentCoding::encodeBEncodedWord(p, n, "utf-8", out);
    case EncodingMode::json:
      return encodeJson(p, n, out);
    default:
      // An unknown number fails and leaves out as it was.
      return false;
  }
}

// Into an empty buffer.
static bool decode(int32_t mode, StringBuffer& text, DataBuffer& out, LogBase& log) {
  switch (mode) {
    case EncodingMode::base64url:
    case EncodingMode::modBase64:
      // Turns the letters of the URL alphabet into those of plain base64, in the caller's text, so
      // that one decoder serves all four modes.
      text.base64UrlToStd();
      [[fallthrough]];
    case EncodingMode::base64:
    case EncodingMode::base64Mime:
      return ContentCoding::decodeBase64(text.getString(), text.getSize(), out);
    case EncodingMode::qp:
      return ContentCoding().decodeQuotedPrintable(text.getString(), text.getSize(), out);
    case EncodingMode::fingerprint:
    case EncodingMode::hex:
    case EncodingMode::hexLower:
      return text.hexDecodeTo(out);
    case EncodingMode::base32:
      // Whitespace goes everywhere in base32, but for base58 below only at the two ends.
      text.removeWhitespace();
      return ContentCoding::decodeBase32(text.getString(), text.getSize(), out);
    case EncodingMode::base58:
      text.trimWhitespace();
      return ContentCoding::decodeBase58(text.getString(), out, log);
    case EncodingMode::eda:
      return ContentCoding::decodeEda(text.getString(), text.getSize(), out);
    case EncodingMode::urlRfc1738:
      text.replaceAllOccurrences("+", "%2B");  // its encoder writes a plus sign as it is
      [[fallthrough]];
    case EncodingMode::url:
    case EncodingMode::urlRfc2396:
    case EncodingMode::urlRfc3986:
    case EncodingMode::urlOauth:
      return ContentCoding::urlDecodeToDb(text.getString(), out);
    case EncodingMode::ansi:
      return out.appendSb(text);
    case EncodingMode::q:
    case EncodingMode::b: {
      // The decoder works in place, so text holds the decoded UTF-8 afterwards, and this is what
      // gets appended. Complaints about single words don't reach the caller's log.
      LogNull quiet;
      return ContentCoding::QB_DecodeToUtf8(text, quiet) && out.appendSb(text);
    }
    case EncodingMode::json: {
      StringBuffer plain;
      plain.setSecureFlag(out.isSecure());
      return StringBuffer::jsonUnescape(text.getString(), text.getSize(), plain) && out.appendSb(plain);
    }
    case EncodingMode::declist:
      return out.appendDecList(text.getString());
    case EncodingMode::decimal:
      return decodeDecimal(text.view(), out);
    default:
      // Numbers without a decoder end here, uu among them.
      return false;
  }
}

// Of these a text may well stand for nothing.
static bool mayMeanNothing(int32_t mode) {
  return mode == EncodingMode::qp || mode == EncodingMode::q || mode == EncodingMode::b;
}

Kept decodeByEncodingMode(int32_t mode, StringBuffer& text, DataBuffer& out, bool append, LogBase& log) {
  DataBuffer decoded;
  decoded.setSecureFlag(out.isSecure());
  // Has to be asked before decoding, since several decoders change the text: an encoded word that
  // decodes to nothing would look blank afterwards.
  const bool mayBeEmpty = text.isWhitespaceOnly() || mayMeanNothing(mode);
  bool done = decode(mode, text, decoded, log);
  // Catches decoders that report success though they found nothing they could read.
  if (!mayBeEmpty && decoded.isEmpty())
    done = refuse("The text gives no bytes in its encoding.", "encoding", encodingModeName(mode), log);
  // What was decoded is handed over before done counts, so after a failure out still gets the
  // bytes read up to then, and without append its old content is gone. Appending to an empty out
  // is the same as replacing it.
  return (append && !out.isEmpty() ? out.appendDb(decoded) : out.takeData(decoded)) && done;
}

}  // namespace tolvane
