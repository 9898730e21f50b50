#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"

namespace tolvane::binding {

struct JsBinData : Bind<ClsBinData> {
  static constexpr Row rows[] = {
      prop<&ClsBinData::get_NumBytes>("NumBytes"),
      method<&ClsBinData::AppendBd>("AppendBd"),
      method<&ClsBinData::AppendBinary>("AppendBinary"),
      method<&ClsBinData::AppendBom>("AppendBom"),
      method<&ClsBinData::AppendByte>("AppendByte"),
      method<&ClsBinData::AppendEncoded>("AppendEncoded"),
      method<&ClsBinData::AppendEncodedSb>("AppendEncodedSb"),
      method<&ClsBinData::AppendInt2>("AppendInt2"),
      method<&ClsBinData::AppendInt4>("AppendInt4"),
      method<&ClsBinData::AppendSb>("AppendSb"),
      method<&ClsBinData::AppendString>("AppendString"),
      method<&ClsBinData::Clear>("Clear"),
      answer<&ClsBinData::ContentsEqual>("ContentsEqual"),
      method<&ClsBinData::GetBinary>("GetBinary"),
      method<&ClsBinData::GetBinaryChunk>("GetBinaryChunk"),
      method<&ClsBinData::GetEncoded>("GetEncoded"),
      method<&ClsBinData::GetEncodedChunk>("GetEncodedChunk"),
      method<&ClsBinData::GetEncodedSb>("GetEncodedSb"),
      method<&ClsBinData::GetString>("GetString"),
      method<&ClsBinData::LoadBinary>("LoadBinary"),
      method<&ClsBinData::LoadEncoded>("LoadEncoded"),
      method<&ClsBinData::LoadFile>("LoadFile"),
      answer<&ClsBinData::RemoveChunk>("RemoveChunk"),
      method<&ClsBinData::SecureClear>("SecureClear"),
      method<&ClsBinData::WriteFile>("WriteFile"),
  };
};
static const Register<JsBinData> registration("BinData", Log::Hidden);

}  // namespace tolvane::binding
