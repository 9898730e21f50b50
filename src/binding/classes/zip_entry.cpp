/*
 * Makes ClsZipEntry available to scripts under the name ZipEntry. The table lists the properties
 * first, as getters with or without a setter, and then the methods, each bound by its member
 * pointer at compile time. A static object registers the struct during static initialization. A
 * class that a listed method takes by pointer has to be complete here, because the argument
 * converter casts down to it from ClsBase.
 */
#include "archive/zip/cls_zip_entry.h"
#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "io/cls_stream.h"
#include "text/cls_date_time.h"

namespace tolvane::binding {

struct JsZipEntry : Bind<ClsZipEntry> {
  // A prop row with one accessor names no setter, as for Crc, EntryID and both pairs of lengths;
  // one with two names the setter second. SetDt is the only call row, the other functions are
  // method rows.
  static constexpr Row rows[] = {
      prop<&ClsZipEntry::get_Comment, &ClsZipEntry::put_Comment>("Comment"),
      prop<&ClsZipEntry::get_CompressedLength>("CompressedLength"),
      prop<&ClsZipEntry::get_CompressedLength64>("CompressedLength64"),
      prop<&ClsZipEntry::get_CompressionLevel, &ClsZipEntry::put_CompressionLevel>("CompressionLevel"),
      prop<&ClsZipEntry::get_CompressionMethod, &ClsZipEntry::put_CompressionMethod>("CompressionMethod"),
      prop<&ClsZipEntry::get_Crc>("Crc"),
      prop<&ClsZipEntry::get_EncryptionKeyLen>("EncryptionKeyLen"),
      prop<&ClsZipEntry::get_EntryID>("EntryID"),
      prop<&ClsZipEntry::get_EntryType>("EntryType"),
      prop<&ClsZipEntry::get_FileDateTimeStr, &ClsZipEntry::put_FileDateTimeStr>("FileDateTimeStr"),
      prop<&ClsZipEntry::get_FileName, &ClsZipEntry::put_FileName>("FileName"),
      prop<&ClsZipEntry::get_FileNameHex>("FileNameHex"),
      prop<&ClsZipEntry::get_HeartbeatMs, &ClsZipEntry::put_HeartbeatMs>("HeartbeatMs"),
      prop<&ClsZipEntry::get_IsAesEncrypted>("IsAesEncrypted"),
      prop<&ClsZipEntry::get_IsDirectory>("IsDirectory"),
      prop<&ClsZipEntry::get_TextFlag, &ClsZipEntry::put_TextFlag>("TextFlag"),
      prop<&ClsZipEntry::get_UncompressedLength>("UncompressedLength"),
      prop<&ClsZipEntry::get_UncompressedLength64>("UncompressedLength64"),
      method<&ClsZipEntry::AppendData>("AppendData"),
      method<&ClsZipEntry::AppendString>("AppendString"),
      method<&ClsZipEntry::Copy>("Copy"),
      method<&ClsZipEntry::CopyToBase64>("CopyToBase64"),
      method<&ClsZipEntry::CopyToHex>("CopyToHex"),
      method<&ClsZipEntry::Extract>("Extract"),
      method<&ClsZipEntry::ExtractInto>("ExtractInto"),
      method<&ClsZipEntry::GetDt>("GetDt"),
      method<&ClsZipEntry::Inflate>("Inflate"),
      method<&ClsZipEntry::NextEntry>("NextEntry"),
      method<&ClsZipEntry::NextMatchingEntry>("NextMatchingEntry"),
      method<&ClsZipEntry::ReplaceData>("ReplaceData"),
      method<&ClsZipEntry::ReplaceString>("ReplaceString"),
      call<&ClsZipEntry::SetDt>("SetDt"),
      method<&ClsZipEntry::UnzipToBd>("UnzipToBd"),
      method<&ClsZipEntry::UnzipToSb>("UnzipToSb"),
      method<&ClsZipEntry::UnzipToStream>("UnzipToStream"),
      method<&ClsZipEntry::UnzipToString>("UnzipToString"),
  };
};
// Internal linkage lets each class file in this namespace have its own object called registration.
static const Register<JsZipEntry> registration("ZipEntry");

}  // namespace tolvane::binding
