// StringBuilder: bytes as text and back.
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "text/cls_encode.h"
#include "text/punycode.h"

namespace tolvane {

bool ClsStringBuilder::AppendBd(ClsBinData* bytes, const XString& charset, int32_t offset, int32_t numBytes) {
  if (offset < 0 || numBytes < 0) return false;
  DataBuffer part;
  if (!bytes->GetBinaryChunk(offset, numBytes == 0 ? INT32_MAX : numBytes, part)) return false;
  if (part.isEmpty() || static_cast<uint32_t>(numBytes) > part.getSize()) return false;
  XString text;
  return text.appendFromCharsetDb(part, charset.getUtf8()) && Append(text);
}

bool ClsStringBuilder::AppendEncoded(const DataBuffer& bytes, const XString& encoding) {
  StringBuffer text;
  return bytes.encodeDB(encoding.getUtf8(), text) && appendUtf8(text.view());
}

bool ClsStringBuilder::GetEncoded(const XString& encoding, const XString& charset, XString& out) {
  LogNull log;
  _clsEncode encoder(encoding);
  const CritSecExitor lock(this);
  return encoder.encodeString(wholeText(), charset, false, out, log);
}

bool ClsStringBuilder::GetDecoded(const XString& encoding, DataBuffer& out) {
  LogNull log;
  _clsEncode encoder(encoding);
  const CritSecExitor lock(this);
  return encoder.decodeBinary(wholeText(), out, false, log);
}

bool ClsStringBuilder::Encode(const XString& encoding, const XString& charset) {
  const CritSecExitor lock(this);
  XString encoded;
  return GetEncoded(encoding, charset, encoded) && SetString(encoded);
}

bool ClsStringBuilder::Decode(const XString& encoding, const XString& charset) {
  LogNull log;
  _clsEncode encoder(encoding);
  const CritSecExitor lock(this);
  XString decoded;
  return encoder.decodeString(wholeText(), charset, false, decoded, log) && SetString(decoded);
}

bool ClsStringBuilder::PunyEncode() {
  LogNull log;
  const CritSecExitor lock(this);
  XString encoded;
  return punycodeEncode(wholeText(), encoded, log) && SetString(encoded);
}

bool ClsStringBuilder::PunyDecode() {
  LogNull log;
  const CritSecExitor lock(this);
  XString decoded;
  return punycodeDecode(wholeText(), decoded, log) && SetString(decoded);
}

}  // namespace tolvane
