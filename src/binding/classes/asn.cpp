#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "pki/asn1/cls_asn.h"

namespace tolvane::binding {

struct JsAsn : Bind<ClsAsn> {
  static constexpr Row rows[] = {
      prop<&ClsAsn::get_BoolValue, &ClsAsn::put_BoolValue>("BoolValue"),
      prop<&ClsAsn::get_Constructed>("Constructed"),
      prop<&ClsAsn::get_ContentStr, &ClsAsn::put_ContentStr>("ContentStr"),
      prop<&ClsAsn::get_IntValue, &ClsAsn::put_IntValue>("IntValue"),
      prop<&ClsAsn::get_NumSubItems>("NumSubItems"),
      prop<&ClsAsn::get_Tag>("Tag"),
      prop<&ClsAsn::get_TagValue>("TagValue"),
      method<&ClsAsn::AppendBigInt>("AppendBigInt"),
      method<&ClsAsn::AppendBits>("AppendBits"),
      method<&ClsAsn::AppendBool>("AppendBool"),
      method<&ClsAsn::AppendContextConstructed>("AppendContextConstructed"),
      method<&ClsAsn::AppendContextPrimitive>("AppendContextPrimitive"),
      method<&ClsAsn::AppendInt>("AppendInt"),
      method<&ClsAsn::AppendNull>("AppendNull"),
      method<&ClsAsn::AppendOctets>("AppendOctets"),
      method<&ClsAsn::AppendOid>("AppendOid"),
      method<&ClsAsn::AppendSequence>("AppendSequence"),
      method<&ClsAsn::AppendSequence2>("AppendSequence2"),
      method<&ClsAsn::AppendSequenceR>("AppendSequenceR"),
      method<&ClsAsn::AppendSet>("AppendSet"),
      method<&ClsAsn::AppendSet2>("AppendSet2"),
      method<&ClsAsn::AppendSetR>("AppendSetR"),
      method<&ClsAsn::AppendString>("AppendString"),
      method<&ClsAsn::AppendTime>("AppendTime"),
      method<&ClsAsn::AsnToXml>("AsnToXml"),
      method<&ClsAsn::DeleteSubItem>("DeleteSubItem"),
      method<&ClsAsn::GetBinaryDer>("GetBinaryDer"),
      method<&ClsAsn::GetEncodedContent>("GetEncodedContent"),
      method<&ClsAsn::GetEncodedDer>("GetEncodedDer"),
      method<&ClsAsn::GetLastSubItem>("GetLastSubItem"),
      method<&ClsAsn::GetSubItem>("GetSubItem"),
      method<&ClsAsn::LoadAsnXml>("LoadAsnXml"),
      method<&ClsAsn::LoadBd>("LoadBd"),
      method<&ClsAsn::LoadBinary>("LoadBinary"),
      method<&ClsAsn::LoadBinaryFile>("LoadBinaryFile"),
      method<&ClsAsn::LoadEncoded>("LoadEncoded"),
      method<&ClsAsn::SetEncodedContent>("SetEncodedContent"),
      method<&ClsAsn::WriteBd>("WriteBd"),
      method<&ClsAsn::WriteBinaryDer>("WriteBinaryDer"),
  };
};
static const Register<JsAsn> registration("Asn");

}  // namespace tolvane::binding
