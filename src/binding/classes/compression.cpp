#include "binding/frame/stream_pump.h"
#include "binding/frame/wrap.h"
#include "compress/cls_compression.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "io/cls_stream.h"

namespace tolvane::binding {

struct JsCompression : Bind<ClsCompression> {
  static constexpr Row rows[] = {
      prop<&ClsCompression::get_Algorithm, &ClsCompression::put_Algorithm>("Algorithm"),
      prop<&ClsCompression::get_Charset, &ClsCompression::put_Charset>("Charset"),
      prop<&ClsCompression::get_DeflateLevel, &ClsCompression::put_DeflateLevel>("DeflateLevel"),
      prop<&ClsCompression::get_EncodingMode, &ClsCompression::put_EncodingMode>("EncodingMode"),
      prop<&ClsCompression::get_HeartbeatMs, &ClsCompression::put_HeartbeatMs>("HeartbeatMs"),
      method<&ClsCompression::BeginCompressBytes>("BeginCompressBytes"),
      method<&ClsCompression::BeginCompressBytesENC>("BeginCompressBytesENC"),
      method<&ClsCompression::BeginCompressString>("BeginCompressString"),
      method<&ClsCompression::BeginCompressStringENC>("BeginCompressStringENC"),
      method<&ClsCompression::BeginDecompressBytes>("BeginDecompressBytes"),
      method<&ClsCompression::BeginDecompressBytesENC>("BeginDecompressBytesENC"),
      method<&ClsCompression::BeginDecompressString>("BeginDecompressString"),
      method<&ClsCompression::BeginDecompressStringENC>("BeginDecompressStringENC"),
      method<&ClsCompression::CompressBd>("CompressBd"),
      method<&ClsCompression::CompressBytes>("CompressBytes"),
      method<&ClsCompression::CompressBytesENC>("CompressBytesENC"),
      method<&ClsCompression::CompressFile>("CompressFile"),
      method<&ClsCompression::CompressSb>("CompressSb"),
      pump<&ClsCompression::CompressStream>("CompressStream"),
      method<&ClsCompression::CompressString>("CompressString"),
      method<&ClsCompression::CompressStringENC>("CompressStringENC"),
      method<&ClsCompression::DecompressBd>("DecompressBd"),
      method<&ClsCompression::DecompressBytes>("DecompressBytes"),
      method<&ClsCompression::DecompressBytesENC>("DecompressBytesENC"),
      method<&ClsCompression::DecompressFile>("DecompressFile"),
      method<&ClsCompression::DecompressSb>("DecompressSb"),
      pump<&ClsCompression::DecompressStream>("DecompressStream"),
      method<&ClsCompression::DecompressString>("DecompressString"),
      method<&ClsCompression::DecompressStringENC>("DecompressStringENC"),
      method<&ClsCompression::EndCompressBytes>("EndCompressBytes"),
      method<&ClsCompression::EndCompressBytesENC>("EndCompressBytesENC"),
      method<&ClsCompression::EndCompressString>("EndCompressString"),
      method<&ClsCompression::EndCompressStringENC>("EndCompressStringENC"),
      method<&ClsCompression::EndDecompressBytes>("EndDecompressBytes"),
      method<&ClsCompression::EndDecompressBytesENC>("EndDecompressBytesENC"),
      method<&ClsCompression::EndDecompressString>("EndDecompressString"),
      method<&ClsCompression::EndDecompressStringENC>("EndDecompressStringENC"),
      method<&ClsCompression::MoreCompressBytes>("MoreCompressBytes"),
      method<&ClsCompression::MoreCompressBytesENC>("MoreCompressBytesENC"),
      method<&ClsCompression::MoreCompressString>("MoreCompressString"),
      method<&ClsCompression::MoreCompressStringENC>("MoreCompressStringENC"),
      method<&ClsCompression::MoreDecompressBytes>("MoreDecompressBytes"),
      method<&ClsCompression::MoreDecompressBytesENC>("MoreDecompressBytesENC"),
      method<&ClsCompression::MoreDecompressString>("MoreDecompressString"),
      method<&ClsCompression::MoreDecompressStringENC>("MoreDecompressStringENC"),
  };
};
static const Register<JsCompression> registration("Compression");

}  // namespace tolvane::binding
