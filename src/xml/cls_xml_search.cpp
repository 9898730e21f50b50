// How an Xml handle searches its subtree and sorts its children.
#include <optional>

#include "xml/cls_xml_frame.h"
#include "xml/tree/xml_sort.h"

namespace tolvane {
namespace {

using xml::orEmpty;
using By = XmlSortOrder::By;

auto withContentLike(const char* pattern) {
  return [=](const TreeNode& node) { return node.contentMatches(pattern, true); };
}

auto withAttributeUnderAnyTag(std::string_view key, std::string_view name, bool caseSensitive, const char* pattern) {
  key = trimmedView(key);
  const bool anyTag = key.empty() || key == "*";
  return withAttribute(anyTag ? std::nullopt : std::optional(key), trimmedView(name), caseSensitive, pattern);
}

// Its parts bear its own prefix or none.
bool isSignature(const TreeNode& node) {
  const char* const name = NameKey::afterPrefix(node.getTag());
  const auto hasPart = [&](const char* part) {
    return node.findChildWithTag(std::string(node.getTag(), name).append(part)) || node.findChildWithTag(part);
  };
  return std::string_view(name) == "Signature" && hasPart("SignedInfo") && hasPart("SignatureValue");
}

}  // namespace

// ---- Searching ----

template <class Test>
NodeRef ClsXml::search(const char* method, ClsXml* after, const Test& test) {
  const NodeRef start = after ? after->node() : NodeRef();
  std::optional<LightFrame> frame;
  if (method) frame.emplace(*this, method);
  return NodeRef(Lock(*this)->search(start.get(), std::cref(test)));
}

ClsXml* ClsXml::searchForTag(ClsXml* after, const char* key) {
  return handleOnFound(search(nullptr, after, withTag(trimmedView(orEmpty(key)))));
}

ClsXml* ClsXml::SearchForTag(ClsXml* after, const XString& key) {
  return handleOnFound(search("SearchForTag", after, withTag(trimmedView(key.view()))));
}

bool ClsXml::SearchForTag2(ClsXml* after, const XString& key) {
  return moveToFound(search("SearchForTag2", after, withTag(trimmedView(key.view()))));
}

ClsXml* ClsXml::SearchForContent(ClsXml* after, const XString& tag, const XString& pattern) {
  return handleOnFound(
      search("SearchForContent", after, withTagAndContentLike(trimmedView(tag.view()), pattern.getUtf8())));
}

bool ClsXml::SearchForContent2(ClsXml* after, const XString& tag, const XString& pattern) {
  return moveToFound(
      search("SearchForContent2", after, withTagAndContentLike(trimmedView(tag.view()), pattern.getUtf8())));
}

ClsXml* ClsXml::SearchAllForContent(ClsXml* after, const XString& pattern) {
  return handleOnFound(search("SearchAllForContent", after, withContentLike(pattern.getUtf8())));
}

bool ClsXml::SearchAllForContent2(ClsXml* after, const XString& pattern) {
  return moveToFound(search("SearchAllForContent2", after, withContentLike(pattern.getUtf8())));
}

ClsXml* ClsXml::searchForAttribute(ClsXml* after, const char* key, const char* attrName, bool caseSensitive,
                                   const char* pattern) {
  const auto test = withAttributeUnderAnyTag(orEmpty(key), orEmpty(attrName), caseSensitive, orEmpty(pattern).data());
  return handleOnFound(search(nullptr, after, test));
}

ClsXml* ClsXml::SearchForAttribute(ClsXml* after, const XString& key, const XString& attrName, const XString& pattern) {
  const auto test = withAttributeUnderAnyTag(key.view(), attrName.view(), true, pattern.getUtf8());
  return handleOnFound(search("SearchForAttribute", after, test));
}

bool ClsXml::SearchForAttribute2(ClsXml* after, const XString& key, const XString& attrName, const XString& pattern) {
  const auto test = withAttributeUnderAnyTag(key.view(), attrName.view(), true, pattern.getUtf8());
  return moveToFound(search("SearchForAttribute2", after, test));
}

void ClsXml::findSignatures(std::vector<XmlPtr>& found, LogBase& log) {
  const Lock lock(*this);
  const LogContextExitor context(log, "findSignatures");
  for (LevelWalk walk(*m_node); TreeNode* node = walk.current(); walk.next()) {
    if (isSignature(*node)) found.push_back(XmlPtr(handleOn(node)));
  }
  log.LogDataInt64("numSignaturesFound", int64_t(found.size()));
}

// ---- Sorting ----

void ClsXml::sort(const char* method, XmlSortOrder order) {
  const XmlFrame frame(*this, method);
  order.ignoreCase = m_sortCaseInsensitive;
  sortChildren(*m_node, order);
}

void ClsXml::SortByTag(bool ascending) { sort("SortByTag", {.by = By::Tag, .ascending = ascending}); }

void ClsXml::SortByContent(bool ascending) { sort("SortByContent", {.by = By::Content, .ascending = ascending}); }

void ClsXml::SortByAttribute(const XString& attrName, bool ascending) {
  sort("SortByAttribute", {.by = By::Attribute, .attribute = attrName.view(), .ascending = ascending});
}

void ClsXml::SortByAttributeInt(const XString& attrName, bool largestFirst) {
  sort("SortByAttributeInt",
       {.by = By::Attribute, .attribute = attrName.view(), .ascending = !largestFirst, .asNumber = true});
}

void ClsXml::SortRecordsByContent(const XString& key, bool ascending) {
  sort("SortRecordsByContent", {.by = By::Content, .field = key.view(), .ascending = ascending});
}

void ClsXml::SortRecordsByContentInt(const XString& key, bool ascending) {
  sort("SortRecordsByContentInt", {.by = By::Content, .field = key.view(), .ascending = ascending, .asNumber = true});
}

void ClsXml::SortRecordsByAttribute(const XString& key, const XString& attrName, bool ascending) {
  sort("SortRecordsByAttribute",
       {.by = By::Attribute, .attribute = attrName.view(), .field = key.view(), .ascending = ascending});
}

}  // namespace tolvane
