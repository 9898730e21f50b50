#include "binding/frame/stream_pump.h"
#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "io/cls_stream.h"

namespace tolvane::binding {

struct JsStream : Bind<ClsStream> {
  static constexpr Row rows[] = {
      prop<&ClsStream::get_AbortCurrent, &ClsStream::put_AbortCurrent>("AbortCurrent"),
      prop<&ClsStream::get_CanRead>("CanRead"),
      prop<&ClsStream::get_CanWrite>("CanWrite"),
      prop<&ClsStream::get_DataAvailable>("DataAvailable"),
      prop<&ClsStream::get_DefaultChunkSize, &ClsStream::put_DefaultChunkSize>("DefaultChunkSize"),
      prop<&ClsStream::get_EndOfStream>("EndOfStream"),
      prop<&ClsStream::get_IsWriteClosed>("IsWriteClosed"),
      prop<&ClsStream::get_Length, &ClsStream::put_Length>("Length"),
      prop<&ClsStream::get_Length32, &ClsStream::put_Length32>("Length32"),
      prop<&ClsStream::get_NumReceived>("NumReceived"),
      prop<&ClsStream::get_NumSent>("NumSent"),
      prop<&ClsStream::get_ReadFailReason>("ReadFailReason"),
      prop<&ClsStream::get_ReadTimeoutMs, &ClsStream::put_ReadTimeoutMs>("ReadTimeoutMs"),
      prop<&ClsStream::get_SinkFile, &ClsStream::put_SinkFile>("SinkFile"),
      prop<&ClsStream::get_SourceFile, &ClsStream::put_SourceFile>("SourceFile"),
      prop<&ClsStream::get_SourceFilePart, &ClsStream::put_SourceFilePart>("SourceFilePart"),
      prop<&ClsStream::get_SourceFilePartSize, &ClsStream::put_SourceFilePartSize>("SourceFilePartSize"),
      prop<&ClsStream::get_StringBom, &ClsStream::put_StringBom>("StringBom"),
      prop<&ClsStream::get_StringCharset, &ClsStream::put_StringCharset>("StringCharset"),
      prop<&ClsStream::get_WriteFailReason>("WriteFailReason"),
      prop<&ClsStream::get_WriteTimeoutMs, &ClsStream::put_WriteTimeoutMs>("WriteTimeoutMs"),
      method<&ClsStream::ReadBd>("ReadBd"),
      method<&ClsStream::ReadBytes>("ReadBytes"),
      method<&ClsStream::ReadBytesENC>("ReadBytesENC"),
      method<&ClsStream::ReadNBytes>("ReadNBytes"),
      method<&ClsStream::ReadNBytesENC>("ReadNBytesENC"),
      method<&ClsStream::ReadSb>("ReadSb"),
      method<&ClsStream::ReadString>("ReadString"),
      method<&ClsStream::ReadToCRLF>("ReadToCRLF"),
      method<&ClsStream::ReadUntilMatch>("ReadUntilMatch"),
      call<&ClsStream::Reset>("Reset"),
      pump<&ClsStream::RunStream>("RunStream"),
      method<&ClsStream::SetSinkStream>("SetSinkStream"),
      method<&ClsStream::SetSourceBytes>("SetSourceBytes"),
      method<&ClsStream::SetSourceStream>("SetSourceStream"),
      method<&ClsStream::SetSourceString>("SetSourceString"),
      method<&ClsStream::WriteBd>("WriteBd"),
      method<&ClsStream::WriteByte>("WriteByte"),
      method<&ClsStream::WriteBytes>("WriteBytes"),
      method<&ClsStream::WriteBytesENC>("WriteBytesENC"),
      method<&ClsStream::WriteClose>("WriteClose"),
      method<&ClsStream::WriteSb>("WriteSb"),
      method<&ClsStream::WriteString>("WriteString"),
  };
};
static const Register<JsStream> registration("Stream");

}  // namespace tolvane::binding
