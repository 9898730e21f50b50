/*
 * Reads and changes XMP properties in XML trees that a script passes in, and passes the loading
 * and saving of pictures on to a container. A property method wraps the script's node in a
 * Document, which climbs to the root and holds the tree's lock until the method returns. The
 * Document then settles which spelling of the name the tree uses and finds the rdf:Description to
 * work on. Properties and struct members may be stored as elements or as attributes, so most
 * lookups try both. The prefix mappings belong to the object and serve whichever tree is passed.
 */
#include "xml/xmp/cls_xmp.h"

#include "core/classes/cls_string_array.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "xml/cls_xml.h"
#include "xml/signature/well_formed.h"
#include "xml/tree/tree_node.h"

namespace tolvane {
namespace {

constexpr char kDescription[] = "rdf:Description";

// The order matters only to a reader: the search is by prefix, and several prefixes share a
// namespace, such as xap with xmp and xapMM with xmpMM. These entries win over a script's own
// mappings.
constexpr std::pair<std::string_view, std::string_view> kSchemas[] = {
    {"dc", "http://purl.org/dc/elements/1.1/"},
    {"xmpPLUS", "http://ns.adobe.com/xap/1.0/PLUS/"},
    {"MicrosoftPhoto", "http://ns.microsoft.com/photo/1.0/"},
    {"Iptc4xmpCore", "http://iptc.org/std/Iptc4xmpCore/1.0/xmlns/"},
    {"exif", "http://ns.adobe.com/exif/1.0/"},
    {"pdf", "http://ns.adobe.com/pdf/1.3/"},
    {"photoshop", "http://ns.adobe.com/photoshop/1.0/"},
    {"tiff", "http://ns.adobe.com/tiff/1.0/"},
    {"xap", "http://ns.adobe.com/xap/1.0/"},
    {"stRef", "http://ns.adobe.com/xap/1.0/sType/ResourceRef#"},
    {"xapMM", "http://ns.adobe.com/xap/1.0/mm/"},
    {"xmpMM", "http://ns.adobe.com/xap/1.0/mm/"},
    {"xapRights", "http://ns.adobe.com/xap/1.0/rights/"},
    {"xmp", "http://ns.adobe.com/xap/1.0/"},
    {"xmpBJ", "http://ns.adobe.com/xap/1.0/bj/"},
    {"xmpTPg", "http://ns.adobe.com/xap/1.0/t/pg/"},
    {"xmpDM", "http://ns.adobe.com/xmp/1.0/DynamicMedia/"},
    {"xmpRights", "http://ns.adobe.com/xap/1.0/rights/"},
    {"crs", "http://ns.adobe.com/camera-raw-settings/1.0/"},
    {"aux", "http://ns.adobe.com/exif/1.0/aux/"},
};

// A name without a colon comes back whole, because substr then gets npos as its length.
std::string prefixOf(const XString& name) { return std::string(name.view().substr(0, name.view().find(':'))); }

// Adding and removing a mapping both go through here, so "xmlns:acme" and " acme " reach the same
// entry.
std::string barePrefix(const XString& prefix) {
  const std::string_view text = trimmedView(prefix.view());
  return std::string(text.starts_with("xmlns:") ? text.substr(6) : text);
}

// The tree would mend such a name or write it as it is, and readers refuse a whole packet for it.
bool checkName(const XString& name, LogBase& log) {
  const std::string_view text = name.view();
  const size_t colon = text.find(':');
  // Only the first colon splits the name. A second one ends up in the local part, which
  // isLocalName refuses, so "dc:a:b" fails just as "title" and "dc:" do.
  if (colon != text.npos && xml::isLocalName(text.substr(0, colon)) && xml::isLocalName(text.substr(colon + 1)))
    return true;
  return refuse("The name of a property must be a prefix, a colon and an XML name, such as dc:title.", "invalidName",
                name, log);
}

// The same holds for the characters that XML has no way to write.
bool checkValue(std::string_view value, LogBase& log) {
  // A null fault means that the value can be written.
  const char* const fault = well_formed::checkCharacters(value);
  return !fault || refuse(fault, log);
}

NodeRef rootOf(ClsXml* xml, LogBase& log) {
  if (!ClsBase::checkObjectArg(xml, log)) return {};
  const NodeRef start = xml->node();
  // The parent links are followed under the lock, since another thread could move the node
  // meanwhile. The new reference is made before the lock is released, and start is declared first
  // so that its node outlives the lock.
  const TreeLock lock(*start);
  TreeNode* root = start.get();
  while (root->getParent()) root = root->getParent();
  return NodeRef(root);
}

ClsXml* handleOn(NodeRef node) { return node ? ClsXml::createFromNode(std::move(node)) : nullptr; }

TreeNode* findOrAddChild(TreeNode& parent, std::string_view tag) {
  TreeNode* const child = parent.findChildWithTag(tag);
  return child ? child : parent.appendNewChild(tag);
}

TreeNode* membersOf(TreeNode& structure) {
  // A struct may keep its members in a single inner rdf:Description or directly below itself. With
  // a second child beside the inner one, the struct itself counts as the holder.
  const bool wrapped = structure.getNumChildren() == 1 && structure.getFirstChild()->tagEquals(kDescription);
  return wrapped ? structure.getFirstChild() : &structure;
}

// Members can also be attributes: <a:Address a:city="Bonn"/>.
bool isMember(const XmlAttribute& attribute) {
  const std::string_view prefix = attribute.name.substr(0, attribute.name.find(':'));
  // The sizes are equal when there is no colon, so a plain "about" is no member. For "a:city" the
  // prefix "a" is shorter and passes, while "rdf:parseType" and "xmlns:a" are ruled out by their
  // prefixes.
  return prefix.size() < attribute.name.size() && prefix != "rdf" && prefix != "xml" && prefix != "xmlns";
}

// An element with such members can have no others.
bool hasOnlyAttributes(const TreeNode& members) {
  // An empty struct gives false here, which leaves the caller free to add its first member as an
  // element.
  if (members.getFirstChild()) return false;
  for (const XmlAttribute& attribute : members.attributes()) {
    if (isMember(attribute)) return true;
  }
  return false;
}

ClsStringArray* listChildren(const TreeNode* parent, auto describe) {
  // A null parent gives a null list, so callers can pass on a failed lookup untested. A parent
  // without children gives an empty list, which is a success.
  ClsStringArray* const list = parent ? ClsStringArray::createNew() : nullptr;
  for (const TreeNode* child = list ? parent->getFirstChild() : nullptr; child; child = child->getNextSibling()) {
    StringBuffer text;
    describe(*child, text);
    list->appendUtf8(text.view());
  }
  return list;
}

}  // namespace

// The document of a script's Xml, locked for the length of a method. Null stands for a failure that the log explains.
class ClsXmp::Document {
 public:
  Document(ClsXmp& owner, ClsXml* xml)
      : m_namespaces(owner.m_namespaces), m_log(owner.m_log), m_root(rootOf(xml, m_log)) {
    // The lock is taken only when there is a root; without one the lookups below return null.
    if (m_root) m_lock.emplace(*m_root);
  }

  TreeNode* findDescription(const XString& name) const {
    LogContextExitor context(m_log, "findDescrip");
    m_log.LogData("namespace", prefixOf(name).c_str());
    // Unlike findOrAddDescription, this changes nothing in the tree and reports each way to fail
    // on its own.
    if (!rdf()) return missing("Did not find rdf:RDF");
    if (!rdf()->getFirstChild()) return missing("Did not find rdf:Description");
    TreeNode* const found = descriptionFor(name);
    return found ? found : missing("Failed to find matching attribute");
  }

  TreeNode* findOrAddDescription(const XString& name) const {
    // The name and the namespace are both settled before a node is added, so a refused property
    // leaves the tree as it was.
    if (!checkName(name, m_log)) return nullptr;
    if (!rdf()) return missing("Failed to find 1st child (1a)");
    if (TreeNode* const found = descriptionFor(name)) return found;
    const std::string prefix = prefixOf(name);
    const std::string uri = uriOf(prefix);
    if (uri.empty()) return nullptr;
    TreeNode* const added = rdf()->appendNewChild(kDescription);
    added->attributes().addAttribute("rdf:about", "");
    // With the prefix declared here, descriptionFor finds this description again for the next
    // property of that namespace. For "dc:title" the attribute is xmlns:dc.
    added->attributes().addAttribute("xmlns:" + prefix, uri);
    return added;
  }

  // What is xmp:Rating or xmpMM:History now was xap:Rating and xapMM:History once. A property keeps the name that it has.
  XString nameHere(const XString& name) const {
    std::string here(name.view());
    const bool isOld = here.starts_with("xap");
    // The other spelling is used only if the tree has it and lacks the given one. Asked for
    // "xmp:Rating" in a tree that holds "xap:Rating", this returns the latter; if neither exists,
    // the caller's name stays and a new property gets it.
    if ((isOld || here.starts_with("xmp")) && !findHolder(here)) {
      // Both spellings are three letters long, so whatever follows them, such as "MM:History", is
      // carried over unchanged.
      const std::string other = (isOld ? "xmp" : "xap") + here.substr(3);
      if (findHolder(other)) here = other;
    }
    return XString(here.c_str());
  }

  // Null when no description has the property.
  TreeNode* findHolder(std::string_view name) const {
    return !rdf() ? nullptr : rdf()->findChild([name](const TreeNode& node) {
      const auto attribute = node.attributes().find(name);
      // isMember keeps names like "rdf:about" or "xmlns:dc" from passing for properties.
      return node.findChildWithTag(name) || (attribute && isMember(*attribute));
    });
  }

  TreeNode* child(TreeNode* parent, const XString& tag, const char* whenMissing) const {
    // A null parent means that an earlier step has already logged its failure, so nothing is added
    // to the log for it. This lets lookups be chained without a test in between.
    TreeNode* const found = parent ? parent->findChildWithTag(tag.view()) : nullptr;
    return found || !parent ? found : missing(whenMissing);
  }

  TreeNode* members(const XString& structName, const char* whenMissing) const {
    const XString name = nameHere(structName);
    TreeNode* const structure = child(findDescription(name), name, whenMissing);
    return structure ? membersOf(*structure) : nullptr;
  }

  // Empty when nobody knows it: readers refuse a whole packet for one prefix without a namespace.
  std::string uriOf(const std::string& prefix) const {
    // Three sources are asked in turn: the fixed table, the script's mappings and the declarations
    // in the tree itself. The first that knows the prefix decides.
    for (const auto& [known, uri] : kSchemas) {
      if (known == prefix) return std::string(uri);
    }
    // An empty mapping counts as none and the search goes on. One with characters that XML can't
    // hold ends it with an empty result, which callers treat as a failure.
    if (const auto mapped = m_namespaces.find(prefix); mapped != m_namespaces.end() && !mapped->second.empty())
      return checkValue(mapped->second, m_log) ? mapped->second : "";
    const std::string declaration = "xmlns:" + prefix;
    const auto declares = [&](const TreeNode& node) { return node.attributes().hasAttribute(declaration); };
    StringBuffer uri;
    if (const TreeNode* const node = m_root ? m_root->search(nullptr, declares) : nullptr)
      node->attributes().getValue(declaration, uri);
    if (uri.getSize()) return std::string(uri.view());
    m_log.LogError("The prefix has no namespace. AddNsMapping gives it one.");
    m_log.LogData("namespace", prefix.c_str());
    return {};
  }

  // The comma drops the result of refuse, so that a lookup can log and return null in one
  // expression.
  TreeNode* missing(const char* error) const { return refuse(error, m_log), nullptr; }

 private:
  // The first child of the root is taken for rdf:RDF by its position; its tag is not compared.
  TreeNode* rdf() const { return m_root ? m_root->getFirstChild() : nullptr; }
  // Some programs write several descriptions with one namespace, or declare that around them. So the one that has the
  // property comes first, and for a new property one that declares its prefix will do.
  TreeNode* descriptionFor(const XString& name) const {
    if (TreeNode* const holder = findHolder(name.view())) return holder;
    // Calls rdf() without a test, so callers must have made sure that it exists.
    return rdf()->findChild([declaration = "xmlns:" + prefixOf(name)](const TreeNode& node) {
      return node.attributes().hasAttribute(declaration);
    });
  }

  // The order of these members counts. The log must be set before the root is looked up with it,
  // and the lock, being last, is released before the reference to the node it locks.
  const Namespaces& m_namespaces;
  LogBase& m_log;
  const NodeRef m_root;
  std::optional<TreeLock> m_lock;
};

ClsXmp* ClsXmp::createNew() { return new (std::nothrow) ClsXmp; }

// ---- pictures and their packets ----

int32_t ClsXmp::get_NumEmbedded() {
  CritSecExitor lock(this);
  return m_container.count();
}

bool ClsXmp::LoadAppFile(const XString& path) {
  MethodFrame frame(*this, "LoadAppFile");
  // The frame takes note of the outcome and hands the same value back, so it can be returned at
  // once. Early exits after a refusal return without this call.
  return frame.done(m_container.xmpLoadFile(path.view(), frame.log));
}

bool ClsXmp::LoadFromBuffer(const DataBuffer& bytes, const XString& fileType) {
  MethodFrame frame(*this, "LoadFromBuffer");
  return frame.done(m_container.xmpLoadBuffer(bytes.view(), fileType.view(), frame.log));
}

bool ClsXmp::SaveAppFile(const XString& path) {
  MethodFrame frame(*this, "SaveAppFile");
  return frame.done(m_container.xmpWriteFileAndClose(path.view(), frame.log));
}

bool ClsXmp::SaveToBuffer(DataBuffer& out) {
  MethodFrame frame(*this, "SaveToBuffer");
  return frame.done(m_container.xmpWriteBuffer(out, frame.log));
}

ClsXml* ClsXmp::GetEmbedded(int32_t index) {
  MethodFrame frame(*this, "GetEmbedded");
  // An empty reference for a failed lookup becomes a null handle.
  return frame.done(handleOn(m_container.getEmbeddedXml(index, frame.log)));
}

ClsXml* ClsXmp::NewXmp() {
  MethodFrame frame(*this, "NewXmp");
  return frame.done(handleOn(XmpContainer::newDocument()));
}

bool ClsXmp::Append(ClsXml* xml) {
  MethodFrame frame(*this, "Append");
  // Whichever node the script passes, the whole tree above and below it is what gets appended.
  NodeRef root = rootOf(xml, frame.log);
  if (!root) return false;
  // The packet is turned into text only for a verbose log, as that work would be wasted otherwise.
  // It comes before the root is moved away.
  if (StringBuffer text; frame.log.m_verboseLogging && xml->getXml(false, text, frame.log))
    frame.log.LogDataSb("xmpXml", text);
  m_container.appendItem(std::move(root));
  return frame.done(true);
}

bool ClsXmp::RemoveAllEmbedded() {
  MethodFrame frame(*this, "RemoveAllEmbedded");
  m_container.markAllRemoved();
  return frame.done(true);
}

void ClsXmp::AddNsMapping(const XString& prefix, const XString& uri) {
  MethodFrame frame(*this, "AddNsMapping");
  frame.quiet();
  frame.log.LogDataX("ns", prefix);
  frame.log.LogDataX("uri", uri);
  // A second mapping for a prefix replaces the first. The address is not examined here but in
  // uriOf, when a property needs it.
  m_namespaces[barePrefix(prefix)] = uri.view();
}

void ClsXmp::RemoveNsMapping(const XString& prefix) {
  MethodFrame frame(*this, "RemoveNsMapping");
  frame.quiet();
  frame.log.LogDataX("ns", prefix);
  // Declarations already written into a tree stay there, and a prefix that was never mapped is no
  // error.
  m_namespaces.erase(barePrefix(prefix));
}

// ---- adding properties ----

bool ClsXmp::addSimple(const char* method, ClsXml* xml, const XString& propName, const char* value) {
  MethodFrame frame(*this, method);
  frame.log.LogDataX("propName", propName);
  frame.log.LogData("propVal", value);
  // Checked before the tree is opened, so a refused value changes nothing.
  if (!checkValue(value, frame.log)) return false;
  const Document document(*this, xml);
  const XString name = document.nameHere(propName);
  TreeNode* const description = document.findOrAddDescription(name);
  if (!description) return false;
  // A property that is already an attribute keeps that form; adding an element as well would store
  // it twice.
  if (description->attributes().hasAttribute(name.view())) {
    description->attributes().updateAttribute(name.view(), value);
    return frame.done(true);
  }
  TreeNode* const property = findOrAddChild(*description, name.view());
  // A property that is already an array gains one more item, while a plain one has its content
  // replaced below. Adding a name to a dc:creator whose rdf:Seq holds one item leaves two.
  for (const char* kind : {"rdf:Bag", "rdf:Alt", "rdf:Seq"}) {
    if (TreeNode* const array = property->findChildWithTag(kind))
      return frame.done(array->appendNewChild("rdf:li", value) != nullptr);
  }
  property->setContent(value);
  return frame.done(true);
}

bool ClsXmp::AddSimpleStr(ClsXml* xml, const XString& propName, const XString& value) {
  return addSimple("AddSimpleStr", xml, propName, value.getUtf8());
}

bool ClsXmp::AddSimpleInt(ClsXml* xml, const XString& propName, int64_t value) {
  // The temporary string lives until addSimple has returned, so the pointer stays valid throughout
  // the call.
  return addSimple("AddSimpleInt", xml, propName, std::to_string(value).c_str());
}

bool ClsXmp::AddArray(ClsXml* xml, const XString& arrayType, const XString& propName, ClsStringArray* values) {
  MethodFrame frame(*this, "AddArray");
  frame.log.LogDataX("arrayType", arrayType);
  frame.log.LogDataX("propName", propName);
  if (!checkObjectArg(values, frame.log)) return false;
  StringBuffer value;
  // Goes through the whole list before the tree is touched, so a bad third value doesn't leave an
  // array with two items. The loop ends at the first index for which there is no string.
  for (int32_t i = 0; values->getStringUtf8(i, value); i++) {
    if (checkValue(value.view(), frame.log)) continue;
    frame.log.LogDataLong("index", i);
    return false;
  }
  const Document document(*this, xml);
  const XString name = document.nameHere(propName);
  TreeNode* const description = document.findOrAddDescription(name);
  if (!description) return false;
  // The new array replaces the property in either form, where addSimple would extend it. An empty
  // list therefore leaves an array without items.
  description->removeChildren(withTag(name.view()));
  description->attributes().removeAttribute(name.view());

  // The type is taken with or without "rdf:" and in either case: "bag" and "RDF:Bag" both give
  // rdf:Bag. Anything that is neither a bag nor a seq becomes rdf:Alt.
  const std::string_view kind = arrayType.view().substr(beginsNoCase(arrayType.view(), "rdf:") ? 4 : 0);
  const char* const tag = sameNoCase(kind, "bag") ? "rdf:Bag" : sameNoCase(kind, "seq") ? "rdf:Seq" : "rdf:Alt";
  TreeNode* const array = description->appendNewChild(name.view())->appendNewChild(tag);
  for (int32_t i = 0; values->getStringUtf8(i, value); i++) array->appendNewChild("rdf:li", value.view());
  return frame.done(true);
}

bool ClsXmp::AddStructProp(ClsXml* xml, const XString& structName, const XString& propName, const XString& value) {
  MethodFrame frame(*this, "AddStructProp");
  frame.log.LogDataX("structName", structName);
  frame.log.LogDataX("propName", propName);
  frame.log.LogDataX("propVal", value);
  if (!checkName(propName, frame.log) || !checkValue(value.view(), frame.log)) return false;
  const Document document(*this, xml);
  const XString name = document.nameHere(structName);
  // The member's prefix can differ from the struct's and needs a namespace of its own. It is
  // looked up before a description may be added, so an unknown prefix leaves the tree alone.
  const std::string declaration = "xmlns:" + prefixOf(propName), uri = document.uriOf(prefixOf(propName));
  TreeNode* const description = uri.empty() ? nullptr : document.findOrAddDescription(name);
  if (!description) return false;

  TreeNode* const structure = findOrAddChild(*description, name.view());
  // The form is chosen only for a struct that has no children, member attributes or parseType yet;
  // an existing one keeps its own. RDF needs either the inner description or parseType "Resource"
  // before an element may hold further properties.
  if (!structure->getFirstChild() && !hasOnlyAttributes(*structure) &&
      !structure->attributes().hasAttribute("rdf:parseType")) {
    if (m_structInnerDescrip) {
      structure->appendNewChild(kDescription);
    } else {
      structure->attributes().addAttribute("rdf:parseType", "Resource");
    }
  }
  // Declared on the description, the prefix holds for the struct and whatever lies below it.
  if (!description->attributes().hasAttribute(declaration)) description->attributes().addAttribute(declaration, uri);
  // Asked only now, so that an inner description added above is found and receives the member.
  TreeNode* const members = membersOf(*structure);
  // Where the members are attributes, a new one becomes an attribute too: a struct with only
  // a:city gets a:zip beside it, not a child element.
  if (members->attributes().hasAttribute(propName.view()) || hasOnlyAttributes(*members)) {
    members->attributes().updateAttribute(propName.view(), value.view());
  } else {
    findOrAddChild(*members, propName.view())->setContent(value.view());
  }
  return frame.done(true);
}

// ---- reading properties ----

// Other programs write letters as references.
static bool appendMeaning(std::string_view stored, StringBuffer& out) {
  std::string text(stored);
  // Numeric references beyond ASCII are resolved as well, which decodeEntities would leave:
  // "&#233;" is read as é. Decoding happens in place, hence the copy.
  text.resize(xml::decodeEntitiesAndNumbers(text.data(), text.size()));
  return out.append(text);
}
static bool appendContent(const TreeNode& node, StringBuffer& out) {
  // In a CDATA section an ampersand is just a character, so "&lt;" there means those four
  // characters and must not be decoded.
  return node.isCdata() ? out.append(node.storedContent()) : appendMeaning(node.storedContent(), out);
}
static bool appendValue(const TreeNode& node, const XString& name, StringBuffer& out) {
  const auto attribute = node.attributes().find(name.view());
  // False means either that there is no such attribute or that the append failed.
  return attribute && appendMeaning(attribute->stored, out);
}

bool ClsXmp::getSimple(ClsXml* xml, const XString& propName, StringBuffer& out) {
  m_log.LogDataX("propName", propName);
  const Document document(*this, xml);
  const XString name = document.nameHere(propName);
  const TreeNode* const description = document.findDescription(name);
  if (!description) return false;
  // The element is asked before the attribute. Only its own content is read, so the items of an
  // array don't show up here but through GetArray.
  if (const TreeNode* const property = description->findChildWithTag(name.view())) return appendContent(*property, out);
  return appendValue(*description, name, out) || refuse("No prop name or attribute exists.", m_log);
}

bool ClsXmp::GetSimpleStr(ClsXml* xml, const XString& propName, XString& out) {
  MethodFrame frame(*this, "GetSimpleStr");
  return frame.done(getSimple(xml, propName, out.getUtf8Sb_rw()));
}

int32_t ClsXmp::GetSimpleInt(ClsXml* xml, const XString& propName) {
  MethodFrame frame(*this, "GetSimpleInt");
  StringBuffer text;
  // Failure gives -1, which a property with that very value gives too.
  return frame.done(getSimple(xml, propName, text)) ? text.intValue() : -1;
}

ClsStringArray* ClsXmp::GetArray(ClsXml* xml, const XString& propName) {
  MethodFrame frame(*this, "GetArray");
  frame.log.LogDataX("propName", propName);
  const Document document(*this, xml);
  const XString name = document.nameHere(propName);
  const TreeNode* const property = document.child(document.findOrAddDescription(name), name, "Array not found.");
  if (!property) return nullptr;
  const TreeNode* const array =
      property->getFirstChild() ? property->getFirstChild() : document.missing("Array not found (2).");
  return frame.done(listChildren(array, [](const TreeNode& item, StringBuffer& text) { appendContent(item, text); }));
}

bool ClsXmp::GetStructValue(ClsXml* xml, const XString& structName, const XString& propName, XString& out) {
  MethodFrame frame(*this, "GetStructValue");
  frame.log.LogDataX("structName", structName);
  frame.log.LogDataX("propName", propName);
  const Document document(*this, xml);
  TreeNode* const members = document.members(structName, "Struct does not exist.");
  // Attributes are tried first and without a complaint, since most structs hold elements; only the
  // second lookup logs a missing member.
  if (members && appendValue(*members, propName, out.getUtf8Sb_rw())) return frame.done(true);
  const TreeNode* const member = document.child(members, propName, "The struct has no such member.");
  return frame.done(member && appendContent(*member, out.getUtf8Sb_rw()));
}

ClsStringArray* ClsXmp::GetStructPropNames(ClsXml* xml, const XString& structName) {
  MethodFrame frame(*this, "GetStructPropNames");
  frame.log.LogDataX("structName", structName);
  const Document document(*this, xml);
  const TreeNode* const members = document.members(structName, "struct does not exist.");
  ClsStringArray* const names =
      listChildren(members, [](const TreeNode& member, StringBuffer& text) { text.setString(member.getTag()); });
  // Null also covers a struct that was not found, so members is certain to exist below.
  if (!names) return nullptr;
  for (const XmlAttribute& attribute : members->attributes()) {
    if (isMember(attribute)) names->appendUtf8(attribute.name);
  }
  return frame.done(names);
}

ClsXml* ClsXmp::GetProperty(ClsXml* xml, const XString& propName) {
  MethodFrame frame(*this, "GetProperty");
  frame.log.LogDataX("propName", propName);
  const Document document(*this, xml);
  const XString name = document.nameHere(propName);
  TreeNode* const property =
      document.child(document.findDescription(name), name, "Failed to find XML child with prop name.");
  return frame.done(handleOn(NodeRef(property)));
}

// ---- removing properties ----

bool ClsXmp::remove(const char* method, ClsXml* xml, const XString& propName) {
  MethodFrame frame(*this, method);
  frame.log.LogDataX("propName", propName);
  const Document document(*this, xml);
  const XString name = document.nameHere(propName);
  // A packet that has the xmpNote:HasExtendedXMP property continues elsewhere, so a name not found
  // here is no proof that the picture lacks it. Reporting success would mislead the script.
  if (!document.findHolder(name.view()) && document.findHolder("xmpNote:HasExtendedXMP"))
    return refuse("It may lie in the metadata beyond 64 KB, which only RemoveAllEmbedded removes.", frame.log);
  if (!document.findOrAddDescription(name)) return false;
  // Several descriptions may hold the same property. Each pass takes both forms out of one of
  // them, so the search moves on to the next and the loop ends when none is left.
  while (TreeNode* const description = document.findHolder(name.view())) {
    description->removeChildren(withTag(name.view()));
    description->attributes().removeAttribute(name.view());
    bool holdsMore = description->getNumChildren() > 0;
    for (const XmlAttribute& attribute : description->attributes()) {  // properties may be written as attributes
      holdsMore |= attribute.name != "rdf:about" && attribute.name != "about" && !attribute.name.starts_with("xmlns");
    }
    // A description with nothing but its about attribute and namespace declarations left says
    // nothing more and goes too. One that still has a child or an attribute such as "dc:format"
    // stays.
    if (!holdsMore) description->removeFromTree();
  }
  return frame.done(true);
}

bool ClsXmp::RemoveStructProp(ClsXml* xml, const XString& structName, const XString& propName) {
  MethodFrame frame(*this, "RemoveStructProp");
  frame.log.LogDataX("structName", structName);
  frame.log.LogDataX("propName", propName);
  const Document document(*this, xml);
  TreeNode* const members = document.members(structName, "struct not found.");
  if (!members) return false;
  // Both forms are removed, and a member that was never there still counts as success. The struct
  // itself stays, even when this was its last member.
  members->removeChildren(withTag(propName.view()));
  members->attributes().removeAttribute(propName.view());
  return frame.done(true);
}

}  // namespace tolvane
