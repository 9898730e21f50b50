#include "binding/frame/wrap.h"
#include "core/classes/cls_string_builder.h"
#include "docs/json/cls_json_array.h"
#include "docs/json/cls_json_object.h"
#include "text/cls_date_time.h"
#include "text/cls_dt_obj.h"

namespace tolvane::binding {

struct JsJsonArray : Bind<ClsJsonArray> {
  static constexpr Row rows[] = {
      prop<&ClsJsonArray::get_EmitCompact, &ClsJsonArray::put_EmitCompact>("EmitCompact"),
      prop<&ClsJsonArray::get_EmitCrlf, &ClsJsonArray::put_EmitCrlf>("EmitCrlf"),
      prop<&ClsJsonArray::get_Size>("Size"),
      method<&ClsJsonArray::AddArrayAt>("AddArrayAt"),
      method<&ClsJsonArray::AddBoolAt>("AddBoolAt"),
      method<&ClsJsonArray::AddIntAt>("AddIntAt"),
      method<&ClsJsonArray::AddNullAt>("AddNullAt"),
      method<&ClsJsonArray::AddNumberAt>("AddNumberAt"),
      method<&ClsJsonArray::AddObjectAt>("AddObjectAt"),
      method<&ClsJsonArray::AddStringAt>("AddStringAt"),
      method<&ClsJsonArray::ArrayAt>("ArrayAt"),
      answer<&ClsJsonArray::BoolAt>("BoolAt"),
      call<&ClsJsonArray::Clear>("Clear"),
      method<&ClsJsonArray::DateAt>("DateAt"),
      method<&ClsJsonArray::DeleteAt>("DeleteAt"),
      method<&ClsJsonArray::DtAt>("DtAt"),
      method<&ClsJsonArray::Emit>("Emit"),
      method<&ClsJsonArray::EmitSb>("EmitSb"),
      lookup<&ClsJsonArray::FindObject>("FindObject"),
      lookup<&ClsJsonArray::FindString>("FindString"),
      method<&ClsJsonArray::IntAt>("IntAt"),
      answer<&ClsJsonArray::IsNullAt>("IsNullAt"),
      method<&ClsJsonArray::Load>("Load"),
      method<&ClsJsonArray::LoadSb>("LoadSb"),
      method<&ClsJsonArray::ObjectAt>("ObjectAt"),
      method<&ClsJsonArray::SetBoolAt>("SetBoolAt"),
      method<&ClsJsonArray::SetIntAt>("SetIntAt"),
      method<&ClsJsonArray::SetNullAt>("SetNullAt"),
      method<&ClsJsonArray::SetNumberAt>("SetNumberAt"),
      method<&ClsJsonArray::SetStringAt>("SetStringAt"),
      method<&ClsJsonArray::StringAt>("StringAt"),
      method<&ClsJsonArray::Swap>("Swap"),
      method<&ClsJsonArray::TypeAt>("TypeAt"),
  };
};
static const Register<JsJsonArray> registration("JsonArray");

}  // namespace tolvane::binding
