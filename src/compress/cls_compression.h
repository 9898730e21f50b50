// The public class Compression: one algorithm, chosen by name, for bytes, text, files and streams, in one call or in
// pieces (Begin, any number of More, End). Any thread may call it.
//
// In the names of the methods, "String" says that the plain side is text in Charset, and "ENC" that the compressed
// side is text in EncodingMode.
#pragma once
#include <atomic>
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

/// Compresses and decompresses bytes, texts, files and streams, in one call or in pieces. Set `Algorithm` first. In
/// names, `String` means text in `Charset`, and `ENC` that the compressed side is encoded text.
class ClsCompression : public ClsBase {
 public:
  static ClsCompression* createNew();  // null when memory runs out

  /// `deflate`, as at first, `zlib`, `bz2`, `none` or, but not for streams and pieces, `lzw`. For gzip take the class
  /// `Gzip`.
  void get_Algorithm(XString& out);
  void put_Algorithm(const XString& name);
  /// The charset of texts.
  void get_Charset(XString& out);
  void put_Charset(const XString& name);
  /// From 0, no compression, to 9, the smallest; 6 at first. Calls in pieces and streams do not heed it.
  int32_t get_DeflateLevel();
  void put_DeflateLevel(int32_t level);  // outside 0 to 9: 6
  /// How compressed data looks as text: `base64`, as at first, `hex` and others.
  void get_EncodingMode(XString& out);
  void put_EncodingMode(const XString& name);

  /// Compresses the bytes of a `BinData`.
  bool CompressBd(ClsBinData* data, ProgressEvent* events);
  /// Decompresses the bytes of a `BinData`.
  bool DecompressBd(ClsBinData* data, ProgressEvent* events);
  /// Compresses the text of a `StringBuilder` and appends it to a `BinData`.
  bool CompressSb(ClsStringBuilder* in, ClsBinData* out, ProgressEvent* events);
  /// Decompresses a `BinData` and appends the text to a `StringBuilder`.
  bool DecompressSb(ClsBinData* in, ClsStringBuilder* out, ProgressEvent* events);
  /// Compresses a file.
  bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  /// Decompresses a file.
  bool DecompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  /// Compresses what a stream brings, into its sink.
  bool CompressStream(ClsStream* stream, ProgressEvent* events);
  /// Decompresses what a stream brings, into its sink.
  bool DecompressStream(ClsStream* stream, ProgressEvent* events);

  /// Compresses bytes.
  bool CompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  /// Compresses bytes and gives encoded text.
  bool CompressBytesENC(const DataBuffer& in, XString& out, ProgressEvent* events);
  /// Compresses a text and gives bytes.
  bool CompressString(const XString& in, DataBuffer& out, ProgressEvent* events);
  /// Compresses a text and gives encoded text.
  bool CompressStringENC(const XString& in, XString& out, ProgressEvent* events);
  /// Decompresses bytes.
  bool DecompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  /// Decompresses encoded text and gives bytes.
  bool DecompressBytesENC(const XString& in, DataBuffer& out, ProgressEvent* events);
  /// Decompresses bytes that hold a text.
  bool DecompressString(const DataBuffer& in, XString& out, ProgressEvent* events);
  /// Decompresses encoded text that holds a text.
  bool DecompressStringENC(const XString& in, XString& out, ProgressEvent* events);

  /// Compresses the first piece. Join all that this and the next calls give.
  bool BeginCompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  /// Compresses the first piece and gives encoded text.
  bool BeginCompressBytesENC(const DataBuffer& in, XString& out, ProgressEvent* events);
  /// Compresses the first piece of a text and gives bytes.
  bool BeginCompressString(const XString& in, DataBuffer& out, ProgressEvent* events);
  /// Compresses the first piece of a text and gives encoded text.
  bool BeginCompressStringENC(const XString& in, XString& out, ProgressEvent* events);
  /// Decompresses the first piece. Join all that this and the next calls give.
  bool BeginDecompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  /// Decompresses the first piece of encoded text and gives bytes.
  bool BeginDecompressBytesENC(const XString& in, DataBuffer& out, ProgressEvent* events);
  /// Decompresses the first piece of bytes that hold a text.
  bool BeginDecompressString(const DataBuffer& in, XString& out, ProgressEvent* events);
  /// Decompresses the first piece of encoded text that holds a text.
  bool BeginDecompressStringENC(const XString& in, XString& out, ProgressEvent* events);

  /// Compresses another piece.
  bool MoreCompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  /// Compresses another piece and gives encoded text.
  bool MoreCompressBytesENC(const DataBuffer& in, XString& out, ProgressEvent* events);
  /// Compresses another piece of a text and gives bytes.
  bool MoreCompressString(const XString& in, DataBuffer& out, ProgressEvent* events);
  /// Compresses another piece of a text and gives encoded text.
  bool MoreCompressStringENC(const XString& in, XString& out, ProgressEvent* events);
  /// Decompresses another piece.
  bool MoreDecompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  /// Decompresses another piece of encoded text and gives bytes.
  bool MoreDecompressBytesENC(const XString& in, DataBuffer& out, ProgressEvent* events);
  /// Decompresses another piece of bytes that hold a text.
  bool MoreDecompressString(const DataBuffer& in, XString& out, ProgressEvent* events);
  /// Decompresses another piece of encoded text that holds a text.
  bool MoreDecompressStringENC(const XString& in, XString& out, ProgressEvent* events);

  /// The rest of what was compressed.
  bool EndCompressBytes(DataBuffer& out, ProgressEvent* events);
  /// The rest of what was compressed, as encoded text.
  bool EndCompressBytesENC(XString& out, ProgressEvent* events);
  /// The rest of what was compressed, as bytes.
  bool EndCompressString(DataBuffer& out, ProgressEvent* events);
  /// The rest of what was compressed, as encoded text.
  bool EndCompressStringENC(XString& out, ProgressEvent* events);
  /// The rest of what was decompressed.
  bool EndDecompressBytes(DataBuffer& out, ProgressEvent* events);
  /// The rest of what was decompressed, as bytes.
  bool EndDecompressBytesENC(DataBuffer& out, ProgressEvent* events);
  /// The rest of what was decompressed, as text.
  bool EndDecompressString(XString& out, ProgressEvent* events);
  /// The rest of what was decompressed, as text.
  bool EndDecompressStringENC(XString& out, ProgressEvent* events);

  int64_t heapBytes() const override { return m_heapBytes; }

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
  bool dispatch(TolvaneCompress& coder, Way way, Step step, const DataBuffer& in, DataBuffer& out, _qxIoParams& io);
  bool rewrite(Way way, ClsBinData* data, ProgressEvent* events);
  bool runFiles(const char* method, Way way, const XString& inPath, const XString& outPath, ProgressEvent* events);
  bool runStream(const char* method, Way way, ClsStream* stream, ProgressEvent* events);
  bool pump(Way way, ClsStream& stream, _qxIoParams& io);

  bool stringToCharsetBytes(Step step, const XString& text, DataBuffer& out);
  bool charsetBytesToString(Step step, const DataBuffer& bytes, XString& out);
  bool encodeStreamedBytes(Step step, const DataBuffer& bytes, XString& out);
  Kept decodeStreamedText(Step step, const XString& text, DataBuffer& out);

  TolvaneCompress m_compress;
  _clsEncode m_encoding;
  _qxCharset m_charset;
  // What one piece leaves for the next: less than a group of base64 and less than a character, but for encodings that
  // take the whole.
  DataBuffer m_carryBytes;
  std::string m_carryText;
  EncodingConvert m_conversionSettings;
  std::optional<EncodingStream> m_conversion;
  std::atomic<int64_t> m_heapBytes{0};
};

}  // namespace tolvane
