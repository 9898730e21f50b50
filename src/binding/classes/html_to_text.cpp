#include "binding/frame/wrap.h"
#include "docs/html/cls_html_to_text.h"

namespace tolvane::binding {

struct JsHtmlToText : Bind<ClsHtmlToText> {
  static constexpr Row rows[] = {
      prop<&ClsHtmlToText::get_DecodeHtmlEntities, &ClsHtmlToText::put_DecodeHtmlEntities>("DecodeHtmlEntities"),
      prop<&ClsHtmlToText::get_RightMargin, &ClsHtmlToText::put_RightMargin>("RightMargin"),
      prop<&ClsHtmlToText::get_SuppressLinks, &ClsHtmlToText::put_SuppressLinks>("SuppressLinks"),
      method<&ClsHtmlToText::ReadFileToString>("ReadFileToString"),
      method<&ClsHtmlToText::ToText>("ToText"),
      method<&ClsHtmlToText::WriteStringToFile>("WriteStringToFile"),
  };
};
static const Register<JsHtmlToText> registration("HtmlToText");

}  // namespace tolvane::binding
