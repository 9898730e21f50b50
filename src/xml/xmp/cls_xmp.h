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

/// The metadata in pictures (XMP), as XML. Many of them are arrays, also where there is one value, such as `dc:title`.
class ClsXmp : public ClsBase {
 public:
  static ClsXmp* createNew();  // null when memory runs out

  /// The number of documents in the picture.
  int32_t get_NumEmbedded();
  /// New structures hold an `rdf:Description`, as at first.
  bool get_StructInnerDescrip() const { return m_structInnerDescrip; }
  void put_StructInnerDescrip(bool on) { m_structInnerDescrip = on; }

  /// Loads a picture, JPEG or TIFF.
  bool LoadAppFile(const XString& path);
  /// Loads a picture from bytes, as `jpg` or `tiff`.
  bool LoadFromBuffer(const DataBuffer& bytes, const XString& fileType);
  /// Writes the picture to a file.
  bool SaveAppFile(const XString& path);
  /// The picture as bytes, if it was loaded from bytes; one from a file is saved with `SaveAppFile`.
  bool SaveToBuffer(DataBuffer& out);

  // The documents are shared with the script: what it changes in them is saved.
  /// A document by its index. Changes to it are saved with the picture.
  ClsXml* GetEmbedded(int32_t index);
  /// An empty document, for `Append`.
  ClsXml* NewXmp();
  /// Adds a document to the picture.
  bool Append(ClsXml* xml);
  /// Removes all documents.
  bool RemoveAllEmbedded();

  /// Names the namespace of a prefix that is not known here.
  void AddNsMapping(const XString& prefix, const XString& uri);
  /// Forgets a prefix of `AddNsMapping`.
  void RemoveNsMapping(const XString& prefix);

  /// Sets a property to a text; an array gets a further one.
  bool AddSimpleStr(ClsXml* xml, const XString& propName, const XString& value);
  /// Sets a property to a number.
  bool AddSimpleInt(ClsXml* xml, const XString& propName, int64_t value);
  // The type is "bag", "seq" or "alt".
  /// Adds an array of texts, as `bag`, `seq` or `alt`.
  bool AddArray(ClsXml* xml, const XString& arrayType, const XString& propName, ClsStringArray* values);
  /// Sets a property of a structure.
  bool AddStructProp(ClsXml* xml, const XString& structName, const XString& propName, const XString& value);

  /// The text in a property.
  bool GetSimpleStr(ClsXml* xml, const XString& propName, XString& out);
  /// The number in a property; -1 when it is missing.
  int32_t GetSimpleInt(ClsXml* xml, const XString& propName);
  /// The texts of an array.
  ClsStringArray* GetArray(ClsXml* xml, const XString& propName);
  /// The text in a property of a structure.
  bool GetStructValue(ClsXml* xml, const XString& structName, const XString& propName, XString& out);
  /// The names in a structure.
  ClsStringArray* GetStructPropNames(ClsXml* xml, const XString& structName);
  /// A property as XML.
  ClsXml* GetProperty(ClsXml* xml, const XString& propName);

  /// Removes a property.
  bool RemoveSimple(ClsXml* xml, const XString& propName) { return remove("RemoveSimple", xml, propName); }
  /// Removes an array.
  bool RemoveArray(ClsXml* xml, const XString& propName) { return remove("RemoveArray", xml, propName); }
  /// Removes a structure.
  bool RemoveStruct(ClsXml* xml, const XString& structName) { return remove("RemoveStruct", xml, structName); }
  /// Removes a property of a structure.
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
