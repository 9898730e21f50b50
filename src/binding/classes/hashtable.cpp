#include "binding/frame/wrap.h"
#include "core/classes/cls_hashtable.h"
#include "core/classes/cls_string_builder.h"
#include "core/classes/cls_string_table.h"

namespace tolvane::binding {

struct JsHashtable : Bind<ClsHashtable> {
  static constexpr Row rows[] = {
      method<&ClsHashtable::AddFromXmlSb>("AddFromXmlSb"),
      method<&ClsHashtable::AddInt>("AddInt"),
      method<&ClsHashtable::AddQueryParams>("AddQueryParams"),
      method<&ClsHashtable::AddStr>("AddStr"),
      call<&ClsHashtable::Clear>("Clear"),
      method<&ClsHashtable::ClearWithNewCapacity>("ClearWithNewCapacity"),
      answer<&ClsHashtable::Contains>("Contains"),
      answer<&ClsHashtable::ContainsIntKey>("ContainsIntKey"),
      method<&ClsHashtable::GetKeys>("GetKeys"),
      method<&ClsHashtable::LookupInt>("LookupInt"),
      method<&ClsHashtable::LookupStr>("LookupStr"),
      answer<&ClsHashtable::Remove>("Remove"),
      method<&ClsHashtable::ToXmlSb>("ToXmlSb"),
  };
};
static const Register<JsHashtable> registration("Hashtable", Log::Hidden);

}  // namespace tolvane::binding
