#include "docs/html/html_parse.h"

#include <array>
#include <optional>
#include <utility>

#include "core/string/first_of.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "platform/large_pages.h"

namespace tolvane {

namespace {

constexpr size_t kMaxTextSize = 1 << 30;  // so that the tree's offsets have 32 bits

constexpr HtmlClass kBody = htmlClassOf("body"), kBr = htmlClassOf("br"), kCaption = htmlClassOf("caption"),
                    kColgroup = htmlClassOf("colgroup"), kDd = htmlClassOf("dd"), kDl = htmlClassOf("dl"),
                    kDt = htmlClassOf("dt"), kForm = htmlClassOf("form"), kHtml = htmlClassOf("html"),
                    kLi = htmlClassOf("li"), kOl = htmlClassOf("ol"), kOption = htmlClassOf("option"),
                    kP = htmlClassOf("p"), kPre = htmlClassOf("pre"), kScript = htmlClassOf("script"),
                    kSelect = htmlClassOf("select"), kStyle = htmlClassOf("style"), kTable = htmlClassOf("table"),
                    kTbody = htmlClassOf("tbody"), kTd = htmlClassOf("td"), kTfoot = htmlClassOf("tfoot"),
                    kTh = htmlClassOf("th"), kThead = htmlClassOf("thead"), kTr = htmlClassOf("tr"),
                    kUl = htmlClassOf("ul");
constexpr HtmlClass kRootClass = kCustomHtmlClass + 1;

// Appends the name in lower case, as far as XML allows it: one colon, and a name on both sides of it.
void appendXmlName(std::string_view name, std::string& out) {
  const size_t start = out.size();
  bool isBehindColon = false, hasPrefix = false;
  for (const char c : name) {
    const bool mayBegin = isAsciiAlpha(c) || c == '_';
    if (!mayBegin && !isAsciiDigit(c) && c != '-' && c != '.' && c != ':') continue;
    if (!mayBegin && out.size() == start) out += 'A';
    if (c == ':') {
      isBehindColon = !hasPrefix;
      continue;
    }
    if (isBehindColon && mayBegin) {
      out += ':';
      hasPrefix = true;
    }
    isBehindColon = false;
    out += asciiLower(c);
  }
}

bool isAmong(std::string_view name, std::initializer_list<std::string_view> names) {
  return std::ranges::find(names, name) != names.end();
}

// Office programs add <xml> and prefixed names of their own.
bool belongsInHead(std::string_view name) {
  return name.find(':') != name.npos || isAmong(name, {"base", "basefont", "bgsound", "link", "meta", "noframes",
                                                       "noscript", "script", "style", "template", "title", "xml"});
}

// For what stands between "<" and ">" and begins with no letter: " div", "1st" and "1 a=x" are tags, " foo.txt" and
// "5 and b" are not.
bool readsAsTag(std::string_view inside) {
  if (inside.starts_with('/')) return true;
  const std::string_view name(inside.begin(), std::ranges::find_if_not(inside, isAsciiAlnum));
  const std::string_view rest = trimmedView(inside.substr(name.size()));
  return !name.empty() && (rest.empty() || rest == "/" || rest.find('=') != rest.npos);
}

class TreeBuilder {
 public:
  TreeBuilder(const _qxHtmlParse& options, std::string_view text, HtmlTree& tree)
      : m_options(options), m_tree(tree), m_at(text.begin()), m_end(text.end()) {}

  void build();

 private:
  struct Open {
    uint32_t element;
    HtmlClass htmlClass;
  };
  using Classes = std::initializer_list<HtmlClass>;

  std::string_view rest() const { return {m_at, m_end}; }
  bool readMarkup();
  bool readDeclaration();
  void readText();
  bool beginsMarkup(const char* p) const;
  const char* endOfRawText() const;

  void handleTag();
  bool isMediaSource() const;
  void closeTableParts(HtmlClass tag);
  bool endsHead(HtmlClass tag);
  void closeBeforeStart(HtmlClass tag);
  void closeForEndTag(HtmlClass tag);

  // The open elements. A depth is an index into them; 0, the root's, also stands for "none".
  HtmlClass top() const { return m_open.back().htmlClass; }
  std::string_view currentName() const { return m_tree.textOf(m_tree.elements[m_open.back().element].name); }
  size_t innermost(Classes classes) const;
  void open(HtmlClass htmlClass);  // the last element
  void closeOne();
  void closeInnermost(Classes classes, Classes within = {});

  HtmlTree::Span spanFrom(size_t start) const { return {uint32_t(start), uint32_t(m_tree.bytes.size() - start)}; }
  HtmlTree::Span store(std::string_view text);
  HtmlTree::Element& addElement(HtmlTree::Span name);
  void addAttribute(const HtmlTag::Attribute& attribute);
  void addNote(std::string_view name, std::string_view content);
  void addText(std::string_view text);

  const _qxHtmlParse& m_options;
  HtmlTree& m_tree;
  const char* m_at;
  const char* const m_end;
  const HtmlTree::Span m_textName = store("text");

  HtmlTag m_tag;
  std::string m_name, m_value;  // scratch: the tag's name for XML, an attribute's value
  std::vector<Open> m_open;
  std::array<std::vector<uint16_t>, kRootClass + 1> m_depthsOfClass;  // so that no rule has to search the open elements

  std::string_view m_rawTextEnd;  // "</script" or "</style", inside those
  bool m_inPre = false;
  bool m_formClosePending = false;
  bool m_lastTagIsInline = false;
  bool m_skippedSpace = false;
  bool m_droppedBreak = false;  // a <br> since the last text
  bool m_textIsOpen = false;    // the last element is a "text" child of the current one
  bool m_noCommentEnds = false;
  std::optional<bool> m_headEndFollows;  // looked for once
};

void TreeBuilder::build() {
  addElement(store("root"));
  open(kRootClass);
  const char* const firstMarkup = firstOf<'<'>(m_at, m_end);
  if (trimmedView({m_at, firstMarkup}).empty() && firstMarkup != m_end) m_at = firstMarkup;
  while (m_at != m_end) {
    while (m_open.size() > _qxHtmlParse::kMaxOpenElements) closeOne();
    m_skippedSpace = false;
    if (beginsMarkup(m_at)) {
      if (!readMarkup()) break;
      const char* const next = m_lastTagIsInline || m_inPre ? m_at : skipTextSpace(m_at, m_end);
      m_skippedSpace = std::exchange(m_at, next) != next;
    }
    readText();
  }
  while (!m_open.empty()) closeOne();
}

// ---- Reading ----

// In "a < b" and "a <5 and b> 3" the "<" is text; "< div >" and "<1st>" are tags.
bool TreeBuilder::beginsMarkup(const char* p) const {
  if (*p != '<') return false;
  if (++p == m_end || isAsciiAlpha(*p) || *p == '/' || *p == '!' || *p == '?') return true;
  const char* const bracket = firstOf<'<', '>'>(p, m_end);
  if (bracket == m_end || *bracket != '>') return false;
  if (*p == '-' || *p == '.' || *p == '_') ++p;
  return (isTextSpace(*p) || isAsciiAlnum(*p)) && readsAsTag(trimmedView({p, bracket}));
}

// False when the text ends inside it.
bool TreeBuilder::readMarkup() {
  if (rest().starts_with("<!") || rest().starts_with("<?")) return readDeclaration();
  const size_t length = htmlTagLength(rest());
  if (length == 0) return false;
  m_tag.read({m_at, length});
  m_at += length;
  handleTag();
  return true;
}

// A comment, a DOCTYPE, or a processing instruction, which means nothing in HTML.
bool TreeBuilder::readDeclaration() {
  constexpr std::string_view kDoctype = "<!DOCTYPE", kCommentStart = "<!--", kCommentEnd = "-->";
  const std::string_view text = rest();
  const bool isComment = text.starts_with(kCommentStart);
  size_t end = text.npos;
  if (isComment && !m_noCommentEnds) {
    end = text.find(kCommentEnd, 2);
    m_noCommentEnds = end == text.npos;
  }
  const size_t endLength = end == text.npos ? 1 : kCommentEnd.size();
  if (end == text.npos && (end = text.find('>')) == text.npos) return false;
  m_at += end + endLength;

  const auto from = [&](size_t start) { return trimmedView(text.substr(start, std::max(end, start) - start)); };
  if (beginsNoCase(text, kDoctype)) {
    addNote("doctype", from(kDoctype.size()));
  } else if (text[1] == '!' && !m_options.dropComments) {
    addNote("comment", from(isComment ? kCommentStart.size() : 2));
  }
  return true;
}

const char* TreeBuilder::endOfRawText() const {
  for (const char* p = m_at; (p = firstOf<'<'>(p, m_end)) != m_end; ++p) {
    const std::string_view text(p, m_end);
    if (text.size() <= m_rawTextEnd.size() || !beginsNoCase(text, m_rawTextEnd)) continue;
    if (const char next = text[m_rawTextEnd.size()]; next == '>' || isTextSpace(next)) return p;
  }
  return m_end;
}

void TreeBuilder::readText() {
  const char* const start = m_at;
  if (m_rawTextEnd.empty()) {
    while ((m_at = firstOf<'<'>(m_at, m_end)) != m_end && !beginsMarkup(m_at)) ++m_at;
  } else {
    m_at = endOfRawText();
  }
  if (m_at == start) return;
  const bool isOwnContent = *start == '<' && !m_rawTextEnd.empty() &&
                            m_open.back().element + 1 == m_tree.elements.size() &&
                            (top() == kScript || top() == kStyle);
  if (isOwnContent) {
    m_tree.elements.back().content = store({start, m_at});
    m_tree.elements.back().isCdata = true;
  } else {
    addText({start, m_at});
  }
}

// ---- Nesting ----

void TreeBuilder::handleTag() {
  m_name.clear();
  appendXmlName(m_tag.name, m_name);
  if (m_name.empty()) return;
  const HtmlClass tag = htmlClassOf(m_name);
  if (isMediaSource()) {
    if (m_tag.kind == HtmlTag::kEnd) return;
    m_tag.kind = HtmlTag::kSelfClosed;
  }
  const bool isStart = m_tag.kind == HtmlTag::kStart;
  m_lastTagIsInline = hasTrait(tag, htmlTrait::kInline);
  if (m_tag.kind != HtmlTag::kSelfClosed) {
    if (tag == kPre) m_inPre = isStart;
    if (tag == kScript || tag == kStyle) m_rawTextEnd = !isStart ? "" : tag == kScript ? "</script" : "</style";
    closeTableParts(tag);
  }
  if (m_tag.kind == HtmlTag::kEnd) return closeForEndTag(tag);

  closeBeforeStart(tag);
  if (m_options.drops(tag)) {
    m_droppedBreak |= tag == kBr;
    return;
  }
  addElement(store(m_name));
  for (const HtmlTag::Attribute& attribute : m_tag.attributes) addAttribute(attribute);
  if (isStart && !hasTrait(tag, htmlTrait::kEmpty)) open(tag);
}

// These hold nothing and have no end tag. Elsewhere, as in feeds, a <source> is an element like any other.
bool TreeBuilder::isMediaSource() const {
  return isAmong(m_name, {"source", "track"}) && isAmong(currentName(), {"audio", "picture", "video"});
}

void TreeBuilder::closeTableParts(HtmlClass tag) {
  const bool isStart = m_tag.kind == HtmlTag::kStart;
  if (tag == kTd && isStart && innermost({kTable}) > innermost({kTr})) {
    addElement(store("tr"));
    open(kTr);
  }
  const bool isSection = tag == kTbody || tag == kThead || tag == kTfoot;
  const bool endsSection = isStart ? isSection : tag == kTable;
  const bool endsRow = endsSection || isSection || (isStart && m_name == "tr");
  const bool endsCell = endsRow || m_name == "tr" || (isStart && (tag == kTd || m_name == "th"));
  if (endsCell) closeInnermost({kTd, kTh}, {kTable, kTr});
  if (endsRow) closeInnermost({kTr}, {kTd, kTh, kTable});
  if (endsSection) closeInnermost({kTbody, kThead, kTfoot}, {kTable});
}

// A page may leave out both </head> and <body>. Its content must not stay in the head, which nobody shows.
bool TreeBuilder::endsHead(HtmlClass tag) {
  if (currentName() != "head") return false;
  if (tag == kBody) return true;
  if (belongsInHead(m_name)) return false;
  if (!m_headEndFollows) m_headEndFollows = findNoCase(rest(), "</head>") != std::string_view::npos;
  return !*m_headEndFollows;
}

// Elements whose end tag a page may leave out end where the next one begins.
void TreeBuilder::closeBeforeStart(HtmlClass tag) {
  if (tag == kLi) closeInnermost({kLi}, {kOl, kUl});
  if (m_tag.kind != HtmlTag::kStart) return;
  if (tag == kDt || tag == kDd) closeInnermost({kDt, kDd}, {kDl});
  if (tag == kOption) closeInnermost({kOption}, {kSelect});
  if (tag == kTr || tag == kTbody || tag == kThead || tag == kTfoot || tag == kColgroup) {
    closeInnermost({kCaption, kColgroup}, {kTable});
  }
  if ((tag == kP && top() == kP) || endsHead(tag)) closeOne();
}

void TreeBuilder::closeForEndTag(HtmlClass tag) {
  if (tag == kForm) m_formClosePending = false;
  if (m_depthsOfClass[tag].empty()) return;
  if (tag == kLi) return closeInnermost({kLi}, {kOl, kUl});
  if (tag == kOl || tag == kUl) return closeInnermost({tag});
  if (tag == kDl) closeInnermost({kDt, kDd}, {kDl});
  if (tag == kSelect) closeInnermost({kOption}, {kSelect});
  while (top() != tag && (top() == kP || (tag == kTr && top() == kTd) || (top() == kForm && m_formClosePending))) {
    if (top() == kForm) m_formClosePending = false;
    closeOne();
  }
  if (top() != tag && tag == kForm) {
    m_formClosePending = true;
  } else if (top() == tag || (tag != kBody && tag != kHtml && tag != kTable && tag != kTr && tag != kTd)) {
    closeOne();  // of a wrongly nested pair, the inner element
  }
}

size_t TreeBuilder::innermost(Classes classes) const {
  size_t depth = 0;
  for (const HtmlClass htmlClass : classes) {
    if (!m_depthsOfClass[htmlClass].empty()) depth = std::max<size_t>(depth, m_depthsOfClass[htmlClass].back());
  }
  return depth;
}

void TreeBuilder::open(HtmlClass htmlClass) {
  m_depthsOfClass[htmlClass].push_back(uint16_t(m_open.size()));
  m_open.push_back({uint32_t(m_tree.elements.size() - 1), htmlClass});
}

void TreeBuilder::closeOne() {
  m_tree.elements[m_open.back().element].end = uint32_t(m_tree.elements.size());
  m_depthsOfClass[top()].pop_back();
  m_open.pop_back();
  m_textIsOpen = false;
}

// Closes the innermost element of these classes with all that is open in it, unless one of `within` lies further in.
void TreeBuilder::closeInnermost(Classes classes, Classes within) {
  const size_t depth = innermost(classes);
  if (depth <= innermost(within)) return;
  while (m_open.size() > depth) {
    if (top() == kPre) m_inPre = false;
    closeOne();
  }
}

// ---- The tree ----

HtmlTree::Span TreeBuilder::store(std::string_view text) {
  m_tree.bytes += text;
  return spanFrom(m_tree.bytes.size() - text.size());
}

HtmlTree::Element& TreeBuilder::addElement(HtmlTree::Span name) {
  m_textIsOpen = false;
  HtmlTree::Element& element = m_tree.elements.emplace_back();
  element.name = name;
  element.firstAttribute = uint32_t(m_tree.attributes.size());
  element.end = uint32_t(m_tree.elements.size());
  return element;
}

// To the last element. It replaces an attribute of the same name.
void TreeBuilder::addAttribute(const HtmlTag::Attribute& attribute) {
  size_t start = m_tree.bytes.size();
  appendXmlName(attribute.name, m_tree.bytes);
  const HtmlTree::Span name = spanFrom(start);
  if (name.length == 0) return;

  std::string_view value = attribute.value;
  if (firstOf<'\r', '\n', '\\'>(value.begin(), value.end()) != value.end()) {
    m_value.clear();
    appendCleanHtmlValue(value, m_value);
    value = m_value;
  }
  start = m_tree.bytes.size();
  appendDecodedHtml(value, Nbsp::kCharacter, m_tree.bytes);

  HtmlTree::Element& element = m_tree.elements.back();
  auto& list = m_tree.attributes;
  const auto isSame = [&](const HtmlTree::Attribute& other) {
    return m_tree.textOf(other.name) == m_tree.textOf(name);
  };
  list.erase(std::remove_if(list.begin() + element.firstAttribute, list.end(), isSame), list.end());
  list.push_back({name, spanFrom(start)});
  element.numAttributes = uint8_t(list.size() - element.firstAttribute);
}

void TreeBuilder::addNote(std::string_view name, std::string_view content) {
  HtmlTree::Element& element = addElement(store(name));
  element.content = store(content);
  element.isCdata = firstOf<'\n', '&'>(content.begin(), content.end()) != content.end();
}

void TreeBuilder::addText(std::string_view text) {
  const bool wouldJoinLines =
      std::exchange(m_droppedBreak, false) && !isTextSpace(text[0]) && !isTextSpace(m_tree.bytes.back());
  if (!m_textIsOpen) {
    HtmlTree::Element& element = addElement(m_textName);
    element.content = store({});
    element.isCdata = m_inPre || !m_rawTextEnd.empty();
    m_textIsOpen = true;
  } else if (m_skippedSpace || wouldJoinLines) {
    m_tree.bytes += ' ';
  }
  HtmlTree::Element& element = m_tree.elements.back();
  if (!m_rawTextEnd.empty()) {
    m_tree.bytes += text;
  } else {
    appendDecodedHtml(text, m_options.nbspHandling, m_tree.bytes, m_options.decodesSymbols);
  }
  element.content = spanFrom(element.content.offset);
}

}  // namespace

bool _qxHtmlParse::parseHtml(std::string_view text, HtmlTree& tree) const {
  if (text.size() > kMaxTextSize) return false;
  // What is left of quotation marks whose upper byte got lost on the way.
  std::string cleaned;
  if (firstOf<0x19, 0x1C, 0x1D>(text.begin(), text.end()) != text.end()) {
    cleaned = text;
    std::erase_if(cleaned, [](char c) { return c == 0x19 || c == 0x1C || c == 0x1D; });
    text = cleaned;
  }
  const size_t tags = size_t(std::count(text.begin(), text.end(), '<'));
  reserveLarge(tree.bytes, text.size());
  reserveLarge(tree.elements, tags + tags / 2);  // most tags are half an element and have text behind them
  tree.keepsNbsp = nbspHandling < Nbsp::kSpace || nbspHandling >= Nbsp::kKept;
  TreeBuilder(*this, text, tree).build();
  return true;
}

void _qxHtmlParse::dropTagType(std::string_view name, bool drop) {
  std::string plain;
  appendXmlName(name, plain);
  const HtmlClass htmlClass = htmlClassOf(plain);
  if (plain == "comment") {
    dropComments = drop;
  } else if (htmlClass != kCustomHtmlClass && htmlClass != kHtml) {
    m_dropped[htmlClass] = drop;
  }
}

void _qxHtmlParse::dropTextFormattingTags(bool drop) {
  for (HtmlClass htmlClass = 0; htmlClass < kCustomHtmlClass; ++htmlClass) {
    if (hasTrait(htmlClass, htmlTrait::kFormatting)) m_dropped[htmlClass] = drop;
  }
}

void mendBareAnchors(StringBuffer& html) { html.replaceAllNoCase("<a>", "</a>"); }

}  // namespace tolvane
