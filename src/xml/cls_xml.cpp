// The Xml object itself, and how documents go in and out of it.
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "io/regular_file.h"
#include "io/staged_file.h"
#include "text/xml_charset.h"
#include "xml/cls_xml_frame.h"
#include "xml/tree/node_store.h"
#include "xml/tree/tree_info.h"

namespace tolvane {
namespace {

constexpr uint32_t kXmlClassCode = 25;
constexpr const char* kNewRootTag = "unnamed";
constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";
constexpr int64_t kTreeBytesPerTextByte = 3;  // an estimate, for the garbage collector

// "a.xml" names a file, while anything with a "<" or a size of 100 or more is taken as XML, even
// if it ends in ".xml".
bool namesFile(const StringBuffer& text) {
  constexpr uint32_t kLongestName = 99;
  return text.getSize() <= kLongestName && !text.containsChar('<') && text.endsWithIgnoreCase(".xml");
}

// A document that declares no encoding does so from now on.
bool declaresUtf8(TreeInfo& document, StringBuffer& charset) {
  // This must come before the value is read, and it changes the document even when the caller only
  // wants to write it.
  document.ensureEncoding();
  document.declaration.getValue("encoding", charset);
  return charset.isEmpty() || charset.equalsIgnoreCase("utf-8");
}

}  // namespace

ClsXml::ClsXml(NodeRef node) : m_node(std::move(node)) { m_classCode = kXmlClassCode; }

ClsXml* ClsXml::createNew() {
  try {
    ClsXml* const xml = createFromNode(TreeNode::createRoot(kNewRootTag));
    xml->m_answers = true;
    return xml;
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

// An empty reference gives null instead of an object, which keeps the rule that m_node is never
// empty.
ClsXml* ClsXml::createFromNode(NodeRef node) { return node ? new ClsXml(std::move(node)) : nullptr; }

NodeRef ClsXml::node() {
  const CritSecExitor lock(this);
  // The reference is copied under the lock, so the caller's element stays alive even if another
  // thread makes this handle load or clear meanwhile.
  return m_node;
}

// The caller holds the document's lock.
void ClsXml::countBytes() {
  m_heapBytes.store(m_loadedBytes + m_node->document().builtBytes, std::memory_order_relaxed);
}

void ClsXml::Clear() {
  const LightFrame frame(*this, "Clear");
  // Only this handle changes over. Others on the old document keep it alive and see no difference.
  m_node = TreeNode::createRoot(kNewRootTag);
  m_answers = true;
  m_loadedBytes = 0;
  m_heapBytes = 0;
}

// ---- Loading ----

bool ClsXml::loadBytes(DataBuffer& utf8, bool trimContent, LogBase& log) {
  const uint32_t size = utf8.getSize();
  NodeRef root = TreeNode::parseXmlDb(utf8, trimContent);
  if (!root) {
    log.LogError("The text holds no XML element.");
    log.LogDataUint32("numBytes", size);
    return false;
  }
  const CritSecExitor lock(this);
  // A text without an element has returned by now, with the old document untouched. Both settings
  // are read through this handle while m_node is still the old element, so that they carry over to
  // the new document.
  root->document().emitBom = get_EmitBom();
  root->document().emitCompact = get_EmitCompact();
  m_node = std::move(root);
  m_answers = true;
  // The product is formed in 64 bits, so a size near the 32-bit limit does not overflow. A text of
  // 1000 bytes counts as 3000.
  m_loadedBytes = size * kTreeBytesPerTextByte;
  m_heapBytes = m_loadedBytes;
  // The new document is already in place here. After a text such as "<a><b>" the result is false,
  // yet the handle stands on what was read.
  return m_node->document().isWhole || refuse("The text ends before the root element does.", log);
}

bool ClsXml::loadXmlText(std::string_view text, bool trimContent, LogBase& log) {
  DataBuffer copy;
  return NodeStore::copyText(text, copy) && loadBytes(copy, trimContent, log);
}

bool ClsXml::loadXml(const StringBuffer& text, bool trimContent, LogBase& log) {
  // Once the text counts as a file name there is no way back: if either step fails, the load
  // fails, and the name is not parsed as XML.
  if (namesFile(text)) return mayBeReadAsText(text.getString(), log) && loadXmlFile(text.getString(), trimContent, log);
  DataBuffer copy;
  // The flag is set before the text is copied in, so the buffer is marked for as long as it holds
  // the content.
  copy.setSecureFlag(text.isSecure());
  return NodeStore::copyText(text.view(), copy) && loadBytes(copy, trimContent, log);
}

bool ClsXml::loadXmlFile(const char* path, bool trimContent, LogBase& log) {
  DataBuffer bytes;
  // An empty file skips the conversion and goes on to loadBytes, which reports that there is no
  // element.
  return bytes.loadFileUtf8(std::string(trimmedView(xml::orEmpty(path))).c_str(), &log) &&
         (bytes.isEmpty() || bytes.convertXmlToUtf8(log)) && loadBytes(bytes, trimContent, log);
}

bool ClsXml::loadTextOrFile(XString& text, bool trimContent, LogBase& log) {
  if (namesFile(text.getUtf8Sb()))
    return mayBeReadAsText(text.getUtf8(), log) && loadXmlFile(text.getUtf8(), trimContent, log);
  DataBuffer bytes;
  bytes.setSecureFlag(text.isSecureX());
  // The buffer takes over the caller's text instead of copying it, so the text must not be used
  // afterwards. LoadSb therefore passes a copy of its own.
  return bytes.takeSb(text.getUtf8Sb_rw()) && loadBytes(bytes, trimContent, log);
}

bool ClsXml::LoadXml(XString&& text) {
  const LightFrame frame(*this, "LoadXml");
  return loadTextOrFile(text, true, frame.log);
}

bool ClsXml::LoadXml2(XString&& text, bool autoTrim) {
  const LightFrame frame(*this, "LoadXml2");
  return loadTextOrFile(text, autoTrim, frame.log);
}

bool ClsXml::LoadSb(ClsStringBuilder* text, bool autoTrim) {
  const LightFrame frame(*this, "LoadSb");
  XString copy;
  if (!text->GetAsString(copy)) return false;
  // This comes before loadTextOrFile so that it covers file names as well as XML.
  if (copy.getUtf8Sb().containsChar('\0')) return refuse("No XML can hold a NUL character.", frame.log);
  return loadTextOrFile(copy, autoTrim, frame.log);
}

bool ClsXml::LoadBd(ClsBinData* bytes, bool autoTrim) {
  const LightFrame frame(*this, "LoadBd");
  DataBuffer copy;
  return bytes->GetBinary(copy) && (copy.isEmpty() || copy.convertXmlToUtf8(frame.log)) &&
         loadBytes(copy, autoTrim, frame.log);
}

bool ClsXml::loadFileInFrame(const char* method, const XString& path, bool trimContent) {
  const LightFrame frame(*this, method);
  frame.log.LogDataX("path", path);
  const bool ok = loadXmlFile(path.getUtf8(), trimContent, frame.log);
  logSuccessFailed(ok);
  return ok;
}

bool ClsXml::LoadXmlFile(const XString& path) { return loadFileInFrame("LoadXmlFile", path, true); }

bool ClsXml::LoadXmlFile2(const XString& path, bool autoTrim) {
  return loadFileInFrame("LoadXmlFile2", path, autoTrim);
}

// ---- Writing ----

static bool emit(TreeNode& element, XmlLayout layout, StringBuffer& out, LogBase& log) {
  // Only a root gets its encoding completed here, and before the text is written, so that the
  // declaration in front already names it.
  if (!element.getParent()) element.document().ensureEncoding();
  return element.emitXml(layout, out) || refuse("The XML text is too large.", log);
}

bool ClsXml::getXml(bool compact, StringBuffer& out, LogBase& log) {
  const Lock element(*this);
  return emit(*element, {.compact = compact, .declaration = m_emitXmlDecl}, out, log);
}

bool ClsXml::toXString(XString& out) {
  LogNull log;
  out.clear();
  return getXml(get_EmitCompact(), out.getUtf8Sb_rw(), log);
}

bool ClsXml::getEncodedXml(DataBuffer& out, LogBase& log) {
  const Lock element(*this);
  TreeInfo& document = element->document();
  StringBuffer charset, text;
  XmlLayout layout{.compact = document.emitCompact, .declaration = m_emitXmlDecl};
  // What declares nothing is read as UTF-8: a part of a document, or one without its declaration.
  const bool isDeclared = layout.declaration && !element->getParent();
  // Both a child element of an ISO-8859-1 document and a root whose declaration is switched off
  // are written as UTF-8 here, since nothing in the output would tell a reader otherwise.
  if (declaresUtf8(document, charset) || !isDeclared) {
    // The text is appended behind the mark, so the mark has to go in first.
    if (document.emitBom) text.append(kUtf8Mark);
    return emit(*element, layout, text, log) && out.takeSb(text);
  }
  XmlLetters letters(charset.getString());
  // The first round writes without letters. Only if encodeXml then fails does a second round write
  // the element again with the letters of the declared charset. A failure of emit ends both rounds
  // at once.
  for (XmlLetters* const plain : {static_cast<XmlLetters*>(nullptr), &letters}) {
    layout.letters = plain;
    // Writing appends, so without this the second round would follow the text of the first. The
    // memory is kept for reuse.
    text.clearKeepCapacity();
    if (!emit(*element, layout, text, log)) return false;
    if (encodeXml(text.view(), charset.getString(), document.emitBom, out, log)) return true;
  }
  return refuse("The XML cannot be written in its declared encoding.", "encoding", charset, log);
}

bool ClsXml::saveXml(const char* path, LogBase& log) {
  DataBuffer bytes;
  const std::string name(trimmedView(xml::orEmpty(path)));
  // All bytes are ready before the file is touched, so an element that cannot be encoded leaves an
  // existing file as it was. Either failure is logged with the path.
  return (getEncodedXml(bytes, log) && StagedFile::saveEdited(name.c_str(), bytes.view(), log)) ||
         refuse("Failed to write the XML file.", "path", name.c_str(), log);
}

bool ClsXml::GetXml(XString& out) {
  const XmlFrame frame(*this, "GetXml");
  return getXml(get_EmitCompact(), out.getUtf8Sb_rw(), frame.log);
}

bool ClsXml::GetXmlSb(ClsStringBuilder* out) {
  const LightFrame frame(*this, "GetXmlSb");
  StringBuffer text;
  // The XML is built in a text of its own and appended only when complete, so a failed write
  // leaves nothing half done in the caller's object. GetXmlBd works the same way.
  return getXml(get_EmitCompact(), text, frame.log) && out->appendUtf8(text.view());
}

bool ClsXml::GetXmlBd(ClsBinData* out) {
  const LightFrame frame(*this, "GetXmlBd");
  DataBuffer bytes;
  return getEncodedXml(bytes, frame.log) && out->AppendBinary(bytes);
}

bool ClsXml::SaveXml(const XString& path) {
  const LightFrame frame(*this, "SaveXml");
  return saveXml(path.getUtf8(), frame.log);
}

}  // namespace tolvane
