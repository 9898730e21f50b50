// The public class Asn: a handle on one node of an ASN.1 tree. Several objects may stand in the same tree, and each
// sees what the others change. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/object/ref.h"
#include "pki/asn1/asn1.h"

namespace tolvane {

class ClsBinData;

/// A value in ASN.1, the form of keys and certificates, with the values in it.
class ClsAsn : public ClsBase {
 public:
  static ClsAsn* createNew();  // null when memory runs out

  // A setter gives an empty object a node of its type.
  /// The value of a BOOLEAN.
  bool get_BoolValue();
  void put_BoolValue(bool value);
  /// The content as text.
  void get_ContentStr(XString& out);
  void put_ContentStr(const XString& text);
  /// The value of an INTEGER.
  int64_t get_IntValue();
  void put_IntValue(int64_t value);
  /// Whether other values can be in it.
  bool get_Constructed();
  /// How many values are in it.
  int32_t get_NumSubItems();
  /// The type, such as `sequence` or `octets`.
  void get_Tag(XString& out);
  /// The type as a number.
  int32_t get_TagValue();

  /// Appends an INTEGER from its bytes as encoded text.
  bool AppendBigInt(const XString& encoded, const XString& encoding);
  /// Appends a BIT STRING from encoded text.
  bool AppendBits(const XString& encoded, const XString& encoding);
  /// Appends a BOOLEAN.
  bool AppendBool(bool value);
  /// Appends an empty value with a tag of its own, to be filled.
  bool AppendContextConstructed(int32_t tag);
  /// Appends a value with a tag of its own, from encoded text.
  bool AppendContextPrimitive(int32_t tag, const XString& encoded, const XString& encoding);
  /// Appends an INTEGER.
  bool AppendInt(int64_t value);
  /// Appends a NULL.
  bool AppendNull();
  /// Appends an OCTET STRING from encoded text.
  bool AppendOctets(const XString& encoded, const XString& encoding);
  /// Appends an OBJECT IDENTIFIER, such as `2.5.4.3`.
  bool AppendOid(const XString& oid);
  /// Appends an empty SEQUENCE.
  bool AppendSequence();
  /// Appends an empty SEQUENCE, and moves this object there.
  bool AppendSequence2();
  /// Appends an empty SEQUENCE and gives it.
  ClsAsn* AppendSequenceR();
  /// Appends an empty SET.
  bool AppendSet();
  /// Appends an empty SET, and moves this object there.
  bool AppendSet2();
  /// Appends an empty SET and gives it.
  ClsAsn* AppendSetR();
  /// Appends a text of the type `utf8`, `ia5`, `printable`, `t61`, `visible`, `numeric`, `bmp` or `universal`.
  bool AppendString(const XString& type, const XString& text);
  /// Appends a time: the format is `utc`, and the time `YYMMDDhhmmssZ` or `now`.
  bool AppendTime(const XString& format, const XString& time);

  /// A value in it by its index.
  ClsAsn* GetSubItem(int32_t index);
  /// The last value in it.
  ClsAsn* GetLastSubItem();
  /// Removes a value in it by its index.
  bool DeleteSubItem(int32_t index);
  /// The content as encoded text.
  bool GetEncodedContent(const XString& encoding, XString& out);
  /// Replaces the content, from encoded text.
  bool SetEncodedContent(const XString& encoded, const XString& encoding);

  /// Reads the XML of `AsnToXml`.
  bool LoadAsnXml(const XString& text);
  /// Reads DER from a `BinData`.
  bool LoadBd(ClsBinData* der);
  /// Reads DER from bytes.
  bool LoadBinary(const DataBuffer& der);
  /// Reads DER from a file.
  bool LoadBinaryFile(const XString& path);
  /// Reads DER from encoded text.
  bool LoadEncoded(const XString& encoded, const XString& encoding);

  /// All of it as XML.
  bool AsnToXml(XString& out);
  /// All of it as bytes (DER).
  bool GetBinaryDer(DataBuffer& out);
  /// All of it as DER in encoded text.
  bool GetEncodedDer(const XString& encoding, XString& out);
  /// Appends all of it to a `BinData`, as DER.
  bool WriteBd(ClsBinData* out);
  /// Writes all of it to a file, as DER.
  bool WriteBinaryDer(const XString& path);

  void releaseResources() override;
  int64_t heapBytes() const override { return m_loadedBytes; }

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
  std::atomic<int64_t> m_loadedBytes{0};
};

}  // namespace tolvane
