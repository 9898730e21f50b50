#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"

namespace tolvane::binding {

static bool getAsString(ClsStringBuilder& sb, LentText& out) {
  sb.withText([&](const XString& text) { out.set(text.view()); });
  return true;
}

struct JsStringBuilder : Bind<ClsStringBuilder> {
  static constexpr Row rows[] = {
      prop<&ClsStringBuilder::get_IntValue, &ClsStringBuilder::put_IntValue>("IntValue"),
      prop<&ClsStringBuilder::get_IsBase64>("IsBase64"),
      prop<&ClsStringBuilder::get_Length>("Length"),
      method<&ClsStringBuilder::appendUtf8>("Append"),
      method<&ClsStringBuilder::AppendBd>("AppendBd"),
      method<&ClsStringBuilder::AppendEncoded>("AppendEncoded"),
      method<&ClsStringBuilder::AppendInt>("AppendInt"),
      method<&ClsStringBuilder::AppendInt64>("AppendInt64"),
      method<&ClsStringBuilder::AppendLine>("AppendLine"),
      method<&ClsStringBuilder::AppendSb>("AppendSb"),
      call<&ClsStringBuilder::Clear>("Clear"),
      answer<&ClsStringBuilder::Contains>("Contains"),
      answer<&ClsStringBuilder::ContainsWord>("ContainsWord"),
      answer<&ClsStringBuilder::ContentsEqual>("ContentsEqual"),
      answer<&ClsStringBuilder::ContentsEqualSb>("ContentsEqualSb"),
      method<&ClsStringBuilder::Decode>("Decode"),
      method<&ClsStringBuilder::Encode>("Encode"),
      answer<&ClsStringBuilder::EndsWith>("EndsWith"),
      method<&ClsStringBuilder::EntityDecode>("EntityDecode"),
      method<&ClsStringBuilder::GetAfterBetween>("GetAfterBetween"),
      method<&ClsStringBuilder::GetAfterFinal>("GetAfterFinal"),
      method<getAsString>("GetAsString"),
      method<&ClsStringBuilder::GetBefore>("GetBefore"),
      method<&ClsStringBuilder::GetBetween>("GetBetween"),
      method<&ClsStringBuilder::GetDecoded>("GetDecoded"),
      method<&ClsStringBuilder::GetEncoded>("GetEncoded"),
      method<&ClsStringBuilder::GetNth>("GetNth"),
      method<&ClsStringBuilder::LastNLines>("LastNLines"),
      method<&ClsStringBuilder::LoadFile>("LoadFile"),
      method<&ClsStringBuilder::Prepend>("Prepend"),
      method<&ClsStringBuilder::PunyDecode>("PunyDecode"),
      method<&ClsStringBuilder::PunyEncode>("PunyEncode"),
      method<&ClsStringBuilder::RemoveAfterFinal>("RemoveAfterFinal"),
      method<&ClsStringBuilder::RemoveBefore>("RemoveBefore"),
      method<&ClsStringBuilder::Replace>("Replace"),
      method<&ClsStringBuilder::ReplaceAfterFinal>("ReplaceAfterFinal"),
      method<&ClsStringBuilder::ReplaceAllBetween>("ReplaceAllBetween"),
      method<&ClsStringBuilder::ReplaceBetween>("ReplaceBetween"),
      method<&ClsStringBuilder::ReplaceFirst>("ReplaceFirst"),
      method<&ClsStringBuilder::ReplaceI>("ReplaceI"),
      method<&ClsStringBuilder::ReplaceWord>("ReplaceWord"),
      call<&ClsStringBuilder::SecureClear>("SecureClear"),
      method<&ClsStringBuilder::SetNth>("SetNth"),
      method<&ClsStringBuilder::setUtf8>("SetString"),
      answer<&ClsStringBuilder::StartsWith>("StartsWith"),
      method<&ClsStringBuilder::ToCRLF>("ToCRLF"),
      method<&ClsStringBuilder::ToLF>("ToLF"),
      method<&ClsStringBuilder::ToLowercase>("ToLowercase"),
      method<&ClsStringBuilder::ToUppercase>("ToUppercase"),
      method<&ClsStringBuilder::Trim>("Trim"),
      method<&ClsStringBuilder::TrimInsideSpaces>("TrimInsideSpaces"),
      method<&ClsStringBuilder::WriteFile>("WriteFile"),
      method<&ClsStringBuilder::WriteFileIfModified>("WriteFileIfModified"),
  };
};
static const Register<JsStringBuilder> registration("StringBuilder", Log::Hidden);

}  // namespace tolvane::binding
