#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "docs/html/cls_html_to_xml.h"

namespace tolvane::binding {

struct JsHtmlToXml : Bind<ClsHtmlToXml> {
  static constexpr Row rows[] = {
      prop<&ClsHtmlToXml::get_DropCustomTags, &ClsHtmlToXml::put_DropCustomTags>("DropCustomTags"),
      prop<&ClsHtmlToXml::get_Html, &ClsHtmlToXml::put_Html>("Html"),
      prop<&ClsHtmlToXml::get_Nbsp, &ClsHtmlToXml::put_Nbsp>("Nbsp"),
      prop<&ClsHtmlToXml::get_XmlCharset, &ClsHtmlToXml::put_XmlCharset>("XmlCharset"),
      method<&ClsHtmlToXml::ConvertFile>("ConvertFile"),
      call<&ClsHtmlToXml::DropTagType>("DropTagType"),
      call<&ClsHtmlToXml::DropTextFormattingTags>("DropTextFormattingTags"),
      method<&ClsHtmlToXml::ReadFile>("ReadFile"),
      method<&ClsHtmlToXml::ReadFileToString>("ReadFileToString"),
      method<&ClsHtmlToXml::SetHtmlBd>("SetHtmlBd"),
      call<&ClsHtmlToXml::SetHtmlBytes>("SetHtmlBytes"),
      method<&ClsHtmlToXml::SetHtmlFromFile>("SetHtmlFromFile"),
      method<&ClsHtmlToXml::ToXml>("ToXml"),
      method<&ClsHtmlToXml::ToXmlSb>("ToXmlSb"),
      call<&ClsHtmlToXml::UndropTagType>("UndropTagType"),
      call<&ClsHtmlToXml::UndropTextFormattingTags>("UndropTextFormattingTags"),
      method<&ClsHtmlToXml::WriteFile>("WriteFile"),
      method<&ClsHtmlToXml::WriteStringToFile>("WriteStringToFile"),
  };
};
static const Register<JsHtmlToXml> registration("HtmlToXml");

}  // namespace tolvane::binding
