#include "binding/frame/wrap.h"
#include "core/classes/cls_string_builder.h"
#include "core/classes/cls_string_table.h"

namespace tolvane::binding {

struct JsStringTable : Bind<ClsStringTable> {
  static constexpr Row rows[] = {
      prop<&ClsStringTable::get_Count>("Count"),
      method<&ClsStringTable::Append>("Append"),
      method<&ClsStringTable::AppendFromFile>("AppendFromFile"),
      method<&ClsStringTable::AppendFromSb>("AppendFromSb"),
      call<&ClsStringTable::Clear>("Clear"),
      lookup<&ClsStringTable::FindSubstring>("FindSubstring"),
      method<&ClsStringTable::IntAt>("IntAt"),
      method<&ClsStringTable::SaveToFile>("SaveToFile"),
      method<&ClsStringTable::SplitAndAppend>("SplitAndAppend"),
      method<&ClsStringTable::StringAt>("StringAt"),
  };
};
static const Register<JsStringTable> registration("StringTable");

}  // namespace tolvane::binding
