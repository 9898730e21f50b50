#include "binding/frame/wrap.h"
#include "core/call/cls_task.h"
#include "core/classes/cls_string_array.h"

namespace tolvane::binding {

struct JsStringArray : Bind<ClsStringArray> {
  static constexpr Row rows[] = {
      prop<&ClsStringArray::get_Count>("Count"),
      prop<&ClsStringArray::get_Crlf, &ClsStringArray::put_Crlf>("Crlf"),
      prop<&ClsStringArray::get_Length>("Length"),
      prop<&ClsStringArray::get_Trim, &ClsStringArray::put_Trim>("Trim"),
      prop<&ClsStringArray::get_Unique, &ClsStringArray::put_Unique>("Unique"),
      method<&ClsStringArray::append>("Append"),
      method<&ClsStringArray::AppendSerialized>("AppendSerialized"),
      call<&ClsStringArray::Clear>("Clear"),
      answer<&ClsStringArray::Contains>("Contains"),
      lookup<&ClsStringArray::Find>("Find"),
      lookup<&ClsStringArray::FindFirstMatch>("FindFirstMatch"),
      method<&ClsStringArray::GetString>("GetString"),
      method<&ClsStringArray::GetStringLen>("GetStringLen"),
      call<&ClsStringArray::InsertAt>("InsertAt"),
      method<&ClsStringArray::LastString>("LastString"),
      method<&ClsStringArray::LoadFromFile>("LoadFromFile"),
      method<&ClsStringArray::LoadFromFile2>("LoadFromFile2"),
      call<&ClsStringArray::LoadFromText>("LoadFromText"),
      loadTaskResult(),
      method<&ClsStringArray::Pop>("Pop"),
      call<&ClsStringArray::Prepend>("Prepend"),
      call<&ClsStringArray::Remove>("Remove"),
      answer<&ClsStringArray::RemoveAt>("RemoveAt"),
      call<&ClsStringArray::ReplaceAt>("ReplaceAt"),
      method<&ClsStringArray::SaveNthToFile>("SaveNthToFile"),
      method<&ClsStringArray::SaveToFile>("SaveToFile"),
      method<&ClsStringArray::SaveToFile2>("SaveToFile2"),
      method<&ClsStringArray::SaveToText>("SaveToText"),
      method<&ClsStringArray::Serialize>("Serialize"),
      call<&ClsStringArray::Sort>("Sort"),
      call<&ClsStringArray::SplitAndAppend>("SplitAndAppend"),
      call<&ClsStringArray::Subtract>("Subtract"),
      call<&ClsStringArray::Union>("Union"),
  };
};
static const Register<JsStringArray> registration("StringArray");

}  // namespace tolvane::binding
