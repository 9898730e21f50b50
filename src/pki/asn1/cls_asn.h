// The public class Asn: a handle on one node of an ASN.1 tree. Several objects may stand in the same tree, and each
// sees what the others change. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/object/ref.h"
#include "pki/asn1/asn1.h"

namespace tolvane {

class ClsBinData;

class ClsAsn : public ClsBase {
 public:
  static ClsAsn* createNew();  // null when memory runs out

  // A setter gives an empty object a node of its type.
  bool get_BoolValue();
  void put_BoolValue(bool value);
  void get_ContentStr(XString& out);
  void put_ContentStr(const XString& text);
  int32_t get_IntValue();
  void put_IntValue(int32_t value);
  bool get_Constructed();
  int32_t get_NumSubItems();
  void get_Tag(XString& out);  // an empty object becomes a SEQUENCE
  int32_t get_TagValue();

  // An empty object becomes a SEQUENCE first. With "2" it moves to the new node; with "R" a new object stands there.
  bool AppendBigInt(const XString& encoded, const XString& encoding);
  bool AppendBits(const XString& encoded, const XString& encoding);
  bool AppendBool(bool value);
  bool AppendContextConstructed(int32_t tag);
  bool AppendContextPrimitive(int32_t tag, const XString& encoded, const XString& encoding);
  bool AppendInt(int32_t value);
  bool AppendNull();
  bool AppendOctets(const XString& encoded, const XString& encoding);
  bool AppendOid(const XString& oid);
  bool AppendSequence();
  bool AppendSequence2();
  ClsAsn* AppendSequenceR();
  bool AppendSet();
  bool AppendSet2();
  ClsAsn* AppendSetR();
  // The type is "utf8", "ia5", "printable", "t61", "visible", "numeric", "bmp" or "universal".
  bool AppendString(const XString& type, const XString& text);
  bool AppendTime(const XString& format, const XString& time);  // "utc", and "YYMMDDhhmmssZ" or "now"

  ClsAsn* GetSubItem(int32_t index);
  ClsAsn* GetLastSubItem();
  bool DeleteSubItem(int32_t index);
  bool GetEncodedContent(const XString& encoding, XString& out);  // of a BIT STRING only the bits
  bool SetEncodedContent(const XString& encoded, const XString& encoding);

  // After a load that failed the object is empty. What follows the first value is ignored.
  bool LoadAsnXml(const XString& text);
  bool LoadBd(ClsBinData* der);
  bool LoadBinary(const DataBuffer& der);
  bool LoadBinaryFile(const XString& path);
  bool LoadEncoded(const XString& encoded, const XString& encoding);

  bool AsnToXml(XString& out);
  bool GetBinaryDer(DataBuffer& out);
  bool GetEncodedDer(const XString& encoding, XString& out);
  bool WriteBd(ClsBinData* out);  // appends
  bool WriteBinaryDer(const XString& path);

  void releaseResources() override;

 private:
  static ClsAsn* createOn(Ref<Asn1> node);
  void setNode(Asn1* created) { m_node = Ref<Asn1>::adopt(created); }
  template <class Create>
  Ref<Asn1> append(const char* method, Create create);
  template <class Create>
  bool appendDecoded(const char* method, const XString& encoded, const XString& encoding, Create create);
  bool moveTo(Ref<Asn1> node);
  ClsAsn* subItem(const char* method, int32_t index, bool fromEnd);
  bool load(const DataBuffer& der, LogBase& log);
  bool encode(DataBuffer& out, LogBase& log);

  Ref<Asn1> m_node;
};

}  // namespace tolvane
