// How an Xml handle changes contents.
#include <algorithm>

#include "core/string/number_text.h"
#include "core/string/text_view.h"
#include "text/content_coding.h"
#include "xml/cls_xml_frame.h"

namespace tolvane {

using xml::orEmpty;

bool ClsXml::setContentUtf8(const char* text) {
  Lock(*this)->setContent(orEmpty(text));
  return true;
}

bool ClsXml::AppendToContent(const XString& text) {
  const XmlFrame frame(*this, "AppendToContent");
  m_node->appendContent(text.getUtf8());
  return true;
}

// ---- At a path ----

bool ClsXml::UpdateAt(const XString& path, bool autoCreate, const XString& value) {
  const XmlFrame frame(*this, "UpdateAt");
  TreeNode* node = atPath(path.view(), autoCreate, frame.log);
  node ? node->setContent(value.getUtf8()) : logSuccessFailed(false);
  return node != nullptr;
}

bool ClsXml::updateChildContent(const char* path, const char* text) {
  const Lock lock(*this);
  LogNull log;
  TreeNode* node = atPath(orEmpty(path), true, log);
  if (node) node->setContent(orEmpty(text));
  return node != nullptr;
}

bool ClsXml::updateChildContentInt(const char* path, int64_t value) {
  return updateChildContent(path, std::to_string(value).c_str());
}

void ClsXml::UpdateChildContent(const XString& path, const XString& value) {
  const XmlFrame frame(*this, "UpdateChildContent");
  updateChildContent(path.getUtf8(), value.getUtf8());
}

void ClsXml::UpdateChildContentInt(const XString& path, int64_t value) {
  const XmlFrame frame(*this, "UpdateChildContentInt");
  updateChildContentInt(path.getUtf8(), value);
}

// ---- Counters and sums ----

std::string sumOf(const StringBuffer& number, int64_t amount) {
  constexpr size_t kMostDigits = 18, kMostDecimals = 9;
  std::string digits(trimmedView(number.view()));
  const size_t point = digits.find('.');
  const size_t decimals = point == digits.npos ? 0 : digits.size() - point - 1;
  const bool isDecimal = decimals > 0 && decimals <= kMostDecimals && digits.size() <= kMostDigits &&
                         digits.find_first_not_of("-0123456789.") == digits.npos;
  int64_t one = 1, sum;
  for (size_t i = 0; isDecimal && i < decimals; ++i) one *= 10;
  if (!isDecimal || __builtin_mul_overflow(amount, one, &sum) ||
      __builtin_add_overflow(parseInt64(digits.erase(point, 1).c_str()), sum, &sum)) {
    return std::to_string(wholePartOf(number.getString()) + std::clamp(amount, -kMostCountable, kMostCountable));
  }
  std::string result = std::to_string(std::abs(sum));
  if (result.size() <= decimals) result.insert(0, decimals + 1 - result.size(), '0');
  return (sum < 0 ? "-" : "") + result.insert(result.size() - decimals, 1, '.');
}

static void addTo(TreeNode& node, int64_t amount) {
  StringBuffer number;
  node.copyDecodedContent(number);
  node.setContent(sumOf(number, amount));
}

void ClsXml::AddToContent(int64_t amount) {
  const XmlFrame frame(*this, "AddToContent");
  addTo(*m_node, amount);
}

void ClsXml::AddToChildContent(const XString& key, int64_t amount) {
  const XmlFrame frame(*this, "AddToChildContent");
  TreeNode* child = m_node->findChildWithTag(key.view());
  if (!child) child = appendChildAtPath(key.view(), "", frame.log);
  if (child) addTo(*child, amount);
}

// ---- Encoded words, as in mail headers, and entities ----

bool ClsXml::BEncodeContent(const XString& charset, const DataBuffer& data) {
  const XmlFrame frame(*this, "BEncodeContent");
  StringBuffer word;
  return !data.isEmpty() && word.append3("=?", charset.getUtf8(), "?B?") &&
         word.appendBase64(data.getData(), data.getSize()) && word.append("?=") && setContentUtf8(word.getString());
}

bool ClsXml::QEncodeContent(const XString& charset, const DataBuffer& data) {
  const XmlFrame frame(*this, "QEncodeContent");
  const char* name = charset.isEmpty() ? "utf-8" : charset.getUtf8();
  StringBuffer words;
  return !data.isEmpty() && ContentCoding().encodeQEncodedWords(data.getData(), data.getSize(), name, words) &&
         setContentUtf8(words.getString());
}

bool ClsXml::DecodeContent(DataBuffer& out) {
  const XmlFrame frame(*this, "DecodeContent");
  StringBuffer content;
  if (!m_node->copyDecodedContent(content)) return false;
  const bool hasWords = content.containsSubstringNoCase("?Q?") || content.containsSubstringNoCase("?B?");
  return hasWords ? ContentCoding::decodeEncodedWordsRaw(content, out) : out.takeSb(content);
}

bool ClsXml::DecodeEntities(const XString& text, XString& out) {
  const LightFrame frame(*this, "DecodeEntities");
  if (!out.copyFromX(text)) return false;
  out.entityDecode();
  return true;
}

}  // namespace tolvane
