// The Xml object itself, and how documents go in and out of it.
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "io/file_sys.h"
#include "io/regular_file.h"
#include "io/staged_file.h"
#include "text/encoding_convert.h"
#include "xml/cls_xml_frame.h"
#include "xml/tree/node_store.h"
#include "xml/tree/tree_info.h"

namespace tolvane {
namespace {

constexpr uint32_t kXmlClassCode = 25;
constexpr const char* kNewRootTag = "unnamed";
constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";
constexpr int64_t kTreeBytesPerTextByte = 3;  // an estimate, for the garbage collector

bool namesFile(const StringBuffer& text) {
  constexpr uint32_t kLongestName = 99;
  return text.getSize() <= kLongestName && !text.containsChar('<') && text.endsWithIgnoreCase(".xml");
}

// A document that declares no encoding does so from now on.
bool declaresUtf8(TreeInfo& document, StringBuffer& charset) {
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

ClsXml* ClsXml::createFromNode(NodeRef node) { return node ? new ClsXml(std::move(node)) : nullptr; }

NodeRef ClsXml::node() {
  const CritSecExitor lock(this);
  return m_node;
}

// The caller holds the document's lock.
void ClsXml::countBytes() {
  m_heapBytes.store(m_loadedBytes + m_node->document().builtBytes, std::memory_order_relaxed);
}

void ClsXml::Clear() {
  const LightFrame frame(*this, "Clear");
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
  root->document().emitBom = get_EmitBom();
  root->document().emitCompact = get_EmitCompact();
  m_node = std::move(root);
  m_answers = true;
  m_loadedBytes = size * kTreeBytesPerTextByte;
  m_heapBytes = m_loadedBytes;
  return true;
}

bool ClsXml::loadXmlText(std::string_view text, bool trimContent, LogBase& log) {
  DataBuffer copy;
  return NodeStore::copyText(text, copy) && loadBytes(copy, trimContent, log);
}

bool ClsXml::loadXml(const StringBuffer& text, bool trimContent, LogBase& log) {
  if (namesFile(text)) return mayBeReadAsText(text.getString(), log) && loadXmlFile(text.getString(), trimContent, log);
  DataBuffer copy;
  copy.setSecureFlag(text.isSecure());
  return NodeStore::copyText(text.view(), copy) && loadBytes(copy, trimContent, log);
}

bool ClsXml::loadXmlFile(const char* path, bool trimContent, LogBase& log) {
  DataBuffer bytes;
  return bytes.loadFileUtf8(std::string(trimmedView(xml::orEmpty(path))).c_str(), &log) &&
         (bytes.isEmpty() || bytes.convertXmlToUtf8(log)) && loadBytes(bytes, trimContent, log);
}

bool ClsXml::loadTextOrFile(XString& text, bool trimContent, LogBase& log) {
  if (namesFile(text.getUtf8Sb()))
    return mayBeReadAsText(text.getUtf8(), log) && loadXmlFile(text.getUtf8(), trimContent, log);
  DataBuffer bytes;
  bytes.setSecureFlag(text.isSecureX());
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
  return text->GetAsString(copy) && loadTextOrFile(copy, autoTrim, frame.log);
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

bool ClsXml::getXml(bool compact, StringBuffer& out, LogBase& log) {
  const Lock element(*this);
  if (!element->getParent()) element->document().ensureEncoding();
  if (element->emitXml({.compact = compact, .declaration = m_emitXmlDecl}, out)) return true;
  return refuse("The XML text is too large.", log);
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
  const bool isUtf8 = declaresUtf8(document, charset);
  if (isUtf8 && document.emitBom) text.append(kUtf8Mark);
  if (!getXml(document.emitCompact, text, log)) return false;
  if (isUtf8) return out.takeSb(text);

  EncodingConvert convert;
  const bool ok =
      document.emitBom
          ? convert.convertToCharsetWithPreamble(CodePage::utf8, charset, text.getString(), text.getSize(), out, log)
          : convert.convertToCharset(CodePage::utf8, charset, text.getString(), text.getSize(), out, log);
  if (!ok) {
    log.LogError("The XML cannot be written in its declared encoding.");
    log.LogDataSb("encoding", charset);
  }
  return ok;
}

bool ClsXml::saveXml(const char* path, LogBase& log) {
  const Lock element(*this);
  const std::string name(trimmedView(xml::orEmpty(path)));
  TreeInfo& document = element->document();
  if (StringBuffer charset; !declaresUtf8(document, charset)) {
    DataBuffer bytes;  // converted first, so that a failure leaves the file alone
    return getEncodedXml(bytes, log) && FileSys::writeFileDb(name.c_str(), bytes, &log);
  }
  StagedFile file;
  const auto write = [&](std::string_view piece) {
    return file.writeBytesPM(piece.data(), piece.size(), nullptr, log);
  };
  const bool ok = file.beginPermitted(name.c_str(), 0, {}, log) && (!document.emitBom || write(kUtf8Mark)) &&
                  element->emitXml({.compact = document.emitCompact, .declaration = m_emitXmlDecl}, write) &&
                  file.commit(log);
  if (!ok) {
    log.LogError("Failed to write the XML file.");
    log.LogData("path", name.c_str());
  }
  return ok;
}

bool ClsXml::GetXml(XString& out) {
  const XmlFrame frame(*this, "GetXml");
  return getXml(get_EmitCompact(), out.getUtf8Sb_rw(), frame.log);
}

bool ClsXml::GetXmlSb(ClsStringBuilder* out) {
  const LightFrame frame(*this, "GetXmlSb");
  StringBuffer text;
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
