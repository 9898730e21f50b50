#include "binding/frame/wrap.h"
#include "http/feeds/cls_atom.h"
#include "text/cls_date_time.h"

namespace tolvane::binding {

struct JsAtom : Bind<ClsAtom> {
  static constexpr Row rows[] = {
      prop<&ClsAtom::get_AbortCurrent>("AbortCurrent"),
      prop<&ClsAtom::get_NumEntries>("NumEntries"),
      lookup<&ClsAtom::AddElement>("AddElement"),
      lookup<&ClsAtom::AddElementDateStr>("AddElementDateStr"),
      lookup<&ClsAtom::AddElementDt>("AddElementDt"),
      lookup<&ClsAtom::AddElementHtml>("AddElementHtml"),
      lookup<&ClsAtom::AddElementXHtml>("AddElementXHtml"),
      lookup<&ClsAtom::AddElementXml>("AddElementXml"),
      call<&ClsAtom::AddEntry>("AddEntry"),
      call<&ClsAtom::AddLink>("AddLink"),
      call<&ClsAtom::AddPerson>("AddPerson"),
      call<&ClsAtom::DeleteElement>("DeleteElement"),
      call<&ClsAtom::DeleteElementAttr>("DeleteElementAttr"),
      call<&ClsAtom::DeletePerson>("DeletePerson"),
      method<&ClsAtom::DownloadAtom>("DownloadAtom"),
      method<&ClsAtom::GetElement>("GetElement"),
      method<&ClsAtom::GetElementAttr>("GetElementAttr"),
      method<&ClsAtom::GetElementCount>("GetElementCount"),
      method<&ClsAtom::GetElementDateStr>("GetElementDateStr"),
      method<&ClsAtom::GetElementDt>("GetElementDt"),
      method<&ClsAtom::GetEntry>("GetEntry"),
      method<&ClsAtom::GetLinkHref>("GetLinkHref"),
      method<&ClsAtom::GetPersonInfo>("GetPersonInfo"),
      method<&ClsAtom::GetTopAttr>("GetTopAttr"),
      answer<&ClsAtom::HasElement>("HasElement"),
      method<&ClsAtom::LoadXml>("LoadXml"),
      call<&ClsAtom::NewEntry>("NewEntry"),
      call<&ClsAtom::NewFeed>("NewFeed"),
      call<&ClsAtom::SetElementAttr>("SetElementAttr"),
      call<&ClsAtom::SetTopAttr>("SetTopAttr"),
      method<&ClsAtom::ToXmlString>("ToXmlString"),
      call<&ClsAtom::UpdateElement>("UpdateElement"),
      call<&ClsAtom::UpdateElementDateStr>("UpdateElementDateStr"),
      call<&ClsAtom::UpdateElementDt>("UpdateElementDt"),
      call<&ClsAtom::UpdateElementHtml>("UpdateElementHtml"),
      call<&ClsAtom::UpdateElementXHtml>("UpdateElementXHtml"),
      call<&ClsAtom::UpdateElementXml>("UpdateElementXml"),
      call<&ClsAtom::UpdatePerson>("UpdatePerson"),
  };
};
static const Register<JsAtom> registration("Atom");

}  // namespace tolvane::binding
