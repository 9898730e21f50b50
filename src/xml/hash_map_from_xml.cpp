// Reads back what _qxHashMap::toXml writes.
#include <map>

#include "core/lists/hash_map.h"
#include "core/string/string_buffer.h"
#include "xml/tree/tree_info.h"
#include "xml/tree/tree_node.h"
#include "xml/tree/xml_text.h"

namespace tolvane {
namespace {

// Older texts name single bytes, also those within a UTF-8 character.
const auto& byteOfEntity() {
  // Built on the first call, which the language guards against a race between threads. It is
  // allocated and not freed, so it stays usable while other static objects are destroyed.
  static const auto& table = *new auto([] {
    std::map<std::string, char, std::less<>> entities;
    for (int byte = 0x80; byte <= UINT8_MAX; ++byte) {
      StringBuffer text;
      text.appendChar(char(byte));
      text.encodeHtmlEntitiesAnsi();
      // A byte that the encoder leaves as one character has no entity and stays out of the table,
      // so no key is empty.
      if (text.getSize() > 1) entities.emplace(text.view(), char(byte));
    }
    return entities;
  }());
  return table;
}

std::string textOf(const TreeNode* node) {
  constexpr size_t kLongestEntity = 8;
  std::string_view stored = node ? node->storedContent() : "";
  if (node && node->isCdata()) return std::string(stored);
  const auto& entities = byteOfEntity();
  std::string text;
  while (!stored.empty()) {
    // Looks at most eight characters ahead, just enough for `&eacute;`. Without a semicolon there,
    // npos + 1 wraps to 0, the key is empty, and the ampersand is copied as it stands.
    const auto entity = stored[0] == '&'
                            ? entities.find(stored.substr(0, stored.substr(0, kLongestEntity).find(';') + 1))
                            : entities.end();
    text += entity != entities.end() ? entity->second : stored[0];
    stored.remove_prefix(entity != entities.end() ? entity->first.size() : 1);
  }
  text.resize(xml::decodeEntitiesAndNumbers(text.data(), text.size()));
  return text;
}

}  // namespace

bool _qxHashMap::addFromXml(const StringBuffer& xmlText, LogBase&) {
  const NodeRef root = TreeNode::parseXml(xmlText.view(), false);
  for (TreeNode* entry = root ? root->getFirstChild() : nullptr; entry; entry = entry->getNextSibling()) {
    if (entry->getNumChildren() == 0) continue;
    if (!insertString(textOf(entry->getChild(0)).c_str(), textOf(entry->getChild(1)).c_str())) return false;
  }
  // Entries are inserted before this is known, so the map can hold some of them although the
  // result is false.
  return root && root->document().isWhole;
}

}  // namespace tolvane
