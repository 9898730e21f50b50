// What the sources of Crypt2 share about the arguments of its methods.
#pragma once
#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"
#include "text/cls_encode.h"
#include "text/decode_key.h"

namespace tolvane {

// The encoding that an argument names, in place of the object's own. An unknown name means base64.
struct NamedEncoding : _clsEncode {
  explicit NamedEncoding(const XString& name) { put_EncodingMode(name); }

  // Both replace the output, which is as secret as the bytes.
  bool encode(const DataBuffer& bytes, XString& out, LogBase& log) const {
    out.setSecureX(bytes.isSecure());
    return encodeBinary(bytes, out, false, log);
  }
  bool decode(const XString& text, DataBuffer& out, LogBase& log) {
    return decodeBinary(text, out, false, log) || refuse("The text does not conform to its encoding.", log);
  }
  // For keys, salts and tags, which must not lose a letter. Appends.
  bool decodeKey(const XString& text, DataBuffer& out, LogBase& log) const {
    return tolvane::decodeKey(text.view(), getMode(), out, log);
  }
  bool decodeKeyIfAny(const XString& text, DataBuffer& out, LogBase& log) const {
    return text.isEmpty() || decodeKey(text, out, log);
  }
};

inline bool copyBytesOf(ClsBinData* data, DataBuffer& out, LogBase& log) {
  return ClsBase::checkObjectArg(data, log) && data->GetBinary(out);
}

// Lets a buffer stand for bytes that it will only read.
inline void lend(std::string_view bytes, DataBuffer& to) {
  to.borrowData(const_cast<char*>(bytes.data()), uint32_t(bytes.size()));
}

}  // namespace tolvane
