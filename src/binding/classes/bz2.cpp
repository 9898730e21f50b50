#include "binding/frame/wrap.h"
#include "compress/cls_bz2.h"

namespace tolvane::binding {

struct JsBz2 : Bind<ClsBz2> {
  static constexpr Row rows[] = {
      prop<&ClsBz2::get_AbortCurrent, &ClsBz2::put_AbortCurrent>("AbortCurrent"),
      prop<&ClsBz2::get_HeartbeatMs, &ClsBz2::put_HeartbeatMs>("HeartbeatMs"),
      method<&ClsBz2::CompressFile>("CompressFile"),
      method<&ClsBz2::CompressFileToMem>("CompressFileToMem"),
      method<&ClsBz2::CompressMemory>("CompressMemory"),
      method<&ClsBz2::CompressMemToFile>("CompressMemToFile"),
      method<&ClsBz2::UncompressFile>("UncompressFile"),
      method<&ClsBz2::UncompressFileToMem>("UncompressFileToMem"),
      method<&ClsBz2::UncompressMemory>("UncompressMemory"),
      method<&ClsBz2::UncompressMemToFile>("UncompressMemToFile"),
  };
};
static const Register<JsBz2> registration("Bz2");

}  // namespace tolvane::binding
