#include "binding/frame/wrap.h"
#include "compress/cls_gzip.h"
#include "core/classes/cls_bin_data.h"
#include "text/cls_date_time.h"

namespace tolvane::binding {

struct JsGzip : Bind<ClsGzip> {
  static constexpr Row rows[] = {
      prop<&ClsGzip::get_AbortCurrent, &ClsGzip::put_AbortCurrent>("AbortCurrent"),
      prop<&ClsGzip::get_Comment, &ClsGzip::put_Comment>("Comment"),
      prop<&ClsGzip::get_CompressionLevel, &ClsGzip::put_CompressionLevel>("CompressionLevel"),
      prop<&ClsGzip::get_ExtraData, &ClsGzip::put_ExtraData>("ExtraData"),
      prop<&ClsGzip::get_Filename, &ClsGzip::put_Filename>("Filename"),
      prop<&ClsGzip::get_HeartbeatMs, &ClsGzip::put_HeartbeatMs>("HeartbeatMs"),
      prop<&ClsGzip::get_LastModStr, &ClsGzip::put_LastModStr>("LastModStr"),
      prop<&ClsGzip::get_UseCurrentDate, &ClsGzip::put_UseCurrentDate>("UseCurrentDate"),
      method<&ClsGzip::CompressBd>("CompressBd"),
      method<&ClsGzip::CompressFile>("CompressFile"),
      method<&ClsGzip::CompressFile2>("CompressFile2"),
      method<&ClsGzip::CompressFileToMem>("CompressFileToMem"),
      method<&ClsGzip::CompressMemory>("CompressMemory"),
      method<&ClsGzip::CompressMemToFile>("CompressMemToFile"),
      method<&ClsGzip::CompressString>("CompressString"),
      method<&ClsGzip::CompressStringENC>("CompressStringENC"),
      method<&ClsGzip::CompressStringToFile>("CompressStringToFile"),
      method<&ClsGzip::Decode>("Decode"),
      method<&ClsGzip::DeflateStringENC>("DeflateStringENC"),
      method<&ClsGzip::Encode>("Encode"),
      answer<&ClsGzip::ExamineFile>("ExamineFile"),
      answer<&ClsGzip::ExamineMemory>("ExamineMemory"),
      method<&ClsGzip::GetDt>("GetDt"),
      method<&ClsGzip::InflateStringENC>("InflateStringENC"),
      method<&ClsGzip::ReadFile>("ReadFile"),
      method<&ClsGzip::SetDt>("SetDt"),
      method<&ClsGzip::UncompressBd>("UncompressBd"),
      method<&ClsGzip::UncompressFile>("UncompressFile"),
      method<&ClsGzip::UncompressFileToMem>("UncompressFileToMem"),
      method<&ClsGzip::UncompressFileToString>("UncompressFileToString"),
      method<&ClsGzip::UncompressMemory>("UncompressMemory"),
      method<&ClsGzip::UncompressMemToFile>("UncompressMemToFile"),
      method<&ClsGzip::UncompressString>("UncompressString"),
      method<&ClsGzip::UncompressStringENC>("UncompressStringENC"),
      method<&ClsGzip::UnTarGz>("UnTarGz"),
      method<&ClsGzip::WriteFile>("WriteFile"),
      method<&ClsGzip::XfdlToXml>("XfdlToXml"),
  };
};
static const Register<JsGzip> registration("Gzip");

}  // namespace tolvane::binding
