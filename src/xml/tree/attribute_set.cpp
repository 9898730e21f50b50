/*
 * Reads and changes a packed list of NUL-ended names and values. Lookups walk the list in place,
 * even in the parser's source, while changes first copy it into owned memory through leaveSource.
 * For long lists a bookmark remembers the count and the last position, and since it belongs to
 * owned text, asking for it copies the list too.
 */
#include "xml/tree/attribute_set.h"

namespace tolvane {

static constexpr int32_t kFewAttributes = 32;  // need no bookmark

XmlText::Bookmark& AttributeSet::bookmark() {
  leaveSource();
  return m_text.bookmark();
}

int32_t AttributeSet::getNumAttributes() {
  // Ownership is tested first because bookmark() would copy a borrowed list. A count of 0 means
  // not yet counted.
  if (m_text.isOwned() && bookmark().count) return bookmark().count;
  int32_t count = 0;
  for (Iterator at = begin(); at != end(); ++at) ++count;
  if (count > kFewAttributes) bookmark().count = count;
  return count;
}

std::optional<XmlAttribute> AttributeSet::at(int32_t index) {
  if (index < 0 || m_text.isEmpty()) return {};
  XmlText::Bookmark none;
  // This must precede the iterator below, since bookmark() can move the text. After at(40), at(41)
  // takes one step from the mark, while at(35) starts again from the first.
  XmlText::Bookmark& mark = index > kFewAttributes ? bookmark() : none;
  if (mark.index > index) mark = {.count = mark.count};
  for (Iterator at(m_text.data() + mark.offset); at != end(); ++at, ++mark.index) {
    mark.offset = size_t((*at).name.data() - m_text.data());
    if (mark.index == index) return *at;
  }
  // The mark no longer fits together here: with 40 attributes, at(50) leaves index 40 but the
  // offset of attribute 39. Only the count is still good.
  mark = {.count = mark.count};
  return {};
}

std::optional<XmlAttribute> AttributeSet::find(std::string_view name) const {
  for (const XmlAttribute& attribute : *this) {
    if (attribute.name == name) return attribute;
  }
  return {};
}

bool AttributeSet::getValue(std::string_view name, StringBuffer& out) const {
  const auto attribute = find(name);
  return attribute && attribute->getValue(out);
}

bool AttributeSet::hasNameValue(std::string_view name, std::string_view value) const {
  std::string scratch;
  for (const XmlAttribute& attribute : *this) {
    // The search goes on after a different value, because the name may occur again.
    if (attribute.name == name && xml::decoded(attribute.stored, scratch) == value) return true;
  }
  return false;
}

bool AttributeSet::matchAttribute(const NameKey& name, bool caseSensitive, const char* pattern) const {
  std::string scratch;
  for (const auto& [ownName, stored] : *this) {
    if (!(caseSensitive ? name.matches(ownName.data()) : name.matchesIgnoringCase(ownName.data()))) continue;
    if (stored.empty() ? !*pattern : wildcardMatch(xml::decoded(stored, scratch).data(), pattern, true)) return true;
  }
  return false;
}

static std::string nameBytesOf(std::string_view name) {
  std::string kept(name);
  kept.resize(xml::keepNameBytes(kept.data(), kept.size()));
  return kept;
}

std::string AttributeSet::validName(std::string_view name) {
  std::string valid = nameBytesOf(name);
  if (xml::cannotBeginName(valid[0])) valid.insert(valid.begin(), 'A');
  return valid;
}

void AttributeSet::leaveSource() {
  if (m_text.isOwned()) return;
  Iterator last = begin();
  while (last != end()) ++last;
  // At the end the iterator's name is an empty view on the NUL that closes the list, so its
  // address marks where the copied range stops.
  m_text.assign({m_text.data(), (*last).name.data()});
}

void AttributeSet::append(std::string_view name, std::string_view value, std::string_view specials) {
  const auto beforeNul = [](std::string_view text) { return text.substr(0, text.find('\0')); };
  // A NUL inside would split the pair, and an empty name would read as the end of the list and
  // hide what follows.
  if (beforeNul(name).empty()) return;
  // The pair joins the list in one step, so that the list stays whole when memory runs out.
  XmlText pair;
  pair.append(beforeNul(name));
  pair.append({"", 1});
  xml::appendEscaped(beforeNul(value), specials, pair);
  leaveSource();
  // The extra byte is the NUL behind the value: "id" with "a" has a view of 4 bytes and adds 5.
  m_text.append({pair.data(), pair.view().size() + 1});
}

void AttributeSet::updateAttribute(std::string_view name, std::string_view value) {
  const std::string harmless = nameBytesOf(name);  // quotes and brackets would be written as markup
  removeAttribute(harmless);
  append(harmless, value, kEscaped);
}

bool AttributeSet::removeAttribute(std::string_view name) {
  if (!hasAttribute(name)) return false;
  leaveSource();
  m_text.shrink([&](char* text, size_t) {
    size_t size = 0;
    for (Iterator at = begin(); at != end();) {
      const XmlAttribute attribute = *at;
      ++at;
      if (attribute.name == name) continue;
      const size_t length = attribute.name.size() + attribute.stored.size() + 2;
      // Kept pairs slide left over removed ones. The write position never passes the pair being
      // read, so the rest of the list is still intact for the iterator.
      std::memmove(text + size, attribute.name.data(), length);
      size += length;
    }
    return size;
  });
  return true;
}

void AttributeSet::copyFrom(const AttributeSet& other) {
  AttributeSet copy;
  // The copy is built apart and swapped in when complete, so running out of memory leaves this set
  // as it was.
  for (const auto& [name, stored] : other) copy.addStored(name, stored);
  swap(copy);
}

void AttributeSet::swap(AttributeSet& other) {
  leaveSource();
  other.leaveSource();
  m_text.swapOwned(other.m_text);
}

}  // namespace tolvane
