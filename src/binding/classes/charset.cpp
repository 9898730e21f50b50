#include "binding/frame/wrap.h"
#include "text/cls_charset.h"

namespace tolvane::binding {

struct JsCharset : Bind<ClsCharset> {
  static constexpr Row rows[] = {
      prop<&ClsCharset::get_AltToCharset, &ClsCharset::put_AltToCharset>("AltToCharset"),
      prop<&ClsCharset::get_ErrorAction, &ClsCharset::put_ErrorAction>("ErrorAction"),
      prop<&ClsCharset::get_FromCharset, &ClsCharset::put_FromCharset>("FromCharset"),
      prop<&ClsCharset::get_LastInputAsHex>("LastInputAsHex"),
      prop<&ClsCharset::get_LastInputAsQP>("LastInputAsQP"),
      prop<&ClsCharset::get_LastOutputAsHex>("LastOutputAsHex"),
      prop<&ClsCharset::get_LastOutputAsQP>("LastOutputAsQP"),
      prop<&ClsCharset::get_SaveLast, &ClsCharset::put_SaveLast>("SaveLast"),
      prop<&ClsCharset::get_ToCharset, &ClsCharset::put_ToCharset>("ToCharset"),
      method<&ClsCharset::CharsetToCodePage>("CharsetToCodePage"),
      method<&ClsCharset::CodePageToCharset>("CodePageToCharset"),
      method<&ClsCharset::ConvertData>("ConvertData"),
      method<&ClsCharset::ConvertFile>("ConvertFile"),
      method<&ClsCharset::ConvertFileNoPreamble>("ConvertFileNoPreamble"),
      method<&ClsCharset::ConvertFromUnicode>("ConvertFromUnicode"),
      method<&ClsCharset::ConvertFromUtf16>("ConvertFromUtf16"),
      method<&ClsCharset::ConvertHtml>("ConvertHtml"),
      method<&ClsCharset::ConvertHtmlFile>("ConvertHtmlFile"),
      method<&ClsCharset::ConvertToUnicode>("ConvertToUnicode"),
      method<&ClsCharset::ConvertToUtf16>("ConvertToUtf16"),
      method<&ClsCharset::EntityEncodeDec>("EntityEncodeDec"),
      method<&ClsCharset::EntityEncodeHex>("EntityEncodeHex"),
      method<&ClsCharset::GetHtmlCharset>("GetHtmlCharset"),
      method<&ClsCharset::GetHtmlFileCharset>("GetHtmlFileCharset"),
      method<&ClsCharset::HtmlDecodeToStr>("HtmlDecodeToStr"),
      method<&ClsCharset::HtmlEntityDecode>("HtmlEntityDecode"),
      method<&ClsCharset::HtmlEntityDecodeFile>("HtmlEntityDecodeFile"),
      method<&ClsCharset::LowerCase>("LowerCase"),
      method<&ClsCharset::ReadFile>("ReadFile"),
      method<&ClsCharset::ReadFileToString>("ReadFileToString"),
      call<&ClsCharset::SetErrorBytes>("SetErrorBytes"),
      call<&ClsCharset::SetErrorString>("SetErrorString"),
      method<&ClsCharset::UpperCase>("UpperCase"),
      method<&ClsCharset::UrlDecodeStr>("UrlDecodeStr"),
      answer<&ClsCharset::VerifyData>("VerifyData"),
      answer<&ClsCharset::VerifyFile>("VerifyFile"),
      method<&ClsCharset::WriteFile>("WriteFile"),
      method<&ClsCharset::WriteStringToFile>("WriteStringToFile"),
  };
};
static const Register<JsCharset> registration("Charset");

}  // namespace tolvane::binding
