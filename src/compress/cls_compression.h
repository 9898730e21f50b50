// The public class Compression: one algorithm, chosen by name, for bytes, text, files and streams, in one call or in
// pieces (Begin, any number of More, End). Any thread may call it.
//
// In the names of the methods, "String" says that the plain side is text in Charset, and "ENC" that the compressed
// side is text in EncodingMode.
#pragma once
#include <optional>

#include "compress/dispatcher.h"
#include "core/call/cls_base.h"
#include "text/charset.h"
#include "text/cls_encode.h"
#include "text/encoding_stream.h"

namespace tolvane {

class ClsBinData;
class ClsStream;
class ClsStringBuilder;

class ClsCompression : public ClsBase {
 public:
  static ClsCompression* createNew();  // null when memory runs out

  // "deflate", "zlib", "bz2", "lzw" or "none". At first, and after any other name, it is "ppmd", with which all calls
  // fail.
  void get_Algorithm(XString& out);
  void put_Algorithm(const XString& name);
  void get_Charset(XString& out);
  void put_Charset(const XString& name);
  int32_t get_DeflateLevel();
  void put_DeflateLevel(int32_t level);  // outside 0 to 9: 6
  void get_EncodingMode(XString& out);
  void put_EncodingMode(const XString& name);

  bool CompressBd(ClsBinData* data, ProgressEvent* events);  // these two replace the bytes
  bool DecompressBd(ClsBinData* data, ProgressEvent* events);
  bool CompressSb(ClsStringBuilder* in, ClsBinData* out, ProgressEvent* events);  // these two append
  bool DecompressSb(ClsBinData* in, ClsStringBuilder* out, ProgressEvent* events);
  bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  bool DecompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  bool CompressStream(ClsStream* stream, ProgressEvent* events);
  bool DecompressStream(ClsStream* stream, ProgressEvent* events);

  bool CompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  bool CompressBytesENC(const DataBuffer& in, XString& out, ProgressEvent* events);
  bool CompressString(const XString& in, DataBuffer& out, ProgressEvent* events);
  bool CompressStringENC(const XString& in, XString& out, ProgressEvent* events);
  bool DecompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  bool DecompressBytesENC(const XString& in, DataBuffer& out, ProgressEvent* events);
  bool DecompressString(const DataBuffer& in, XString& out, ProgressEvent* events);
  bool DecompressStringENC(const XString& in, XString& out, ProgressEvent* events);

  bool BeginCompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  bool BeginCompressBytesENC(const DataBuffer& in, XString& out, ProgressEvent* events);
  bool BeginCompressString(const XString& in, DataBuffer& out, ProgressEvent* events);
  bool BeginCompressStringENC(const XString& in, XString& out, ProgressEvent* events);
  bool BeginDecompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  bool BeginDecompressBytesENC(const XString& in, DataBuffer& out, ProgressEvent* events);
  bool BeginDecompressString(const DataBuffer& in, XString& out, ProgressEvent* events);
  bool BeginDecompressStringENC(const XString& in, XString& out, ProgressEvent* events);

  bool MoreCompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  bool MoreCompressBytesENC(const DataBuffer& in, XString& out, ProgressEvent* events);
  bool MoreCompressString(const XString& in, DataBuffer& out, ProgressEvent* events);
  bool MoreCompressStringENC(const XString& in, XString& out, ProgressEvent* events);
  bool MoreDecompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  bool MoreDecompressBytesENC(const XString& in, DataBuffer& out, ProgressEvent* events);
  bool MoreDecompressString(const DataBuffer& in, XString& out, ProgressEvent* events);
  bool MoreDecompressStringENC(const XString& in, XString& out, ProgressEvent* events);

  bool EndCompressBytes(DataBuffer& out, ProgressEvent* events);
  bool EndCompressBytesENC(XString& out, ProgressEvent* events);
  bool EndCompressString(DataBuffer& out, ProgressEvent* events);
  bool EndCompressStringENC(XString& out, ProgressEvent* events);
  bool EndDecompressBytes(DataBuffer& out, ProgressEvent* events);
  bool EndDecompressBytesENC(DataBuffer& out, ProgressEvent* events);
  bool EndDecompressString(XString& out, ProgressEvent* events);
  bool EndDecompressStringENC(XString& out, ProgressEvent* events);

 private:
  enum class Step : uint8_t { Whole, Begin, More, End };
  enum class Way : uint8_t { Compress, Decompress };

  ClsCompression();

  // Each side is a DataBuffer or an XString.
  template <class Plain, class Packed>
  bool compress(Step step, const Plain& in, Packed& out, ProgressEvent* events);
  template <class Packed, class Plain>
  bool decompress(Step step, const Packed& in, Plain& out, ProgressEvent* events);
  bool run(Way way, Step step, const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  bool dispatch(Way way, Step step, const DataBuffer& in, DataBuffer& out, _qxIoParams& io);
  bool rewrite(Way way, ClsBinData* data, ProgressEvent* events);
  bool runFiles(const char* method, Way way, const XString& inPath, const XString& outPath, ProgressEvent* events);
  bool runStream(const char* method, Way way, ClsStream* stream, ProgressEvent* events);
  bool pump(Way way, ClsStream& stream, _qxIoParams& io);

  bool stringToCharsetBytes(Step step, const XString& text, DataBuffer& out);
  bool charsetBytesToString(Step step, const DataBuffer& bytes, XString& out);
  bool isBase64() const;
  bool encodeStreamedBytes(Step step, const DataBuffer& bytes, XString& out);
  void decodeStreamedText(Step step, const XString& text, DataBuffer& out);

  TolvaneCompress m_compress;
  _clsEncode m_encoding;
  _qxCharset m_charset;
  // What one piece leaves for the next: less than a group of base64, and less than a character.
  DataBuffer m_carryBytes;
  std::string m_carryText;
  EncodingConvert m_conversionSettings;
  std::optional<EncodingStream> m_conversion;
};

}  // namespace tolvane
