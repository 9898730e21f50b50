// Reads XML in one pass and never refuses it: end tags close whatever is open, comments are dropped, and where the text
// ends, the tree so far is the result. No entity is expanded and nothing is fetched.
//
// Tags, attributes and contents stay in the source, ended by a NUL that is written over what was read already. Only
// texts that have to be joined are copied.
#include <algorithm>
#include <array>

#include "core/bytes/simd.h"
#include "core/log/log_base.h"
#include "xml/canon/xml_dtd.h"
#include "xml/tree/node_store.h"
#include "xml/tree/tree_info.h"
#include "xml/tree/tree_node.h"
#include "xml/tree/xml_brackets.h"

namespace tolvane {
namespace {

constexpr std::string_view kCdataStart = "![CDATA[", kCommentStart = "!--";

constexpr auto kIsNameByte = [] {
  std::array<bool, 256> table{};
  for (size_t c = 0; c < table.size(); ++c) table[c] = xml::isNameByte(char(c));
  return table;
}();

// All of these stop at the NUL that ends the source.

bool beginsWith(const char* at, std::string_view word) {
  return *at == word[0] && std::strncmp(at, word.data(), word.size()) == 0;
}

[[gnu::noinline]] char* skipLongBlanks(char* at) {
  for (;; at += sizeof(__m128i)) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at));
    const auto equal = [&](char c) { return _mm_cmpeq_epi8(bytes, _mm_set1_epi8(c)); };
    const int others = 0xFFFF ^ _mm_movemask_epi8(equal(' ') | equal('\n') | equal('\r') | equal('\t'));
    if (others) return at + __builtin_ctz(unsigned(others));
  }
}

// Mostly there is none, or one, or an indented line.
[[gnu::always_inline]] inline char* skipBlanks(char* at) {
  return !isTextSpace(*at) || !isTextSpace(*++at) ? at : skipLongBlanks(at);
}

// Most names are shorter than a vector.
[[gnu::always_inline]] inline char* skipNameBytes(char* at) {
  static_assert(NodeStore::kPadding >= sizeof(__m128i));
  const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at));
  const auto isAmong = [](__m128i bytes, char first, char last) {  // moved up to the greatest values that there are
    return _mm_cmpgt_epi8(_mm_add_epi8(bytes, _mm_set1_epi8(char(0x7F - last))),
                          _mm_set1_epi8(char(0x7F - last + first - 1)));
  };
  const __m128i letters = isAmong(_mm_or_si128(bytes, _mm_set1_epi8(' ')), 'a', 'z');
  const __m128i others = isAmong(bytes, '0', ':') | isAmong(bytes, '-', '.') |
                         _mm_cmpeq_epi8(bytes, _mm_set1_epi8('_')) | _mm_cmpeq_epi8(bytes, _mm_set1_epi8('!'));
  const unsigned end = 0xFFFF ^ unsigned(_mm_movemask_epi8(bytes | letters | others));  // with all beyond ASCII
  if (end) return at + __builtin_ctz(end);
  at += sizeof bytes;
  while (kIsNameByte[uint8_t(*at)]) ++at;
  return at;
}

// Like memmove, to a lower address. Most pieces are too short to pay for the call.
[[gnu::always_inline]] inline void moveDown(char* to, const char* from, size_t size) {
  const auto moveEnds = [&]<class Word>(Word) {
    Word first, last;
    std::memcpy(&first, from, sizeof first);
    std::memcpy(&last, from + size - sizeof last, sizeof last);
    std::memcpy(to, &first, sizeof first);
    std::memcpy(to + size - sizeof last, &last, sizeof last);
  };
  if (size > 2 * sizeof(uint64_t)) {
    std::memmove(to, from, size);
  } else if (size >= sizeof(uint64_t)) {
    moveEnds(uint64_t());
  } else if (size >= sizeof(uint32_t)) {
    moveEnds(uint32_t());
  } else {
    for (size_t i = 0; i < size; ++i) to[i] = from[i];
  }
}

// Most runs are too short to pay for a call into the C library.
char* findEither(char* at, char a, char b) {
  static_assert(NodeStore::kPadding >= sizeof(__m128i));
  for (;; at += sizeof(__m128i)) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at));
    const auto equal = [&](char c) { return _mm_cmpeq_epi8(bytes, _mm_set1_epi8(c)); };
    const int found = _mm_movemask_epi8(equal(a) | equal(b) | equal(0));
    if (found) return at + __builtin_ctz(unsigned(found));
  }
}

char* find(char* at, char c) { return findEither(at, c, c); }

char* find(char* at, std::string_view word) {
  while (*(at = find(at, word[0])) && !beginsWith(at, word)) ++at;
  return at;
}

char* findAnyOf(char* at, const char* set) { return at + std::strcspn(at, set); }

char* skipPast(char* at, std::string_view word) {
  at = find(at, word);
  return *at ? at + word.size() : at;
}

}  // namespace

class XmlParser {
 public:
  XmlParser(DataBuffer& text, bool trimContent)
      : m_store(NodeStore::create(text)), m_at(m_store->text()), m_trimContent(trimContent) {}

  NodeRef parse() {
    while (!m_document->m_root && *(m_at = skipPast(m_at, "<"))) readMarkup();
    while (m_current) {
      readRegular();
      if (!m_current || !readText()) break;
      readMarkup();
    }
    if (m_document->m_root) m_document->isWhole = isWhole();
    return NodeRef(m_document->m_root ? m_document.release()->m_root : nullptr);
  }

 private:
  bool skip(char c) { return *m_at == c && ++m_at; }

  // Elements that nobody closed are no break, as long as the root has an end tag.
  bool isWhole() const {
    if (!m_lastEndTag) return !m_current && m_at[-1] == '>';
    char* const begin = skipBlanks(m_lastEndTag);
    char* const end = skipNameBytes(begin);
    const std::string_view name(begin, end);
    return *skipBlanks(end) == '>' && (!m_current || name == m_document->m_root->m_tag.view());
  }

  // Contents, and the tags of elements, from one known bracket to the next. Takes the same steps as the functions
  // below, which go on where something else comes.
  void readRegular() {
    const char* const text = m_store->text();
    while (m_current) {
      if (m_known.count() < 2 && (m_known = m_brackets.findMore(m_known)).count() < 2) return;
      char* const start = const_cast<char*>(text) + m_known.next[0];
      if (start < m_at || *start != '<') {  // passed already, or a ">" in a content
        ++m_known.next;
        continue;
      }
      char* const end = const_cast<char*>(text) + m_known.next[1];
      const char kind = start[1];
      if (kind == '/') {
        m_lastEndTag = start + 2;
        if (start > m_at) addRun({m_at, start}, false, false);
        ++m_known.next;
        m_at = end;
        if (*end == '>') {
          ++m_known.next;
          ++m_at;
        }
        endElement();
        continue;
      }
      char* const tagEnd = skipNameBytes(start + 1);
      if (kind == '!' || tagEnd == start + 1 || (*tagEnd != '>' && *tagEnd != ' ')) return;
      if (start > m_at) addRun({m_at, start}, false, false);
      m_at = tagEnd + 1;
      m_known.next += tagEnd == end ? 2 : 1;
      addElement(start + 1, tagEnd, *tagEnd);
    }
  }

  // ---- Text ----

  // Up to the next markup, and past its "<". False at the end of the source.
  bool readText() {
    if (m_at[0] == '<' && m_at[1] != '!') return ++m_at;
    for (bool afterCdata = false;; afterCdata = true) {
      const std::span<char> run = readRun();
      const bool more = skip('<'), beforeCdata = more && beginsWith(m_at, kCdataStart);
      addRun(run, afterCdata, beforeCdata);
      if (!beforeCdata) return more;
      readCdata();
    }
  }

  // Comments and instructions are cut out, so that a text reads the same with and without them.
  std::span<char> readRun() {
    char* const begin = m_at;
    char* end = m_at = find(m_at, '<');
    while (*m_at && (m_at[1] == '?' || beginsWith(m_at + 1, kCommentStart))) {
      if (*++m_at == '?')
        readInstruction();
      else
        m_at = skipPast(m_at + kCommentStart.size(), "-->");
      char* const piece = m_at;
      m_at = find(piece, '<');
      end = std::copy(piece, m_at, end);
    }
    return {begin, end};
  }

  void addRun(std::span<char> run, bool afterCdata, bool beforeCdata) {
    char *begin = run.data(), *end = begin + run.size(), *word = std::min(skipBlanks(begin), end);
    if (word == end) {
      if (afterCdata && beforeCdata) return addContent(begin, end);  // they stand inside the text
      const bool isContent = !m_trimContent && !afterCdata && !beforeCdata && !m_current->m_firstChild;
      if (isContent) addContent(begin, end);
      return;
    }
    if (m_trimContent && !afterCdata) begin = word;
    while (m_trimContent && !beforeCdata && isTextSpace(end[-1])) --end;
    if (m_current->hasContent() && !afterCdata && begin == word) m_current->m_content.append(" ");
    if (m_current->m_isCdata) end = begin + xml::decodeEntitiesAndNumbers(begin, size_t(end - begin));
    addContent(begin, end);
  }

  void addContent(char* begin, char* end) {
    if (m_current->hasContent()) return m_current->m_content.append({begin, end});
    *end = 0;
    m_current->m_content.borrow(begin);
  }

  void readCdata() {
    constexpr std::string_view kEnd = "]]>";
    if (!std::exchange(m_current->m_isCdata, true)) m_current->m_content.shrink(xml::decodeEntitiesAndNumbers);
    char* const begin = m_at + kCdataStart.size();
    char* const end = find(begin, kEnd);
    m_at = *end ? end + kEnd.size() : end;
    addContent(begin, end);
  }

  // ---- Elements ----

  void readMarkup() {
    m_at = skipBlanks(m_at);
    switch (*m_at) {
      case '/':
        return readEndTag();
      case '?':
        return readInstruction();
      case '!':
        if (beginsWith(m_at, "!DOCTYPE")) return readDoctype();
        m_at = beginsWith(m_at, kCommentStart) ? skipPast(m_at + kCommentStart.size(), "-->") : skipPast(m_at, ">");
        return;
      default:
        return readStartTag();
    }
  }

  void readEndTag() {
    m_lastEndTag = m_at + 1;
    m_at = findEither(m_at, '>', '<');
    skip('>');
    if (m_current) endElement();
  }

  void endElement() {
    if (!m_trimContent && m_current->m_firstChild) m_current->m_content.trim();
    m_current = m_current->m_parent;
  }

  void readStartTag() {
    char* const tag = m_at;
    char* tagEnd = m_at = skipNameBytes(m_at);
    if (*m_at != '>' && *m_at != ' ') {
      m_at = findAnyOf(m_at, " \t\r\n/>");
      tagEnd = tag + xml::keepTagBytes(tag, size_t(m_at - tag));
    }
    if (!*m_at) return;
    const char behindTag = *m_at++;
    addElement(tag, tagEnd, behindTag);
  }

  void addElement(char* tag, char* tagEnd, char behindTag) {
    *tagEnd = 0;
    TreeNode* node = m_store->newNode(m_document.get(), m_lockNumber);
    node->m_tag.borrow(tag);
    if (m_current) {
      m_current->linkLast(*node);
    } else {
      m_document->m_root = node;
    }
    const bool isEmpty = behindTag != '>' && (readAttributes(node->m_attributes) || behindTag == '/');
    if (!isEmpty) m_current = node;
  }

  // Past the ">"; true when a "/" said that the element is empty. The attributes are packed where they stand, unless
  // one of them needs more room than it had.
  bool readAttributes(AttributeSet& attributes) {
    char* const first = m_at;
    char* packed = readRegularAttributes(m_at);
    if (packed > first) attributes.borrow(first);
    if (skip('>')) return false;
    bool isEmpty = false;
    while (*(m_at = skipBlanks(m_at)) && !skip('>')) {
      if (skip('/')) {
        isEmpty = true;
        continue;
      }
      char* const begin = m_at;
      char* const validEnd = skipNameBytes(m_at);
      m_at = *validEnd == '=' ? validEnd : findAnyOf(validEnd, " \t\r\n=/>");
      const std::string_view name(begin, m_at);
      const bool isValid = m_at == validEnd && !name.empty() && !xml::cannotBeginName(*begin);
      const std::string_view value = readValue();
      if (packed && isValid && packed + name.size() + value.size() + 2 < m_at) {
        packed = pack(value, pack(name, packed));
        *packed = 0;
        attributes.borrow(first);
      } else {
        packed = nullptr;
        attributes.addStored(name, value);
      }
    }
    return isEmpty;
  }

  // Those of the form name="value", with one space before each. Returns the end of the packed ones.
  char* readRegularAttributes(char* packed) {
    char* at = m_at;
    for (;;) {
      char* const nameEnd = skipNameBytes(at);
      if (nameEnd == at || nameEnd[0] != '=' || nameEnd[1] != '"' || xml::cannotBeginName(*at)) return packed;
      char* const value = nameEnd + 2;
      char* const end = find(value, '"');
      if (!*end) return packed;
      packed = pack({value, end}, pack({at, nameEnd}, packed));
      *packed = 0;
      m_at = at = end + 1;
      if (*at != ' ') return packed;
      ++at;
    }
  }

  static char* pack(std::string_view text, char* to) {
    if (to != text.data()) moveDown(to, text.data(), text.size());
    to[text.size()] = 0;
    return to + text.size() + 1;
  }

  // A value without quotes runs up to the next quote.
  std::string_view readValue() {
    m_at = skipBlanks(m_at);
    if (!skip('=')) return "";
    m_at = skipBlanks(m_at);
    const char quote = *m_at;
    const bool isQuoted = skip('"') || skip('\'');
    char* const begin = m_at;
    char* const end = isQuoted ? find(begin, quote) : findEither(begin, '"', '\'');
    m_at = *end ? end + 1 : end;
    return {begin, end};
  }

  // ---- The prolog ----

  void readInstruction() {
    if (beginsWith(m_at, "?xml") && isTextSpace(m_at[4])) return readDeclaration();
    char* const begin = m_at;
    char* const end = find(begin + 1, "?>");
    m_at = skipPast(end, "?>");
    if (!*end) return;
    std::string instruction = std::string("<").append(begin, m_at);
    if (beginsWith(begin, "?xml-stylesheet")) {
      m_document->styleSheets.append(instruction).push_back('\n');
    } else {
      m_document->instructions.push_back(std::move(instruction));
      ++m_document->numOthers;
    }
  }

  void readDeclaration() {
    m_at = skipBlanks(m_at + std::strlen("?xml"));
    skip('/');
    while (*(m_at = skipBlanks(m_at)) && !skip('>')) {
      if (skip('?')) continue;
      const std::string_view name = readUpTo(" \t\r\n=?>");
      std::string_view value;
      m_at = skipBlanks(m_at);
      if (skip('=')) {
        m_at = skipBlanks(m_at);
        value = readUpTo(skip('"') || skip('\'') ? "\"'\r\n" : "\"' \t\r\n?>");
        skip('"');
        skip('\'');
      }
      m_document->declaration.addStored(name, value);
    }
  }

  std::string_view readUpTo(const char* set) {
    char* const begin = m_at;
    m_at = findAnyOf(begin, set);
    return {begin, m_at};
  }

  // The reader of the canonical form says where it ends: a signature must cover the same elements that scripts see.
  void readDoctype() {
    char* const begin = m_at - 1;
    const char before = std::exchange(*begin, '<');  // may be the NUL of a content by now
    LogNull log;
    const char* const end = _qxXmlDtd().loadDtd({begin, m_end}, log);
    if (end) m_document->doctype.append(std::string_view(begin, end)).push_back('\n');
    *begin = before;
    m_at = end ? begin + (end - begin) : m_end;
  }

  const NodeStore::Maker m_store;
  std::unique_ptr<TreeInfo> m_document = std::make_unique<TreeInfo>();
  const uint8_t m_lockNumber = TreeNode::nextLockNumber();
  char* m_at;
  char* const m_end = m_at + std::strlen(m_at);
  XmlBrackets m_brackets{m_at, size_t(m_end - m_at)};
  XmlBrackets::Known m_known;
  TreeNode* m_current = nullptr;  // the innermost open element
  char* m_lastEndTag = nullptr;   // its name
  const bool m_trimContent;
};

NodeRef TreeNode::parseXmlDb(DataBuffer& text, bool trimContent) { return XmlParser(text, trimContent).parse(); }

NodeRef TreeNode::parseXml(std::string_view text, bool trimContent) {
  DataBuffer copy;
  if (!NodeStore::copyText(text, copy)) throw std::bad_alloc();
  return parseXmlDb(copy, trimContent);
}

}  // namespace tolvane
