/*
 * Makes ClsZipCrc available to scripts as ZipCrc, through a constexpr table of names and member
 * functions that a static object registers at load time; BeginStream and MoreData are call rows,
 * the others method rows.
 */
#include "archive/zip/cls_zip_crc.h"
#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"

namespace tolvane::binding {

struct JsZipCrc : Bind<ClsZipCrc> {
  static constexpr Row rows[] = {
      call<&ClsZipCrc::BeginStream>("BeginStream"), method<&ClsZipCrc::CalculateCrc>("CalculateCrc"),
      method<&ClsZipCrc::CrcBd>("CrcBd"),           method<&ClsZipCrc::CrcSb>("CrcSb"),
      method<&ClsZipCrc::CrcString>("CrcString"),   method<&ClsZipCrc::EndStream>("EndStream"),
      method<&ClsZipCrc::FileCrc>("FileCrc"),       call<&ClsZipCrc::MoreData>("MoreData"),
      method<&ClsZipCrc::ToHex>("ToHex"),
  };
};
static const Register<JsZipCrc> registration("ZipCrc");

}  // namespace tolvane::binding
