// The public class Xmp: the metadata of JPEG and TIFF pictures, each packet as an Xml document, with helpers for the
// simple, array and struct properties in it. Any thread may call it.
//
// An `xml` may point anywhere into a document. The properties of one prefix, such as dc in "dc:title", lie in the first
// rdf:Description that declares it.
#pragma once
#include <map>

#include "core/call/cls_base.h"
#include "xml/xmp/xmp_container.h"

namespace tolvane {

class ClsStringArray;
class ClsXml;

class ClsXmp : public ClsBase {
 public:
  static ClsXmp* createNew();  // null when memory runs out

  int32_t get_NumEmbedded();
  bool get_StructInnerDescrip() const { return m_structInnerDescrip; }  // new structs hold an rdf:Description
  void put_StructInnerDescrip(bool on) { m_structInnerDescrip = on; }

  bool LoadAppFile(const XString& path);
  bool LoadFromBuffer(const DataBuffer& bytes, const XString& fileType);  // "jpg" or "tiff"
  bool SaveAppFile(const XString& path);
  bool SaveToBuffer(DataBuffer& out);

  // The documents are shared with the script: what it changes in them is saved.
  ClsXml* GetEmbedded(int32_t index);
  ClsXml* NewXmp();  // an empty packet, for Append
  bool Append(ClsXml* xml);
  bool RemoveAllEmbedded();

  void AddNsMapping(const XString& prefix, const XString& uri);  // for prefixes that are not built in
  void RemoveNsMapping(const XString& prefix);

  bool AddSimpleStr(ClsXml* xml, const XString& propName, const XString& value);  // an array gets a further item
  bool AddSimpleInt(ClsXml* xml, const XString& propName, int32_t value);
  // The type is "bag", "seq" or "alt".
  bool AddArray(ClsXml* xml, const XString& arrayType, const XString& propName, ClsStringArray* values);
  bool AddStructProp(ClsXml* xml, const XString& structName, const XString& propName, const XString& value);

  bool GetSimpleStr(ClsXml* xml, const XString& propName, XString& out);
  int32_t GetSimpleInt(ClsXml* xml, const XString& propName);  // -1 when it is missing
  ClsStringArray* GetArray(ClsXml* xml, const XString& propName);
  bool GetStructValue(ClsXml* xml, const XString& structName, const XString& propName, XString& out);
  ClsStringArray* GetStructPropNames(ClsXml* xml, const XString& structName);
  ClsXml* GetProperty(ClsXml* xml, const XString& propName);

  bool RemoveSimple(ClsXml* xml, const XString& propName) { return remove("RemoveSimple", xml, propName); }
  bool RemoveArray(ClsXml* xml, const XString& propName) { return remove("RemoveArray", xml, propName); }
  bool RemoveStruct(ClsXml* xml, const XString& structName) { return remove("RemoveStruct", xml, structName); }
  bool RemoveStructProp(ClsXml* xml, const XString& structName, const XString& propName);

 private:
  class Document;
  using Namespaces = std::map<std::string, std::string, std::less<>>;

  bool addSimple(const char* method, ClsXml* xml, const XString& propName, const char* value);
  bool getSimple(ClsXml* xml, const XString& propName, StringBuffer& out);
  bool remove(const char* method, ClsXml* xml, const XString& propName);

  XmpContainer m_container;
  Namespaces m_namespaces;
  std::atomic<bool> m_structInnerDescrip{true};
};

}  // namespace tolvane
