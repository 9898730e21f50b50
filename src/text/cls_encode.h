// The encoding of a public object: a mode such as "base64", with the settings that some modes need, and the conversion
// between bytes and text in it. Public classes with an EncodingMode property derive from _clsEncode and use it under
// their lock; methods that take an encoding by name make one on the stack.
#pragma once
#include <cstdint>

#include "core/string/string_buffer.h"
#include "core/string/xstring.h"
#include "text/encoding_mode.h"

namespace tolvane {

class DataBuffer;
class LogBase;

class _clsEncode {
 public:
  _clsEncode();
  explicit _clsEncode(const XString& modeName) : _clsEncode() { put_EncodingMode(modeName); }
  virtual ~_clsEncode() = default;

  /// How bytes look as text in methods ending in `ENC`: `base64`, as at first, `hex`, `base64url` and others.
  void get_EncodingMode(XString& out) const;
  void put_EncodingMode(const XString& name);  // an unknown name changes nothing
  void logEncodingMode(LogBase& log) const;
  int32_t getMode() const { return m_mode; }
  void setMode(int32_t mode) { m_mode = mode; }

  // What a uuencoded text says about its file. Decoding sets them.
  /// The file name in uuencoded text.
  void get_UuFilename(XString& out) const { out.copyFromX(m_uuFilename); }
  void put_UuFilename(const XString& name) { m_uuFilename.copyFromX(name); }
  /// The access rights in uuencoded text.
  void get_UuMode(XString& out) const { out.setFromSbUtf8(m_uuMode); }
  void put_UuMode(const XString& mode) { m_uuMode.setStringSb(mode.getUtf8Sb()); }
  void put_Charset(const XString& charset) { m_charset.copyFromX(charset); }  // named in the words of modes "q" and "b"

  // Without append they replace what out holds.
  bool encodeBinary(const DataBuffer& bytes, XString& out, bool append, LogBase& log) const;
  Kept decodeBinary(const XString& text, DataBuffer& out, bool append, LogBase& log);
  // The same for text, whose bytes are those of the given charset. False when the charset lacks a letter, or is unknown.
  Kept encodeString(const XString& text, const XString& charset, bool append, XString& out, LogBase& log) const;
  Kept decodeString(const XString& text, const XString& charset, bool append, XString& out, LogBase& log);

 private:
  int32_t m_mode = EncodingMode::base64;
  StringBuffer m_uuMode;
  XString m_uuFilename;
  XString m_charset;
};

}  // namespace tolvane
