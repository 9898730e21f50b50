// Zip: finding entries, and listing them.
#include <algorithm>
#include <map>

#include "archive/zip/cls_zip.h"
#include "archive/zip/cls_zip_entry.h"
#include "archive/zip/zip_system.h"
#include "xml/tree/tree_info.h"
#include "xml/tree/tree_node.h"

namespace tolvane {

ClsZipEntry* ClsZip::handleOn(uint64_t id) const { return id ? ClsZipEntry::createForEntry(m_system, id) : nullptr; }
ClsZipEntry* ClsZip::handleOn(const ZipEntryPtr& entry) const { return handleOn(entry ? entry->id : 0); }

ClsZipEntry* ClsZip::FirstEntry() {
  MethodFrame frame(*this, "FirstEntry");
  return frame.done(handleOn(m_system->entryAt(0)));
}

ClsZipEntry* ClsZip::GetEntryByID(int32_t id) {
  MethodFrame frame(*this, "GetEntryByID");
  return frame.done(handleOn(m_system->findEntryByShortId(id)));
}

ClsZipEntry* ClsZip::GetEntryByIndex(int32_t index) {
  MethodFrame frame(*this, "GetEntryByIndex");
  const ZipEntryPtr entry = m_system->entryAt(index);
  if (entry) {
    frame.log.LogDataLong("entryType", entry->kind());
    frame.log.LogDataInt64("entryId", entry->id);
  } else {
    frame.log.LogError("Index out of range");
    frame.log.LogDataLong("index", index);
    frame.log.LogDataInt64("numEntries", m_system->getEntryCount());
  }
  return frame.done(handleOn(entry));
}

static bool isGiven(const XString& text, LogBase& log) {
  if (text.isEmpty()) log.LogError("null parameter");
  return !text.isEmpty();
}

ClsZipEntry* ClsZip::GetEntryByName(const XString& name) {
  MethodFrame frame(*this, "GetEntryByName");
  if (!isGiven(name, frame.log)) return nullptr;
  frame.log.LogDataX("entryToFind", name);
  frame.log.LogDataLong("caseSensitive", m_system->settings()->caseSensitive);
  const ZipEntryPtr entry = m_system->findEntryByName(name.view());
  if (entry) {
    frame.log.LogInfo("Found entry and returning ZipEntry object...");
  } else {
    frame.log.LogDataX("filename", name);
    frame.log.LogError("File not found in zip archive");
  }
  return frame.done(handleOn(entry));
}

ClsZipEntry* ClsZip::FirstMatchingEntry(const XString& pattern) {
  MethodFrame frame(*this, "FirstMatchingEntry");
  if (!isGiven(pattern, frame.log)) return nullptr;
  frame.log.LogDataX("pattern", pattern);
  const ZipEntryPtr entry = m_system->nextEntry(0, pattern.getUtf8());
  if (entry)
    frame.log.LogData("match", entry->getFileName().c_str());
  else
    frame.log.LogError("Matching file not found in zip archive.");
  return frame.done(handleOn(entry));
}

// ---- the listing ----

namespace {

// Directories stand in the order in which they came up; the files follow them, sorted.
class Listing {
 public:
  explicit Listing(TreeNode& root) : m_root(root) {}

  void add(const ZipEntryBase& entry) {
    const std::string name = asXmlText(withSlashes(entry.getFileName()));
    std::string_view rest = name;
    if (rest.ends_with('/')) rest.remove_suffix(1);
    TreeNode* directory = &m_root;
    size_t slash;
    for (int depth = 0; depth < kDeepest && (slash = rest.find('/')) != rest.npos; ++depth) {
      directory = directoryIn(directory, rest.substr(0, slash));
      rest.remove_prefix(slash + 1);
    }
    if (entry.isDirectory())
      directoryIn(directory, rest);
    else
      m_files.emplace_back(rest, directory);
  }

  void finish() {
    std::sort(m_files.begin(), m_files.end());
    for (const auto& [name, directory] : m_files) directory->appendNewChild("file", name);
  }

 private:
  // What lies deeper stays one name: the indentation of a hostile one would take gigabytes.
  static constexpr int kDeepest = 256;

  TreeNode* directoryIn(TreeNode* parent, std::string_view name) {
    TreeNode*& node = m_directories[{parent, std::string(name)}];
    if (node) return node;
    node = parent->appendNewChild("dir");
    node->attributes().addAttribute("name", name);
    return node;
  }

  TreeNode& m_root;
  std::map<std::pair<TreeNode*, std::string>, TreeNode*> m_directories;
  std::vector<std::pair<std::string, TreeNode*>> m_files;
};

}  // namespace

bool ClsZip::GetDirectoryAsXML(XString& out) {
  MethodFrame frame(*this, "GetDirectoryAsXML");
  const NodeRef root = TreeNode::createRoot("zip_contents");
  root->document().ensureEncoding();
  Listing listing(*root);
  for (const ZipEntryPtr& entry : m_system->entries()) listing.add(*entry);
  listing.finish();
  StringBuffer text;
  return frame.done(root->emitXml({}, text) && out.takeUtf8Sb(text));
}

}  // namespace tolvane
