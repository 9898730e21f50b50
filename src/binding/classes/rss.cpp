#include "binding/frame/wrap.h"
#include "http/feeds/cls_rss.h"

namespace tolvane::binding {

struct JsRss : Bind<ClsRss> {
  static constexpr Row rows[] = {
      prop<&ClsRss::get_NumChannels>("NumChannels"),
      prop<&ClsRss::get_NumItems>("NumItems"),
      method<&ClsRss::AddNewChannel>("AddNewChannel"),
      method<&ClsRss::AddNewImage>("AddNewImage"),
      method<&ClsRss::AddNewItem>("AddNewItem"),
      method<&ClsRss::DownloadRss>("DownloadRss"),
      method<&ClsRss::GetAttr>("GetAttr"),
      method<&ClsRss::GetChannel>("GetChannel"),
      method<&ClsRss::GetCount>("GetCount"),
      method<&ClsRss::GetDateStr>("GetDateStr"),
      method<&ClsRss::GetImage>("GetImage"),
      method<&ClsRss::GetInt>("GetInt"),
      method<&ClsRss::GetItem>("GetItem"),
      method<&ClsRss::GetString>("GetString"),
      method<&ClsRss::LoadRssFile>("LoadRssFile"),
      method<&ClsRss::LoadRssString>("LoadRssString"),
      method<&ClsRss::MGetAttr>("MGetAttr"),
      method<&ClsRss::MGetString>("MGetString"),
      method<&ClsRss::MSetAttr>("MSetAttr"),
      method<&ClsRss::MSetString>("MSetString"),
      call<&ClsRss::NewRss>("NewRss"),
      call<&ClsRss::Remove>("Remove"),
      call<&ClsRss::SetAttr>("SetAttr"),
      call<&ClsRss::SetDateNow>("SetDateNow"),
      call<&ClsRss::SetDateStr>("SetDateStr"),
      call<&ClsRss::SetInt>("SetInt"),
      call<&ClsRss::SetString>("SetString"),
      method<&ClsRss::ToXmlString>("ToXmlString"),
  };
};
static const Register<JsRss> registration("Rss");

}  // namespace tolvane::binding
