#include "binding/frame/wrap.h"
#include "compress/cls_unix_compress.h"

namespace tolvane::binding {

struct JsUnixCompress : Bind<ClsUnixCompress> {
  static constexpr Row rows[] = {
      prop<&ClsUnixCompress::get_AbortCurrent, &ClsUnixCompress::put_AbortCurrent>("AbortCurrent"),
      prop<&ClsUnixCompress::get_HeartbeatMs, &ClsUnixCompress::put_HeartbeatMs>("HeartbeatMs"),
      method<&ClsUnixCompress::CompressFile>("CompressFile"),
      method<&ClsUnixCompress::CompressFileToMem>("CompressFileToMem"),
      method<&ClsUnixCompress::CompressMemory>("CompressMemory"),
      method<&ClsUnixCompress::CompressMemToFile>("CompressMemToFile"),
      method<&ClsUnixCompress::CompressString>("CompressString"),
      method<&ClsUnixCompress::CompressStringToFile>("CompressStringToFile"),
      method<&ClsUnixCompress::UncompressFile>("UncompressFile"),
      method<&ClsUnixCompress::UncompressFileToMem>("UncompressFileToMem"),
      method<&ClsUnixCompress::UncompressFileToString>("UncompressFileToString"),
      method<&ClsUnixCompress::UncompressMemory>("UncompressMemory"),
      method<&ClsUnixCompress::UncompressMemToFile>("UncompressMemToFile"),
      method<&ClsUnixCompress::UncompressString>("UncompressString"),
      method<&ClsUnixCompress::UnTarZ>("UnTarZ"),
  };
};
static const Register<JsUnixCompress> registration("UnixCompress");

}  // namespace tolvane::binding
