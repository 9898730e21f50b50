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
struct XmlSortOrder;

struct ReleaseXml {
  void operator()(ClsXml* xml) const;
};
using XmlPtr = std::unique_ptr<ClsXml, ReleaseXml>;  // holds one reference

/// An element of an XML document, with its attributes and children. Paths lead deeper: `a|b[1]|c`. Methods ending in 2
/// move this object; the others give a new one.
/// - An element has one text and no comments, so mixed content does not survive a round trip.
/// - References such as `&#233;` stay as they are written, but for `&lt;`, `&gt;`, `&amp;`, `&quot;` and `&apos;`:
///   `DecodeEntities` reads them.
/// - External entities and DTDs are never fetched.
class ClsXml : public ClsBase {
 public:
  static ClsXml* createNew();                   // a new document whose root is tagged "unnamed"
  static ClsXml* createFromNode(NodeRef node);  // a handle on a tree that an engine built (xml/tree/tree_node.h)
  NodeRef node();                               // the element, for engines that walk the tree themselves
  bool toXString(XString& out) override;
  int64_t heapBytes() const override { return m_heapBytes; }

  // ---- Properties of the element, of its document, and of the handle ----

  /// Writes the content as a CDATA section.
  bool get_Cdata();
  void put_Cdata(bool cdata);
  /// The text of the element. References such as `&#252;` stay in it: see `DecodeEntities`.
  void get_Content(XString& out);
  void put_Content(const XString& content);
  /// The text of the element as a number.
  int64_t get_ContentInt();
  void put_ContentInt(int64_t value);
  /// Whether the content could be base64.
  bool get_IsBase64();
  /// The number of attributes.
  int32_t get_NumAttributes();
  /// The number of children.
  int32_t get_NumChildren();
  /// The name of the element.
  void get_Tag(XString& out);
  void put_Tag(const XString& tag);
  /// What stands before ":" in the tag.
  void get_TagNsPrefix(XString& out);
  void put_TagNsPrefix(const XString& prefix);
  /// What follows ":" in the tag.
  void get_TagUnprefixed(XString& out);
  void put_TagUnprefixed(const XString& name);
  /// The path to the element from the top of the document.
  void get_TagPath(XString& out);

  /// The document type, as it stands in the document.
  void get_DocType(XString& out);
  void put_DocType(const XString& doctype);
  /// Writes a byte-order mark in front.
  bool get_EmitBom();
  void put_EmitBom(bool on);
  /// Writes no line breaks and indents.
  bool get_EmitCompact();
  void put_EmitCompact(bool on);
  /// The charset in the declaration, and of saved files.
  void get_Encoding(XString& out);
  void put_Encoding(const XString& charset);
  /// The declaration says `standalone="yes"`.
  bool get_Standalone();
  void put_Standalone(bool standalone);
  /// A number that is the same for all objects on one document.
  int32_t get_TreeId();

  /// Writes the XML declaration in front, as at first.
  bool get_EmitXmlDecl() const { return m_emitXmlDecl; }
  void put_EmitXmlDecl(bool on) { m_emitXmlDecl = on; }
  /// Sorting doesn't look at the letter case.
  bool get_SortCaseInsensitive() const { return m_sortCaseInsensitive; }
  void put_SortCaseInsensitive(bool on) { m_sortCaseInsensitive = on; }
  /// The number that `[i]` in a path stands for.
  int32_t get_I() const { return m_i; }
  void put_I(int32_t value) { m_i = value; }
  /// The number that `[j]` in a path stands for.
  int32_t get_J() const { return m_j; }
  void put_J(int32_t value) { m_j = value; }
  /// The number that `[k]` in a path stands for.
  int32_t get_K() const { return m_k; }
  void put_K(int32_t value) { m_k = value; }

  // ---- Loading and writing: cls_xml.cpp ----

  /// Reads XML and trims contents. A short text such as `a.xml` names a file. Of a text that broke off, what came is read,
  /// and the result is false.
  bool LoadXml(XString&& text);
  /// Reads XML. `autoTrim` cuts off white space around contents.
  bool LoadXml2(XString&& text, bool autoTrim);
  /// Reads the XML in a `StringBuilder`.
  bool LoadSb(ClsStringBuilder* text, bool autoTrim);
  /// Reads the XML in a `BinData`, which never names a file.
  bool LoadBd(ClsBinData* bytes, bool autoTrim);
  /// Reads an XML file and trims contents.
  bool LoadXmlFile(const XString& path);
  /// Reads an XML file. `autoTrim` cuts off white space around contents.
  bool LoadXmlFile2(const XString& path, bool autoTrim);
  /// The element as XML, with all that is in it, but without the namespaces that are declared around it.
  bool GetXml(XString& out);
  /// Appends the element to a `StringBuilder`, as XML.
  bool GetXmlSb(ClsStringBuilder* out);
  /// Appends the element to a `BinData`, as XML.
  bool GetXmlBd(ClsBinData* out);
  /// Writes the element to a file, as XML. Control characters, which other programs refuse, stay: see `Scrub`.
  bool SaveXml(const XString& path);
  /// Begins a new document.
  void Clear();

  // A text without any element fails and changes nothing; whatever else is malformed is read as well as it can be.
  bool loadXmlText(std::string_view text, bool trimContent, LogBase& log);
  // The same, but a short text such as "a.xml" names a file. Never for text that came from a peer.
  bool loadXml(const StringBuffer& text, bool trimContent, LogBase& log);
  bool loadXmlFile(const char* path, bool trimContent, LogBase& log);
  bool getXml(bool compact, StringBuffer& out, LogBase& log);  // appends; UTF-8 whatever the declaration says
  bool saveXml(const char* path, LogBase& log);

  // ---- Navigation: cls_xml_nav.cpp. The methods that end in 2 move this handle instead of making a new one. ----

  /// The first child.
  ClsXml* FirstChild();
  /// Moves to the first child.
  bool FirstChild2();
  /// The last child.
  ClsXml* LastChild();
  /// Moves to the last child.
  bool LastChild2();
  /// The next element beside this one.
  ClsXml* NextSibling();
  /// Moves to the next element beside this one.
  bool NextSibling2();
  /// The element before this one.
  ClsXml* PreviousSibling();
  /// Moves to the element before this one.
  bool PreviousSibling2();
  /// The element around this one.
  ClsXml* GetParent();
  /// Moves to the element around this one.
  bool GetParent2();
  /// The outermost element.
  ClsXml* GetRoot();
  /// Moves to the outermost element.
  void GetRoot2();
  /// Another object on this element.
  ClsXml* GetSelf();
  /// A child by its index.
  ClsXml* GetChild(int32_t index);
  /// Moves to a child by its index.
  bool GetChild2(int32_t index);
  /// One of the children with this tag, 0 for the first.
  ClsXml* GetNthChildWithTag(const XString& parentAndKey, int32_t n);
  /// Moves to one of the children with this tag, 0 for the first.
  bool GetNthChildWithTag2(const XString& key, int32_t n);
  /// The child at a path.
  ClsXml* FindChild(const XString& tagPath);
  /// Moves to the child at a path.
  bool FindChild2(const XString& tagPath);
  /// The child at a path.
  ClsXml* GetChildWithTag(const XString& tagPath);
  /// The first child with this tag and content.
  ClsXml* GetChildExact(const XString& tag, const XString& content);
  /// The first child with this content.
  ClsXml* GetChildWithContent(const XString& content);
  /// The first child with this tag whose attribute fits a pattern.
  ClsXml* GetChildWithAttr(const XString& parentAndKey, const XString& attrName, const XString& pattern);
  /// The next sibling, or this element, in which a child fits a pattern.
  ClsXml* FindNextRecord(const XString& parentAndKey, const XString& pattern);
  /// Moves to the next element of the whole tree below. Begin with an empty `StringBuilder`, and hand it over each
  /// time.
  bool NextInTraversal2(ClsStringBuilder* state);
  /// This object becomes another one on the same element.
  void CopyRef(ClsXml* other);
  /// Follows a path and does what its end says: `*` gives the content, `(name)` an attribute, `$` moves there.
  bool TolvanePath(const XString& path, XString& out);

  ClsXml* getChild(int32_t index);
  ClsXml* findChild(const char* tagPath);
  bool findChild2(const char* tagPath);
  ClsXml* getNthChildWithTag(const char* parentAndKey, int32_t n, LogBase& log);
  ClsXml* getChildWithAttr(const char* parentAndKey, const char* attrName, const char* pattern);
  ClsXml* getChildWithContent(const char* content);
  // The path ends in "*" for the content, "(name)" for an attribute, or "$" to move this handle.
  bool tolvanePath(const char* path, XString& out, LogBase& log);

  // ---- Questions: cls_xml_query.cpp. Contents come with their entities decoded, except from the ...Ptr methods. ----

  /// The content of the child at a path.
  bool GetChildContent(const XString& path, XString& out);
  /// Appends the content of the child at a path to a `StringBuilder`.
  bool GetChildContentSb(const XString& path, ClsStringBuilder* out);
  /// The content of a child by its index.
  bool GetChildContentByIndex(int32_t index, XString& out);
  /// The tag of a child by its index.
  bool GetChildTag(int32_t index, XString& out);
  /// The tag of a child by its index.
  bool GetChildTagByIndex(int32_t index, XString& out);
  /// The content of the child at a path, as a number.
  int64_t GetChildIntValue(const XString& path);
  /// The content of the child at a path, as true or false.
  bool GetChildBoolValue(const XString& path);
  /// The content of the first element with this tag, here or deeper.
  bool TagContent(const XString& key, XString& out);
  /// The contents of all elements with a tag, here or deeper, in one text with blanks between. What lies deeper comes
  /// later. `skipTags` names elements to pass over: `a|b`.
  bool AccumulateTagContent(const XString& tag, const XString& skipTags, XString& out);
  /// The number of children of the element at a path; -1 when there is none.
  int32_t NumChildrenAt(const XString& path);
  /// The number of children with this tag.
  int32_t NumChildrenHavingTag(const XString& parentAndKey);
  /// The index of the child at a path; -1 when there is none.
  int32_t TagIndex(const XString& tagPath);
  /// Whether the content fits a pattern, in which `*` stands for any characters.
  bool ContentMatches(const XString& pattern, bool caseSensitive);
  /// Whether the content of a child fits a pattern, in which `*` stands for any characters.
  bool ChildContentMatches(const XString& tagPath, const XString& pattern, bool caseSensitive);
  /// Whether there is a child at a path.
  bool HasChildWithTag(const XString& tagPath);
  /// Whether the child at a path has this content.
  bool HasChildWithTagAndContent(const XString& tagPath, const XString& content);
  /// Whether a child has this content.
  bool HasChildWithContent(const XString& content);
  /// Whether the element has this tag.
  bool TagEquals(const XString& tag);
  /// Whether this stands before ":" in the tag.
  bool TagNsEquals(const XString& prefix);
  /// Whether this follows ":" in the tag.
  bool TagUnpEquals(const XString& name);

  // A const char* points into the element and lasts until that text changes. Outputs are emptied first unless a
  // comment says that they are appended to.
  const char* getTag();
  bool getTagSb(StringBuffer& out);
  bool tagMatches(const char* key, bool caseSensitive);
  bool getContentSb(StringBuffer& out);
  bool getContentAppend(StringBuffer& out);  // appends
  const char* getContentPtr();
  // For people to read: with all references of HTML decoded, which the others leave to DecodeEntities.
  bool getReadableContent(XString& out);
  bool getReadableAttr(const XString& name, XString& out);
  bool hasChildWithTag(const char* key);
  int32_t numChildrenHavingTag(const char* parentAndKey);
  const char* getChildTagByIndex(int32_t index);
  bool getChildContent(const char* path, StringBuffer& out, bool append = false);
  int64_t getChildIntValue(const char* path);
  bool getChildBoolValue(const char* path);
  void accumulateTagContent(const char* tag, const char* skipTags, StringBuffer& out);

  // ---- Attributes: cls_xml_attr.cpp. Adding allows duplicates; updating leaves one, at the end. ----

  /// The value of an attribute.
  bool GetAttrValue(const XString& name, XString& out);
  /// The value of an attribute, as a number.
  int64_t GetAttrValueInt(const XString& name);
  /// The name of an attribute by its index.
  bool GetAttributeName(int32_t index, XString& out);
  /// The value of an attribute by its index.
  bool GetAttributeValue(int32_t index, XString& out);
  /// The value of an attribute by its index, as a number.
  int64_t GetAttributeValueInt(int32_t index);
  /// An attribute of the child at a path.
  bool GetChildAttrValue(const XString& path, const XString& name, XString& out);
  /// Whether there is such an attribute.
  bool HasAttribute(const XString& name);
  /// Whether there is an attribute with this value.
  bool HasAttrWithValue(const XString& name, const XString& value);
  /// Adds an attribute.
  bool AddAttribute(const XString& name, const XString& value);
  /// Adds an attribute with a number.
  bool AddAttributeInt(const XString& name, int64_t value);
  /// Sets an attribute.
  void AddOrUpdateAttribute(const XString& name, const XString& value);
  /// Sets an attribute to a number.
  void AddOrUpdateAttributeI(const XString& name, int64_t value);
  /// Adds a number to the one in an attribute.
  void AddToAttribute(const XString& name, int64_t amount);
  /// Sets an attribute.
  bool UpdateAttribute(const XString& name, const XString& value);
  /// Sets an attribute to a number.
  bool UpdateAttributeInt(const XString& name, int64_t value);
  /// Sets an attribute of the element at a path, and makes the element if you say so.
  bool UpdateAttrAt(const XString& path, bool autoCreate, const XString& name, const XString& value);
  /// Removes an attribute.
  bool RemoveAttribute(const XString& name);
  /// Removes all attributes.
  bool RemoveAllAttributes();
  /// Removes an attribute from this element and all below, and gives the number of elements that had it.
  int32_t PruneAttribute(const XString& name);

  bool getAttrValue(const char* name, StringBuffer& out);
  int64_t getAttrValueInt(const char* name);
  bool getAttributeName(int32_t index, StringBuffer& out);
  bool getAttributeValue(int32_t index, StringBuffer& out);
  bool getChildAttrValue(const char* key, const char* name, StringBuffer& out);
  bool hasAttrWithValue(const char* name, const char* value);
  bool addAttribute(const char* name, const char* value);
  bool addAttributeInt(const char* name, int64_t value);
  bool updateAttribute(const char* name, const char* value, LogBase& log);
  bool updateAttributeInt(const char* name, int64_t value, LogBase& log);
  bool updateAttrAt(const char* path, bool autoCreate, const char* name, const char* value, LogBase& log);
  bool removeAttribute(const char* name);

  // ---- The shape of the tree: cls_xml_edit.cpp ----

  /// Appends a child and gives it. A path makes what is missing on the way.
  ClsXml* NewChild(const XString& tagPath, const XString& content);
  /// Appends a child. A path makes what is missing on the way.
  bool NewChild2(const XString& tagPath, const XString& content);
  /// Appends a child with a number.
  bool NewChildInt2(const XString& tagPath, int64_t value);
  /// Adds a child behind the one with this index, and gives it.
  ClsXml* NewChildAfter(int32_t index, const XString& tag, const XString& content);
  /// Adds a child before the one with this index, and gives it.
  ClsXml* NewChildBefore(int32_t index, const XString& tag, const XString& content);
  /// The child at a path, which is made if it is missing.
  ClsXml* FindOrAddNewChild(const XString& tagPath);
  /// Moves another element, with all that is in it, to the end of this one.
  bool AddChildTree(ClsXml* tree);
  /// Moves another element, with all that is in it, behind a child. It is taken out of its place first: among
  /// the children of one parent the index counts those that are left.
  bool InsertChildTreeAfter(int32_t index, ClsXml* tree);
  /// Moves another element, with all that is in it, before a child. The index counts as for `InsertChildTreeAfter`.
  bool InsertChildTreeBefore(int32_t index, ClsXml* tree);
  /// Removes all children with this tag.
  void RemoveChild(const XString& parentAndKey);
  /// Removes a child by its index.
  void RemoveChildByIndex(int32_t index);
  /// Removes all children with this content.
  void RemoveChildWithContent(const XString& content);
  /// Removes all children.
  void RemoveAllChildren();
  /// Takes the element out of its document. It begins one of its own.
  void RemoveFromTree();
  /// Takes a child out of the document and gives it.
  ClsXml* ExtractChildByIndex(int32_t index);
  /// Takes the first child out that has this tag and attribute, and gives it.
  ClsXml* ExtractChildByName(const XString& parentAndKey, const XString& attrName, const XString& pattern);
  /// Swaps tag, content and attributes with another element.
  bool SwapNode(ClsXml* other);
  /// Swaps tag, content, attributes and children with another element.
  bool SwapTree(ClsXml* other);
  /// Takes tag, content and attributes of another element.
  void Copy(ClsXml* other);
  /// Removes all elements with a tag, here or deeper, and gives their number.
  int32_t PruneTag(const XString& tag);
  /// Cleans the document, by words such as `ContentTrimEnds`, `ContentTrimInside`, `AttrTrimEnds`, `AttrTrimInside`,
  /// `RemoveCtrl`, `LowercaseTags` and `LowercaseAttrs`.
  void Scrub(const XString& directives);
  /// Adds a line such as `<?xml-stylesheet ... ?>` to the document.
  void AddStyleSheet(const XString& styleSheet);
  /// Removes lines of `AddStyleSheet` that have this attribute, and gives their number.
  int32_t RemoveStyleSheet(const XString& attrName, const XString& attrValue);

  // "a|b|c" makes what is missing of a and b, and a new c. "x,c" puts c after the first x; "*,c" before all others.
  ClsXml* newChild(const char* tagPath, const char* content, LogBase& log);
  bool newChild2(const char* tagPath, const char* content);
  ClsXml* insertNewChild(int32_t index, const char* tag, const char* content);
  bool addChildTree(int32_t index, ClsXml& tree, LogBase& log);  // moves the element; a negative index appends
  void removeAllChildren();
  void removeChildrenByTag(const char* key);
  bool setTagUtf8(const char* tag);

  // ---- Contents: cls_xml_content.cpp ----

  /// Sets the content of the element at a path, and makes it if you say so.
  bool UpdateAt(const XString& path, bool autoCreate, const XString& value);
  /// Sets the content of the child at a path, and makes it if it is missing.
  void UpdateChildContent(const XString& path, const XString& value);
  /// Sets the content of the child at a path to a number, and makes it if it is missing.
  void UpdateChildContentInt(const XString& path, int64_t value);
  /// Adds a number to the one in the content.
  void AddToContent(int64_t amount);
  /// Adds a number to the one in a child.
  void AddToChildContent(const XString& key, int64_t amount);
  /// Appends a text to the content.
  bool AppendToContent(const XString& text);
  /// Bytes become the content, encoded as in mail headers (B).
  bool BEncodeContent(const XString& charset, const DataBuffer& data);
  /// Bytes become the content, encoded as in mail headers (Q).
  bool QEncodeContent(const XString& charset, const DataBuffer& data);
  /// The bytes that `BEncodeContent` or `QEncodeContent` has encoded.
  bool DecodeContent(DataBuffer& out);
  /// A text with its entities, such as `&amp;`, decoded.
  bool DecodeEntities(const XString& text, XString& out);

  bool setContentUtf8(const char* text);
  bool updateChildContent(const char* path, const char* text);  // makes the elements that are missing
  bool updateChildContentInt(const char* path, int64_t value);

  // ---- Bytes, compression and encryption in contents: cls_xml_binary.cpp ----

  /// Stores bytes as base64, compressed or encrypted if you like.
  bool SetBinaryContent(const DataBuffer& data, bool zip, bool encrypt, const XString& password);
  /// Stores the bytes of a file: see `SetBinaryContent`.
  bool SetBinaryContentFromFile(const XString& path, bool zip, bool encrypt, const XString& password);
  /// The bytes that `SetBinaryContent` has stored.
  bool GetBinaryContent(bool unzip, bool decrypt, const XString& password, DataBuffer& out);
  /// Writes the bytes that `SetBinaryContent` has stored to a file.
  bool SaveBinaryContent(const XString& path, bool unzip, bool decrypt, const XString& password);
  /// Encrypts the content with a password.
  bool EncryptContent(const XString& password);
  /// Decrypts what `EncryptContent` has encrypted. A wrong password gives garbage, not a failure.
  bool DecryptContent(const XString& password);
  /// Compresses the content, into base64.
  bool ZipContent();
  /// Decompresses what `ZipContent` has compressed.
  bool UnzipContent();
  /// Compresses all that is in the element, into base64.
  bool ZipTree();
  /// Decompresses what `ZipTree` has compressed.
  bool UnzipTree();

  bool setBinaryContent(const DataBuffer& data, bool zip, bool encrypt, const char* password, LogBase& log);
  bool getBinaryContent(bool unzip, bool decrypt, const char* password, DataBuffer& out, LogBase& log);

  // ---- Searching and sorting: cls_xml_search.cpp. Level by level from this element, or from behind `after`. ----

  /// The next element below with this tag. `after` is the one found last: begin with this element.
  ClsXml* SearchForTag(ClsXml* after, const XString& key);
  /// Moves to the next element below with this tag.
  bool SearchForTag2(ClsXml* after, const XString& key);
  /// The next element below with this tag whose content fits a pattern. `after` is the one found last: begin with this
  /// element.
  ClsXml* SearchForContent(ClsXml* after, const XString& tag, const XString& pattern);
  /// Moves to the next element below with this tag whose content fits a pattern.
  bool SearchForContent2(ClsXml* after, const XString& tag, const XString& pattern);
  /// The next element below whose content fits a pattern. `after` is the one found last: begin with this element.
  ClsXml* SearchAllForContent(ClsXml* after, const XString& pattern);
  /// Moves to the next element below whose content fits a pattern.
  bool SearchAllForContent2(ClsXml* after, const XString& pattern);
  /// The next element below with this tag whose attribute fits a pattern. `after` is the one found last: begin with
  /// this element.
  ClsXml* SearchForAttribute(ClsXml* after, const XString& key, const XString& attrName, const XString& pattern);
  /// Moves to the next element below with this tag whose attribute fits a pattern.
  bool SearchForAttribute2(ClsXml* after, const XString& key, const XString& attrName, const XString& pattern);
  /// Sorts the children by their tags.
  void SortByTag(bool ascending);
  /// Sorts the children by their contents.
  void SortByContent(bool ascending);
  /// Sorts the children by an attribute.
  void SortByAttribute(const XString& attrName, bool ascending);
  /// Sorts the children by the number in an attribute.
  void SortByAttributeInt(const XString& attrName, bool largestFirst);
  /// Sorts the children by the content of one of their children.
  void SortRecordsByContent(const XString& key, bool ascending);
  /// Sorts the children by the number in one of their children.
  void SortRecordsByContentInt(const XString& key, bool ascending);
  /// Sorts the children by an attribute of one of their children.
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
  // One handle answers for a document: that with which it was made or loaded.
  void countBytes();
  bool m_answers = false;
  int64_t m_loadedBytes = 0;
  std::atomic<int64_t> m_heapBytes{0};
  std::atomic<int32_t> m_i{0}, m_j{0}, m_k{0};
  std::atomic<bool> m_emitXmlDecl{true}, m_sortCaseInsensitive{false};
};

inline void ReleaseXml::operator()(ClsXml* xml) const { xml->decRefCount(); }

}  // namespace tolvane
