/*
 * Makes ClsXmp available to scripts under the name Xmp. A constexpr table ties each script name to
 * a member function, and a static object registers the struct that holds the table during static
 * initialization. The templates behind the rows do the conversion and the calls, so a new method
 * needs only a row.
 */
#include "binding/frame/wrap.h"
#include "core/classes/cls_string_array.h"
#include "xml/cls_xml.h"
#include "xml/xmp/cls_xmp.h"

namespace tolvane::binding {

struct JsXmp : Bind<ClsXmp> {
  // Renaming a member breaks the build here, but nothing checks the string. The kind of row
  // differs by method: only GetSimpleInt is a lookup, and only the two NsMapping methods are a
  // call.
  static constexpr Row rows[] = {
      prop<&ClsXmp::get_NumEmbedded>("NumEmbedded"),
      prop<&ClsXmp::get_StructInnerDescrip, &ClsXmp::put_StructInnerDescrip>("StructInnerDescrip"),
      answer<&ClsXmp::AddArray>("AddArray"),
      call<&ClsXmp::AddNsMapping>("AddNsMapping"),
      answer<&ClsXmp::AddSimpleInt>("AddSimpleInt"),
      answer<&ClsXmp::AddSimpleStr>("AddSimpleStr"),
      answer<&ClsXmp::AddStructProp>("AddStructProp"),
      answer<&ClsXmp::Append>("Append"),
      method<&ClsXmp::GetArray>("GetArray"),
      method<&ClsXmp::GetEmbedded>("GetEmbedded"),
      method<&ClsXmp::GetProperty>("GetProperty"),
      lookup<&ClsXmp::GetSimpleInt>("GetSimpleInt"),
      method<&ClsXmp::GetSimpleStr>("GetSimpleStr"),
      method<&ClsXmp::GetStructPropNames>("GetStructPropNames"),
      method<&ClsXmp::GetStructValue>("GetStructValue"),
      answer<&ClsXmp::LoadAppFile>("LoadAppFile"),
      answer<&ClsXmp::LoadFromBuffer>("LoadFromBuffer"),
      method<&ClsXmp::NewXmp>("NewXmp"),
      method<&ClsXmp::RemoveAllEmbedded>("RemoveAllEmbedded"),
      answer<&ClsXmp::RemoveArray>("RemoveArray"),
      call<&ClsXmp::RemoveNsMapping>("RemoveNsMapping"),
      answer<&ClsXmp::RemoveSimple>("RemoveSimple"),
      answer<&ClsXmp::RemoveStruct>("RemoveStruct"),
      answer<&ClsXmp::RemoveStructProp>("RemoveStructProp"),
      answer<&ClsXmp::SaveAppFile>("SaveAppFile"),
      method<&ClsXmp::SaveToBuffer>("SaveToBuffer"),
  };
};
static const Register<JsXmp> registration("Xmp");

}  // namespace tolvane::binding
