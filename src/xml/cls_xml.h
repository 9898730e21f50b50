// The public class Xml, which is also how the rest of the module reads and builds XML: a handle on one element of a
// document. Any number of handles share a document, which lives as long as one of them does. A handle follows its
// element: when that is removed from its parent, it becomes the root of a document of its own. Any thread may call
// everything here.
//
//   const XmlPtr xml(ClsXml::createNew());
//   if (!xml->loadXmlText(reply, true, log) || !xml->getChildContent("*:Body|result", out)) return false;
//
// Methods in capitals are the scripts' and begin a new log; engines call those in small letters, where texts are UTF-8
// and null counts as empty. A ClsXml* that is returned has one reference, the caller's; null means "not found".
//
// A "key" is a tag, or "*:name" for that name under any prefix or none. A "path" is a chain of steps
// (xml/tree/xml_path.h). A "tagPath" is a key unless it holds "|" or "[". In a "parentAndKey" a tagPath and "|" may
// stand before the key. In a "pattern", "*" stands for any run of characters.
#pragma once
#include <atomic>
#include <memory>
#include <string_view>
#include <vector>

#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "xml/tree/node_ref.h"

namespace tolvane {

class ClsBinData;
class ClsStringBuilder;
class ClsXml;
class ExtPtrArray;
struct XmlSortOrder;

struct ReleaseXml {
  void operator()(ClsXml* xml) const;
};
using XmlPtr = std::unique_ptr<ClsXml, ReleaseXml>;  // holds one reference

class ClsXml : public ClsBase {
 public:
  static ClsXml* createNew();                   // a new document whose root is tagged "unnamed"
  static ClsXml* createFromNode(NodeRef node);  // a handle on a tree that an engine built (xml/tree/tree_node.h)
  NodeRef node();                               // the element, for engines that walk the tree themselves
  void takeNodeFrom(ClsXml& other);             // with the settings of the handle
  bool toXString(XString& out) override;
  int64_t heapBytes() const override { return m_heapBytes; }

  // ---- Properties of the element, of its document, and of the handle ----

  bool get_Cdata();  // whether the content is written as a CDATA section
  void put_Cdata(bool cdata);
  void get_Content(XString& out);
  void put_Content(const XString& content);
  int32_t get_ContentInt();
  void put_ContentInt(int32_t value);
  bool get_IsBase64();
  int32_t get_NumAttributes();
  int32_t get_NumChildren();
  void get_Tag(XString& out);
  void put_Tag(const XString& tag);
  void get_TagNsPrefix(XString& out);
  void put_TagNsPrefix(const XString& prefix);
  void get_TagUnprefixed(XString& out);
  void put_TagUnprefixed(const XString& name);
  void get_TagPath(XString& out);

  void get_DocType(XString& out);
  void put_DocType(const XString& doctype);
  bool get_EmitBom();
  void put_EmitBom(bool on);
  bool get_EmitCompact();
  void put_EmitCompact(bool on);
  void get_Encoding(XString& out);  // the charset of the declaration, and of saved files
  void put_Encoding(const XString& charset);
  bool get_Standalone();
  void put_Standalone(bool standalone);
  int32_t get_TreeId();  // the same for all handles on one document

  bool get_EmitXmlDecl() const { return m_emitXmlDecl; }
  void put_EmitXmlDecl(bool on) { m_emitXmlDecl = on; }
  bool get_SortCaseInsensitive() const { return m_sortCaseInsensitive; }
  void put_SortCaseInsensitive(bool on) { m_sortCaseInsensitive = on; }
  int32_t get_I() const { return m_i; }  // I, J and K are the values of [i], [j] and [k] in paths
  void put_I(int32_t value) { m_i = value; }
  int32_t get_J() const { return m_j; }
  void put_J(int32_t value) { m_j = value; }
  int32_t get_K() const { return m_k; }
  void put_K(int32_t value) { m_k = value; }

  // ---- Loading and writing: cls_xml.cpp ----

  bool LoadXml(XString&& text);  // trims contents; a short text such as "a.xml" names a file
  bool LoadXml2(XString&& text, bool autoTrim);
  bool LoadSb(ClsStringBuilder* text, bool autoTrim);
  bool LoadBd(ClsBinData* bytes, bool autoTrim);
  bool LoadXmlFile(const XString& path);
  bool LoadXmlFile2(const XString& path, bool autoTrim);
  bool GetXml(XString& out);
  bool GetXmlSb(ClsStringBuilder* out);
  bool GetXmlBd(ClsBinData* out);
  bool SaveXml(const XString& path);
  void Clear();

  // A text without any element fails and changes nothing; whatever else is malformed is read as well as it can be.
  bool loadXmlText(std::string_view text, bool trimContent, LogBase& log);
  // The same, but a short text such as "a.xml" names a file. Never for text that came from a peer.
  bool loadXml(const StringBuffer& text, bool trimContent, LogBase& log);
  bool loadXmlFile(const char* path, bool trimContent, LogBase& log);
  bool getXml(bool compact, StringBuffer& out, LogBase& log);  // appends; UTF-8 whatever the declaration says
  bool saveXml(const char* path, LogBase& log);

  // ---- Navigation: cls_xml_nav.cpp. The methods that end in 2 move this handle instead of making a new one. ----

  ClsXml* FirstChild();
  bool FirstChild2();
  ClsXml* LastChild();
  bool LastChild2();
  ClsXml* NextSibling();
  bool NextSibling2();
  ClsXml* PreviousSibling();
  bool PreviousSibling2();
  ClsXml* GetParent();
  bool GetParent2();
  ClsXml* GetRoot();
  void GetRoot2();
  ClsXml* GetSelf();
  ClsXml* GetChild(int32_t index);
  bool GetChild2(int32_t index);
  ClsXml* GetNthChildWithTag(const XString& parentAndKey, int32_t n);
  bool GetNthChildWithTag2(const XString& key, int32_t n);
  ClsXml* FindChild(const XString& tagPath);
  bool FindChild2(const XString& tagPath);
  ClsXml* GetChildWithTag(const XString& tagPath);
  ClsXml* GetChildExact(const XString& tag, const XString& content);
  ClsXml* GetChildWithContent(const XString& content);
  ClsXml* GetChildWithAttr(const XString& parentAndKey, const XString& attrName, const XString& pattern);
  ClsXml* FindNextRecord(const XString& parentAndKey, const XString& pattern);
  bool NextInTraversal2(ClsStringBuilder* state);
  void CopyRef(ClsXml* other);
  bool TolvanePath(const XString& path, XString& out);  // the path ends in "*" (content), "(attribute)" or "$" (move)

  ClsXml* getChild(int32_t index);
  bool getChild2(int32_t index);
  bool getParent2();
  ClsXml* findChild(const char* tagPath);
  bool findChild2(const char* tagPath);
  ClsXml* getChildWithTag(const char* tagPath) { return findChild(tagPath); }
  ClsXml* getNthChildWithTag(const char* parentAndKey, int32_t n, LogBase& log);
  ClsXml* getChildWithAttr(const char* parentAndKey, const char* attrName, const char* pattern);
  ClsXml* getChildWithContent(const char* content);
  // The path ends in "*" for the content, "(name)" for an attribute, or "$" to move this handle.
  bool tolvanePath(const char* path, XString& out, LogBase& log);

  // ---- Questions: cls_xml_query.cpp. Contents come with their entities decoded, except from the ...Ptr methods. ----

  bool GetChildContent(const XString& path, XString& out);
  bool GetChildContentSb(const XString& path, ClsStringBuilder* out);
  bool GetChildContentByIndex(int32_t index, XString& out);
  bool GetChildTag(int32_t index, XString& out);
  bool GetChildTagByIndex(int32_t index, XString& out);
  int32_t GetChildIntValue(const XString& path);
  bool GetChildBoolValue(const XString& path);
  bool TagContent(const XString& key, XString& out);
  bool AccumulateTagContent(const XString& tag, const XString& skipTags, XString& out);  // skipTags: "a|b"
  int32_t NumChildrenAt(const XString& path);
  int32_t NumChildrenHavingTag(const XString& parentAndKey);
  int32_t TagIndex(const XString& tagPath);
  bool ContentMatches(const XString& pattern, bool caseSensitive);
  bool ChildContentMatches(const XString& tagPath, const XString& pattern, bool caseSensitive);
  bool HasChildWithTag(const XString& tagPath);
  bool HasChildWithTagAndContent(const XString& tagPath, const XString& content);
  bool HasChildWithContent(const XString& content);
  bool TagEquals(const XString& tag);
  bool TagNsEquals(const XString& prefix);
  bool TagUnpEquals(const XString& name);

  // A const char* points into the element and lasts until that text changes. Outputs are emptied first unless a
  // comment says that they are appended to.
  const char* getTag();
  bool getTagSb(StringBuffer& out);
  bool tagEquals(const char* tag);
  bool tagMatches(const char* key, bool caseSensitive);
  bool getContentSb(StringBuffer& out);
  bool getContentAppend(StringBuffer& out);  // appends
  const char* getContentPtr();
  uint32_t getContentSize();
  bool contentEquals(const char* text);
  bool hasChildWithTag(const char* key);
  int32_t numChildrenHavingTag(const char* parentAndKey);
  const char* getChildTagByIndex(int32_t index);
  bool getChildContentByIndex(int32_t index, StringBuffer& out);  // appends
  const char* getChildContentPtr(int32_t index);
  bool getChildContent(const char* path, StringBuffer& out, bool append = false);
  int32_t getChildIntValue(const char* path);
  bool getChildBoolValue(const char* path);
  bool getChildBool(const char* path, bool& out);  // whether the content is exactly "true"; false when not found
  bool getChildBase64(const char* path, DataBuffer& out);
  bool getChildQp(const char* path, StringBuffer& out);
  bool childContentMatches(const char* key, const char* text);  // equality, not a pattern
  void accumulateTagContent(const char* tag, const char* skipTags, StringBuffer& out);
  // Appends. The content of an element with src="ext" may be the index of a DataBuffer in `external`.
  bool accumulateBase64Content(DataBuffer& out, const ExtPtrArray* external);

  // ---- Attributes: cls_xml_attr.cpp. Adding allows duplicates; updating leaves one, at the end. ----

  bool GetAttrValue(const XString& name, XString& out);
  int32_t GetAttrValueInt(const XString& name);
  bool GetAttributeName(int32_t index, XString& out);
  bool GetAttributeValue(int32_t index, XString& out);
  int32_t GetAttributeValueInt(int32_t index);
  bool GetChildAttrValue(const XString& path, const XString& name, XString& out);
  bool HasAttribute(const XString& name);
  bool HasAttrWithValue(const XString& name, const XString& value);
  bool AddAttribute(const XString& name, const XString& value);
  bool AddAttributeInt(const XString& name, int32_t value);
  void AddOrUpdateAttribute(const XString& name, const XString& value);
  void AddOrUpdateAttributeI(const XString& name, int32_t value);
  void AddToAttribute(const XString& name, int32_t amount);
  bool UpdateAttribute(const XString& name, const XString& value);
  bool UpdateAttributeInt(const XString& name, int32_t value);
  bool UpdateAttrAt(const XString& path, bool autoCreate, const XString& name, const XString& value);
  bool RemoveAttribute(const XString& name);
  bool RemoveAllAttributes();
  int32_t PruneAttribute(const XString& name);

  bool getAttrValue(const char* name, StringBuffer& out);
  int32_t getAttrValueInt(const char* name);
  bool getAttributeName(int32_t index, StringBuffer& out);
  bool getAttributeValue(int32_t index, StringBuffer& out);
  bool getChildAttrValue(const char* key, const char* name, StringBuffer& out);
  bool hasAttrWithValue(const char* name, const char* value);
  bool addAttribute(const char* name, const char* value);
  bool addAttributeInt(const char* name, int32_t value);
  bool updateAttribute(const char* name, const char* value, LogBase& log);
  bool updateAttributeInt(const char* name, int32_t value, LogBase& log);
  bool updateAttrAt(const char* path, bool autoCreate, const char* name, const char* value, LogBase& log);
  bool removeAttribute(const char* name);

  // ---- The shape of the tree: cls_xml_edit.cpp ----

  ClsXml* NewChild(const XString& tagPath, const XString& content);
  bool NewChild2(const XString& tagPath, const XString& content);
  bool NewChildInt2(const XString& tagPath, int32_t value);
  ClsXml* NewChildAfter(int32_t index, const XString& tag, const XString& content);
  ClsXml* NewChildBefore(int32_t index, const XString& tag, const XString& content);
  ClsXml* FindOrAddNewChild(const XString& tagPath);
  bool AddChildTree(ClsXml* tree);
  bool InsertChildTreeAfter(int32_t index, ClsXml* tree);
  bool InsertChildTreeBefore(int32_t index, ClsXml* tree);
  void RemoveChild(const XString& parentAndKey);
  void RemoveChildByIndex(int32_t index);
  void RemoveChildWithContent(const XString& content);
  void RemoveAllChildren();
  void RemoveFromTree();
  ClsXml* ExtractChildByIndex(int32_t index);
  ClsXml* ExtractChildByName(const XString& parentAndKey, const XString& attrName, const XString& pattern);
  bool SwapNode(ClsXml* other);
  bool SwapTree(ClsXml* other);
  void Copy(ClsXml* other);
  int32_t PruneTag(const XString& tag);
  // Any of the words ContentTrimEnds, ContentTrimInside, AttrTrimEnds, AttrTrimInside, RemoveCtrl, LowercaseTags and
  // LowercaseAttrs.
  void Scrub(const XString& directives);
  void AddStyleSheet(const XString& styleSheet);
  int32_t RemoveStyleSheet(const XString& attrName, const XString& attrValue);

  // "a|b|c" makes what is missing of a and b, and a new c. "x,c" puts c after the first x; "*,c" before all others.
  ClsXml* newChild(const char* tagPath, const char* content, LogBase& log);
  bool newChild2(const char* tagPath, const char* content);
  bool newChildBool(const char* tagPath, bool value) { return newChild2(tagPath, value ? "true" : "false"); }
  bool newChildBase64(const char* tagPath, const DataBuffer& bytes);
  bool newChildQp(const char* tagPath, const char* text);
  ClsXml* insertNewChild(int32_t index, const char* tag, const char* content);
  bool addChildTree(int32_t index, ClsXml& tree, LogBase& log);  // moves the element; a negative index appends
  void removeAllChildren();
  void removeChildrenByTag(const char* key);
  bool setTagUtf8(const char* tag);

  // ---- Contents: cls_xml_content.cpp ----

  bool UpdateAt(const XString& path, bool autoCreate, const XString& value);
  void UpdateChildContent(const XString& path, const XString& value);
  void UpdateChildContentInt(const XString& path, int32_t value);
  void AddToContent(int32_t amount);
  void AddToChildContent(const XString& key, int32_t amount);
  bool AppendToContent(const XString& text);
  bool BEncodeContent(const XString& charset, const DataBuffer& data);
  bool QEncodeContent(const XString& charset, const DataBuffer& data);
  bool DecodeContent(DataBuffer& out);
  bool DecodeEntities(const XString& text, XString& out);

  bool setContentUtf8(const char* text);
  bool updateChildContent(const char* path, const char* text);  // makes the elements that are missing
  bool updateChildContentInt(const char* path, int32_t value);
  bool updateChildContentBool(const char* path, bool value) { return updateChildContent(path, value ? "1" : "0"); }
  bool takeChildContent(const char* key, StringBuffer& out);  // as it is stored; wiped in the child

  // ---- Bytes, compression and encryption in contents: cls_xml_binary.cpp ----

  bool SetBinaryContent(const DataBuffer& data, bool zip, bool encrypt, const XString& password);
  bool SetBinaryContentFromFile(const XString& path, bool zip, bool encrypt, const XString& password);
  bool GetBinaryContent(bool unzip, bool decrypt, const XString& password, DataBuffer& out);
  bool SaveBinaryContent(const XString& path, bool unzip, bool decrypt, const XString& password);
  bool EncryptContent(const XString& password);
  bool DecryptContent(const XString& password);  // a wrong password gives garbage, not a failure
  bool ZipContent();
  bool UnzipContent();
  bool ZipTree();
  bool UnzipTree();

  bool setBinaryContent(const DataBuffer& data, bool zip, bool encrypt, const char* password, LogBase& log);
  bool getBinaryContent(bool unzip, bool decrypt, const char* password, DataBuffer& out, LogBase& log);

  // ---- Searching and sorting: cls_xml_search.cpp. Level by level from this element, or from behind `after`. ----

  ClsXml* SearchForTag(ClsXml* after, const XString& key);
  bool SearchForTag2(ClsXml* after, const XString& key);
  ClsXml* SearchForContent(ClsXml* after, const XString& tag, const XString& pattern);
  bool SearchForContent2(ClsXml* after, const XString& tag, const XString& pattern);
  ClsXml* SearchAllForContent(ClsXml* after, const XString& pattern);
  bool SearchAllForContent2(ClsXml* after, const XString& pattern);
  ClsXml* SearchForAttribute(ClsXml* after, const XString& key, const XString& attrName, const XString& pattern);
  bool SearchForAttribute2(ClsXml* after, const XString& key, const XString& attrName, const XString& pattern);
  void SortByTag(bool ascending);
  void SortByContent(bool ascending);
  void SortByAttribute(const XString& attrName, bool ascending);
  void SortByAttributeInt(const XString& attrName, bool largestFirst);
  void SortRecordsByContent(const XString& key, bool ascending);
  void SortRecordsByContentInt(const XString& key, bool ascending);
  void SortRecordsByAttribute(const XString& key, const XString& attrName, bool ascending);

  ClsXml* searchForTag(ClsXml* after, const char* key);
  ClsXml* searchForAttribute(ClsXml* after, const char* key, const char* attrName, bool caseSensitive,
                             const char* pattern);
  void findSignatures(std::vector<XmlPtr>& found, LogBase& log);  // appends

 private:
  class Lock;
  class XmlFrame;
  struct ParentAndKey;

  explicit ClsXml(NodeRef node);

  // These need the locks of the object and of its document. Null stands for "not found" and is passed on.
  ClsXml* handleOn(TreeNode* node) const;
  bool moveTo(TreeNode* node);
  TreeNode* atPath(std::string_view path, bool autoCreate, LogBase& log) const;
  TreeNode* atPath(std::string_view path) const;  // makes nothing and logs nothing
  TreeNode* findNodeByTagOrPath(std::string_view tagPath, LogBase& log) const;
  ParentAndKey split(std::string_view parentAndKey, LogBase& log) const;
  TreeNode* appendChildAtPath(std::string_view tagPath, std::string_view content, LogBase& log);

  bool loadBytes(DataBuffer& utf8, bool trimContent, LogBase& log);    // takes the bytes
  bool loadTextOrFile(XString& text, bool trimContent, LogBase& log);  // takes the text
  bool loadFileInFrame(const char* method, const XString& path, bool trimContent);
  bool getEncodedXml(DataBuffer& out, LogBase& log);
  bool addChildTreeInFrame(const char* method, int32_t index, ClsXml* tree);
  bool moveTreeHere(int32_t index, TreeNode& tree, LogBase& log);
  template <class Test>
  NodeRef search(const char* method, ClsXml* after, const Test& test);  // without a method: no new log
  void sort(const char* method, XmlSortOrder order);
  ClsXml* handleOnFound(NodeRef found) const;
  bool moveToFound(NodeRef found);

  NodeRef m_node;  // never empty
  std::atomic<int64_t> m_heapBytes{0};
  std::atomic<int32_t> m_i{0}, m_j{0}, m_k{0};
  std::atomic<bool> m_emitXmlDecl{true}, m_sortCaseInsensitive{false};
};

inline void ReleaseXml::operator()(ClsXml* xml) const { xml->decRefCount(); }

}  // namespace tolvane
