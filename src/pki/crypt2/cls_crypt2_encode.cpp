// Crypt2: encodings, charsets and compression.
#include <algorithm>

#include "compress/bzip2.h"
#include "core/log/refuse.h"
#include "pki/crypt2/cls_crypt2.h"
#include "pki/crypt2/crypt2_arguments.h"

namespace tolvane {

// ---- encodings ----

// The name and mode of the file in a uuencoded text come from the object's properties, and go back there.
static void passUuHeader(const NamedEncoding& encoding, const _clsEncode& from, _clsEncode& to) {
  if (encoding.getMode() != EncodingMode::uu) return;
  XString value;
  from.get_UuFilename(value);
  to.put_UuFilename(value);
  from.get_UuMode(value);
  to.put_UuMode(value);
}

bool ClsCrypt2::Encode(const DataBuffer& data, const XString& encoding, XString& out) {
  Crypt2Frame frame(*this, "Encode");
  NamedEncoding named(encoding);
  // encode writes the uu header into the text, so the object's values must be in named before it
  // runs. named is both the encoding that is asked for its mode and the target.
  passUuHeader(named, *this, named);
  return frame.done(named.encode(data, out, frame.log));
}

bool ClsCrypt2::Decode(const XString& text, const XString& encoding, DataBuffer& out) {
  Crypt2Frame frame(*this, "Decode");
  NamedEncoding named(encoding);
  // A text that cannot be decoded ends the call here, so UuFilename and UuMode of the object keep
  // their old values.
  if (!named.decode(text, out, frame.log)) return false;
  // Only after decoding does named hold the name and mode that stood in the text, so the copy runs
  // the other way round than in Encode and comes last.
  passUuHeader(named, named, *this);
  return frame.done(true);
}

bool ClsCrypt2::EncodeString(const XString& text, const XString& charset, const XString& encoding, XString& out) {
  Crypt2Frame frame(*this, "EncodeString");
  NamedEncoding named(encoding);
  passUuHeader(named, *this, named);
  // The outcome is kept rather than returned at once, so that the lines below can log the
  // arguments and the result of a failed call as well.
  const bool ok = named.encodeString(text, charset, false, out, frame.log);
  if (frame.log.m_verboseLogging) {
    // Input and result are each logged up to this limit, which keeps a large text from flooding
    // the log.
    constexpr uint32_t kLoggedChars = 400;
    frame.log.LogDataXMax("inputString", text, kLoggedChars);
    frame.log.LogDataX("charset", charset);
    frame.log.LogDataX("encoding", encoding);
    frame.log.LogDataXMax("result", out, kLoggedChars);
  }
  return frame.done(ok);
}

bool ClsCrypt2::DecodeString(const XString& text, const XString& charset, const XString& encoding, XString& out) {
  Crypt2Frame frame(*this, "DecodeString");
  NamedEncoding named(encoding);
  if (!named.decodeString(text, charset, false, out, frame.log)) return false;
  // As in Decode, the header goes back to the object only when the text could be read.
  passUuHeader(named, named, *this);
  return frame.done(true);
}

bool ClsCrypt2::ReEncode(const XString& text, const XString& fromEncoding, const XString& toEncoding, XString& out) {
  Crypt2Frame frame(*this, "ReEncode");
  DataBuffer bytes;
  // The second encoding runs only on bytes that the first has fully decoded. The uu properties of
  // the object take no part: both encodings are temporaries, and passUuHeader is not called for
  // them.
  return frame.done(NamedEncoding(fromEncoding).decode(text, bytes, frame.log) &&
                    NamedEncoding(toEncoding).encode(bytes, out, frame.log));
}

// Gives the low numBytes bytes of value, or all four and zeros after the highest. For 258 and
// numBytes 2 the buffer is 02 01 00 00, then two zeros; dropping four bytes leaves 02 01, and
// big-endian order makes it 01 02. With numBytes 6 the same steps give 00 00 00 00 01 02. The
// filling is zeros for a negative value too.
bool ClsCrypt2::EncodeInt(int32_t value, int32_t numBytes, bool littleEndian, const XString& encoding, XString& out) {
  Crypt2Frame frame(*this, "EncodeInt");
  constexpr int32_t kMostBytes = 1000000;
  // The limits must be tested before numBytes is cast to size_t, where a negative count would
  // become a huge one.
  if (numBytes < 1 || numBytes > kMostBytes) {
    frame.log.LogError("Invalid number of bytes");
    frame.log.LogDataLong("numBytes", numBytes);
    return false;
  }
  DataBuffer bytes;
  if (!bytes.appendUint32_le(uint32_t(value)) || !bytes.appendCharN(0, size_t(numBytes)))
    return refuse("Memory alloc failure", frame.log);
  // The buffer holds 4 + numBytes bytes here, so taking four off the end leaves exactly numBytes,
  // whether that is less or more than the size of value.
  bytes.shorten(sizeof value);
  // The bytes are reversed after the cut, so that the cut takes the high bytes in both orders.
  if (!littleEndian) bytes.reverseBytes();
  return frame.done(NamedEncoding(encoding).encode(bytes, out, frame.log));
}

// ---- charsets and small edits ----

bool ClsCrypt2::BytesToString(const DataBuffer& data, const XString& charset, XString& out) {
  Crypt2Frame frame(*this, "BytesToString");
  _qxCharset named;
  // The name is looked up on its own first, so that an unknown charset and bytes that do not fit a
  // known one are reported with different messages.
  if (!named.setByName(charset.getUtf8())) return refuse("Unrecognized fromCharset", "charsetName", charset, frame.log);
  return frame.done(appendBytesInCodePage(named.getCodePage(), data, out, frame.log) ||
                    refuse("The bytes are no text in this charset.", "charset", charset, frame.log));
}

bool ClsCrypt2::StringToBytes(const XString& text, const XString& charset, DataBuffer& out) {
  Crypt2Frame frame(*this, "StringToBytes");
  return frame.done(getStringBytesInCharsetName(charset, text, out, false, frame.log));
}

bool ClsCrypt2::TrimEndingWith(const XString& text, const XString& ending, XString& out) {
  Crypt2Frame frame(*this, "TrimEndingWith");
  // The loop takes off every repetition of the ending, not just the last: "a.txt.txt" with ".txt"
  // becomes "a". The test for an empty ending is needed because every text ends with the empty
  // one, and the loop would never stop. Only the view shrinks; text itself stays as it is.
  std::string_view rest = text.view();
  while (!ending.isEmpty() && rest.ends_with(ending.view())) rest.remove_suffix(ending.view().size());
  return frame.done(out.setFromUtf8N(rest.data(), rest.size()));
}

bool ClsCrypt2::ByteSwap4321(const DataBuffer& data, DataBuffer& out) {
  Crypt2Frame frame(*this, "ByteSwap4321");
  // The swap works in place, so it is done on a copy and the caller's data stays as it was.
  if (!out.copyFrom(data)) return false;
  out.byteSwap32();
  return frame.done(true);
}

// ---- compression: bzip2 behind a magic number and the length ----

static bool inflate(const DataBuffer& compressed, DataBuffer& out, LogBase& log) {
  // The engine makes nothing of a header that is cut or stands alone, which is right only where the length is 0.
  constexpr std::string_view kOfNothing("\xE1\xA7\x94\xB3\0\0\0\0", 8);
  // One to eight bytes count as cut, unless they are exactly the header with length 0. Five bytes
  // are refused, and so is a lone header that promises 3 bytes; empty input and anything from nine
  // bytes up is left to the engine. The constant is given its size of 8 because its zero bytes
  // would otherwise end it after four.
  const bool isCut =
      !compressed.isEmpty() && compressed.getSize() <= kOfNothing.size() && compressed.view() != kOfNothing;
  if (!isCut && TolvaneBzip2::decompressWithHeader(compressed, out)) return true;
  // The engine may have written a part before it failed, and the caller must not take that for the
  // result.
  out.clear();
  return refuse("The data was not made by the Compress methods, or it is damaged.", log);
}

bool ClsCrypt2::CompressBytes(const DataBuffer& data, DataBuffer& out) {
  Crypt2Frame frame(*this, "CompressBytes");
  return frame.done(TolvaneBzip2::compressWithHeader(data, out));
}

bool ClsCrypt2::CompressBytesENC(const DataBuffer& data, XString& out) {
  Crypt2Frame frame(*this, "CompressBytesENC");
  DataBuffer compressed;
  return frame.done(TolvaneBzip2::compressWithHeader(data, compressed) && encodeResult(compressed, out, frame.log));
}

bool ClsCrypt2::CompressString(const XString& text, DataBuffer& out) {
  Crypt2Frame frame(*this, "CompressString");
  DataBuffer data;
  // Only the converted bytes are compressed and nothing about their charset is stored with them,
  // so InflateString needs the same charset setting to get the text back.
  return frame.done(textToBytes(text, data, frame.log) && TolvaneBzip2::compressWithHeader(data, out));
}

bool ClsCrypt2::CompressStringENC(const XString& text, XString& out) {
  Crypt2Frame frame(*this, "CompressStringENC");
  DataBuffer data, compressed;
  return frame.done(textToBytes(text, data, frame.log) && TolvaneBzip2::compressWithHeader(data, compressed) &&
                    encodeResult(compressed, out, frame.log));
}

bool ClsCrypt2::InflateBytes(const DataBuffer& data, DataBuffer& out) {
  Crypt2Frame frame(*this, "InflateBytes");
  return frame.done(inflate(data, out, frame.log));
}

bool ClsCrypt2::InflateBytesENC(const XString& data, DataBuffer& out) {
  Crypt2Frame frame(*this, "InflateBytesENC");
  DataBuffer compressed;
  return frame.done(decodeInput(data, compressed, frame.log) && inflate(compressed, out, frame.log));
}

bool ClsCrypt2::InflateString(const DataBuffer& data, XString& out) {
  Crypt2Frame frame(*this, "InflateString");
  DataBuffer bytes;
  // inflate clears only the buffer that it is given, here bytes. Without this line the caller's
  // old text could survive a failure.
  out.clear();
  return frame.done(inflate(data, bytes, frame.log) && bytesToText(bytes, out, frame.log));
}

bool ClsCrypt2::InflateStringENC(const XString& data, XString& out) {
  Crypt2Frame frame(*this, "InflateStringENC");
  DataBuffer compressed, bytes;
  out.clear();
  // The steps undo those of CompressStringENC in reverse order, and each runs only if the one
  // before it succeeded.
  return frame.done(decodeInput(data, compressed, frame.log) && inflate(compressed, bytes, frame.log) &&
                    bytesToText(bytes, out, frame.log));
}

}  // namespace tolvane
