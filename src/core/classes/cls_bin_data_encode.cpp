// BinData: its bytes as encoded text and back.
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "text/cls_encode.h"

namespace tolvane {

static bool encode(const DataBuffer& bytes, const XString& encoding, XString& out) {
  LogNull log;
  _clsEncode encoder(encoding);
  return encoder.encodeBinary(bytes, out, false, log);
}

static bool decode(const XString& text, const XString& encoding, DataBuffer& out) {
  LogNull log;
  _clsEncode encoder(encoding);
  return encoder.decodeBinary(text, out, false, log);
}

bool ClsBinData::AppendEncoded(const XString& encoded, const XString& encoding) {
  DataBuffer bytes;
  // Text that fails to decode stops here, so bytes decoded before the failure never reach
  // AppendBinary.
  return decode(encoded, encoding, bytes) && AppendBinary(bytes);
}

bool ClsBinData::AppendEncodedSb(ClsStringBuilder* encoded, const XString& encoding) {
  XString text;
  return encoded->GetAsString(text) && AppendEncoded(text, encoding);
}

bool ClsBinData::LoadEncoded(const XString& encoded, const XString& encoding) {
  DataBuffer bytes;
  const bool ok = decode(encoded, encoding, bytes);
  // After a failure the bytes decoded so far are dropped and takeBytes gets an empty buffer; the
  // result is false even if takeBytes succeeds.
  if (!ok) bytes.clear();
  return takeBytes(bytes) && ok;
}

bool ClsBinData::GetEncoded(const XString& encoding, XString& out) {
  // Held until the encoding is done, so that m_bytes can't change halfway through.
  const CritSecExitor lock(this);
  return encode(m_bytes, encoding, out);
}

bool ClsBinData::GetEncodedChunk(int32_t offset, int32_t numBytes, const XString& encoding, XString& out) {
  DataBuffer part;
  // The part is encoded on its own: in padded base64, 4 bytes give 8 characters ending in padding,
  // so such texts join up only where numBytes is a multiple of 3.
  return GetBinaryChunk(offset, numBytes, part) && encode(part, encoding, out);
}

bool ClsBinData::GetEncodedSb(const XString& encoding, ClsStringBuilder* out) {
  XString text;
  return GetEncoded(encoding, text) && out->Append(text);
}

bool ClsBinData::toXString(XString& out) {
  XString base64;
  base64.setFromUtf8("base64");
  return GetEncoded(base64, out);
}

}  // namespace tolvane
