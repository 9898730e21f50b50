/*
 * Keeps a log as one block of records in the order of events and turns it into text, XML or HTML
 * only on request. enterContext, add and leaveContext each append a record followed by its texts;
 * m_innermost is the offset of the open context, and each context's parent leads back outwards.
 * Positions are offsets, not pointers, because grow may move the block. render walks the records
 * once, keeps a stack of open names and leaves the writing to one of three format structs. Entries
 * past the limit of a context, or without memory, are dropped, and skipped contexts are counted so
 * that enter and leave still pair up.
 */
#include "core/log/error_log.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "core/call/version.h"
#include "core/log/visible.h"
#include "core/string/cstring.h"
#include "core/string/string_buffer.h"
#include "text/letters.h"

namespace tolvane {

// The lines lie in two static arrays built at the first call that needs them, so the returned span
// stays valid. Version gets only the entry at index 1, TolvaneVersion; Full and Verbose get all
// five and differ in the last value, 0 or 1.
std::span<const HeaderLine> headerLines(LogHeader header) {
  const auto lines = [](const char* verbose) {
    return std::to_array<HeaderLine>({{"DllDate", moduleBuildDate()},
                                      {"TolvaneVersion", moduleVersion()},
                                      {"Architecture", "Little Endian; 64-bit"},
                                      {"Language", "Windows Node.js"},
                                      {"VerboseLogging", verbose}});
  };
  if (header == LogHeader::None) return {};
  static const auto full = lines("0"), verbose = lines("1");
  if (header == LogHeader::Version) return {&full[1], 1};
  return header == LogHeader::Verbose ? verbose : full;
}

_qxErrorLog::~_qxErrorLog() {
  if (m_block != m_inline) free(m_block);
}

// A block of up to 64 KB stays for the next call, and so does the root name. Offsets taken before
// this call mean nothing afterwards.
void _qxErrorLog::reset() {
  m_size = 0;
  m_innermost = kRoot;
  m_rootChildren = 0;
  m_skippedContexts = 0;
  if (m_capacity > 64 * 1024) {  // one talkative call shall not hold its memory for good
    free(m_block);
    m_block = m_inline;
    m_capacity = sizeof m_inline;
  }
}

// With no name, render calls the root "TolvaneLog".
void _qxErrorLog::setRootName(std::string_view name) {
  m_rootName = name.empty() ? nullptr : std::make_unique<std::string>(name);
}

// Makes room for size bytes in all, at least doubling: from 128, a need of 136 gives 256 and a
// need of 1000 gives 1000. The limit keeps every offset below kRoot. On failure the old block and
// its records stay as they were; on success pointers from at() are no longer valid.
bool _qxErrorLog::grow(uint64_t size) {
  if (size > UINT32_MAX - 1) return false;
  const uint64_t capacity = std::min<uint64_t>(std::max<uint64_t>(size, 2ull * m_capacity), UINT32_MAX - 1);
  char* block = static_cast<char*>(m_block == m_inline ? malloc(capacity) : realloc(m_block, capacity));
  if (!block) return false;
  if (m_block == m_inline) memcpy(block, m_inline, m_size);
  m_block = block;
  m_capacity = static_cast<uint32_t>(capacity);
  return true;
}

[[gnu::always_inline]] inline _qxErrorLog::Record* _qxErrorLog::append(Kind kind, std::string_view tag,
                                                                       std::string_view text) {
  // Rounded up to 8 so that the next record is aligned: 28 bytes of record with a tag of 3 and a
  // text of 10 make 41, stored as 48. The sum has 64 bits, so a huge text is refused by grow and
  // the casts below lose nothing.
  const uint64_t size = (sizeof(Record) + tag.size() + text.size() + 7) & ~7ull;
  if (m_size + size > m_capacity && !grow(m_size + size)) return nullptr;
  Record* record = at(m_size);
  *record = {static_cast<uint32_t>(size),
             static_cast<uint32_t>(tag.size()),
             static_cast<uint32_t>(text.size()),
             kind,
             false,
             LogHeader::None,
             0,
             0,
             m_innermost};
  char* texts = reinterpret_cast<char*>(record + 1);
  tag.copy(texts, tag.size());
  text.copy(texts + tag.size(), text.size());
  m_size += static_cast<uint32_t>(size);
  return record;
}

// The root has no record, so its count lives in a member.
void _qxErrorLog::countChildren(int n) {
  if (m_innermost == kRoot)
    m_rootChildren += n;
  else
    at(m_innermost)->children += n;
}

// Inside a skipped context everything is dropped, or its entries would appear to belong to the
// context around it. Only what was really appended is counted.
void _qxErrorLog::add(Kind kind, std::string_view tag, std::string_view text) {
  if (m_skippedContexts == 0 && childrenOfInnermost() < kMaxChildren && append(kind, tag, text)) countChildren(1);
}

void _qxErrorLog::enterContext(std::string_view name, uint32_t startTick, LogHeader header) {
  // The new record will start at the present end of the block. Its offset becomes m_innermost only
  // after countChildren, which must still count for the context around it.
  const uint32_t offset = m_size;
  Record* record =
      m_skippedContexts == 0 && childrenOfInnermost() < kMaxChildren ? append(Kind::Context, name, "") : nullptr;
  if (!record) {
    ++m_skippedContexts;
    return;
  }
  countChildren(1);
  record->ms = startTick;
  record->header = header;
  // Header lines are not stored, but they count as entries. So a context that has them never looks
  // empty to leaveContext, and a full header leaves room for 9995 more.
  record->children = static_cast<uint16_t>(headerLines(header).size());
  m_innermost = offset;
}

uint32_t _qxErrorLog::leaveContext(uint32_t endTick) {
  // Nothing is recorded while a skipped context is open, so the skipped ones are always the
  // innermost and close first.
  if (m_skippedContexts) {
    --m_skippedContexts;
    return 0;
  }
  if (m_innermost == kRoot) return 0;
  const uint32_t offset = m_innermost;
  Record* context = at(offset);
  m_innermost = context->parent;
  if (context->children == 0 && m_innermost != kRoot) {  // nothing happened in it
    // Without entries its record is the last in the block, so cutting the block there removes it.
    // The count goes down in the parent, which is already m_innermost again. An empty context
    // directly under the root stays.
    m_size = offset;
    countChildren(-1);
    return 0;
  }
  uint32_t ms = 0;
  if (endTick && context->ms) {
    // Ticks 1000 and 1250 give 250. An end before the start, as after the tick counter wrapped,
    // gives 0, which is then not shown.
    ms = endTick > context->ms ? endTick - context->ms : 0;
    context->measured = true;
    context->ms = ms;
  }
  // Must come last: append may move the block, and context would point into the old one.
  append(Kind::Leave, "", "");
  return ms;
}

// Offsets hold in any block, so a plain copy of the bytes is enough. The other must be a different
// log, since reset would empty it first. Without memory this one is left empty.
void _qxErrorLog::copyFrom(const _qxErrorLog& other) {
  reset();
  if (other.m_size > m_capacity && !grow(other.m_size)) return;
  memcpy(m_block, other.m_block, other.m_size);
  m_size = other.m_size;
  m_innermost = other.m_innermost;
  m_rootChildren = other.m_rootChildren;
  m_skippedContexts = other.m_skippedContexts;
  m_rootName = other.m_rootName ? std::make_unique<std::string>(*other.m_rootName) : nullptr;
}

void _qxErrorLog::takeFrom(_qxErrorLog& other) {
  copyFrom(other);
  other.reset();
}

// The result points into the caller's buffer. Ten digits are the most a uint32_t needs.
static std::string_view decimal(uint32_t value, char (&buffer)[16]) {
  return {buffer, static_cast<size_t>(std::to_chars(buffer, buffer + sizeof buffer, value).ptr - buffer)};
}

// Contexts can nest without limit, but the room before a line cannot grow so far.
static void indent(StringBuffer& out, size_t depth) {
  out.appendCharN(' ', static_cast<uint32_t>(std::min<size_t>(2 * depth, 200)));
}

static void appendVisible(std::string_view text, StringBuffer& out) {
  std::string scratch;
  out.append(visible(text, scratch));
}

// Each format offers the same four functions, message, data, open and close, which render calls
// with the same arguments. Here a context "Connect" of 250 ms opens as "Connect(250ms):" and
// closes as "--Connect".
struct TextFormat {
  static void message(StringBuffer& out, size_t depth, const char*, std::string_view text) {
    indent(out, depth);
    appendVisible(text, out);
    out.append("\r\n");
  }
  static void data(StringBuffer& out, size_t depth, std::string_view tag, std::string_view value) {
    indent(out, depth);
    appendVisible(tag, out);
    out.append(": ");
    appendVisible(value, out);
    out.append("\r\n");
  }
  static void open(StringBuffer& out, size_t depth, std::string_view name, uint32_t ms) {
    char number[16];
    indent(out, depth);
    appendVisible(name, out);
    if (ms) {
      out.append("(");
      out.append(decimal(ms, number));
      out.append("ms)");
    }
    out.append(":\r\n");
  }
  static void close(StringBuffer& out, size_t depth, std::string_view name) {
    indent(out, depth);
    out.append("--");
    appendVisible(name, out);
    out.append("\r\n");
  }
};

// XML has no way to write control characters and stray bytes, which peers may have sent.
static std::string replaceUnfitForXml(std::string_view text) {
  std::string out;
  for (size_t at = 0; at < text.size();) {
    const uint8_t byte = text[at];
    const int length = wellFormedUtf8At(text.data() + at, text.size() - at);
    // Of three-byte characters, EF BF BD still passes, but EF BF BE and EF BF BF do not.
    const bool fits = length ? length != 3 || text.substr(at, 3) < "\xEF\xBF\xBE"  // the last two are no characters
                             : (byte >= ' ' && byte < 0x80) || byte == '\t' || byte == '\n' || byte == '\r';
    out += fits ? text.substr(at, std::max(length, 1)) : "\uFFFD";
    // Where length is 0 a single byte is judged, so the loop moves on by at least one and each
    // unfit byte gets its own replacement.
    at += std::max(length, 1);
  }
  return out;
}

// A script may give any name to its lines and contexts.
static std::string xmlName(std::string_view name) {
  std::string out;
  for (const char *p = name.data(), *end = p + name.size(); p < end;) {
    const char* const start = p;
    // Moves p past one character. The value only decides whether it fits; what goes out are the
    // original bytes from start.
    const uint32_t c = nextFolded(p, end);
    const bool isLetter =
        c < 0x80 ? isAsciiAlpha(char(c)) || c == '_'
                 : (c >= 0xC0 && c < 0x2000 && c != 0xD7 && c != 0xF7 && c != 0x37E) || (c >= 0x3001 && c < 0xD800);
    const bool isMark = (c >= 0x300 && c < 0x370) || c == '-' || c == '.' || (c < 0x80 && isAsciiDigit(char(c)));
    // A digit, mark, "-" or "." may not begin an XML name: "1st try" becomes "_1st_try".
    if (out.empty() && isMark) out += '_';
    out += isLetter || isMark ? std::string_view(start, p) : "_";
  }
  return out.empty() ? "_" : out;
}

struct XmlFormat {
  static void content(StringBuffer& out, std::string_view text) {
    const auto isPlain = [](char c) { return (c >= ' ' && c <= '~') || c == '\t' || c == '\n' || c == '\r'; };
    std::string fitting;
    // Plain ASCII, the usual case, is not copied. Otherwise text becomes a view of fitting, which
    // therefore lives until the end of the function.
    if (!std::all_of(text.begin(), text.end(), isPlain)) text = fitting = replaceUnfitForXml(text);
    if (text.find_first_of("\n\t&<>") == text.npos) {
      out.append(text);
      return;
    }
    out.append("<![CDATA[");
    for (size_t at = 0; at < text.size();) {  // "]]>" would end the section: it goes into two
      const size_t stop = text.find("]]>", at);
      // The cut falls between "]]" and ">": of "a]]>b" the first section gets "a]]" and the second
      // ">b".
      const size_t next = stop == text.npos ? text.size() : stop + 2;
      out.append(text.substr(at, next - at));
      at = next;
      if (stop != text.npos) out.append("]]><![CDATA[");
    }
    out.append("]]>");
  }
  static void element(StringBuffer& out, size_t depth, std::string_view tag, std::string_view text) {
    indent(out, depth);
    const std::string name = xmlName(tag);
    out.append("<");
    out.append(name);
    out.append(">");
    content(out, text);
    out.append("</");
    out.append(name);
    out.append(">\r\n");
  }
  static void message(StringBuffer& out, size_t depth, const char* tag, std::string_view text) {
    element(out, depth, tag, text);
  }
  static void data(StringBuffer& out, size_t depth, std::string_view tag, std::string_view value) {
    element(out, depth, tag, value);
  }
  static void open(StringBuffer& out, size_t depth, std::string_view name, uint32_t ms) {
    char number[16];
    indent(out, depth);
    out.append("<");
    out.append(xmlName(name));
    if (ms) {
      out.append(" ms=\"");
      out.append(decimal(ms, number));
      out.append("\"");
    }
    out.append(">\r\n");
  }
  static void close(StringBuffer& out, size_t depth, std::string_view name) {
    indent(out, depth);
    out.append("</");
    out.append(xmlName(name));
    out.append(">\r\n");
  }
};

// Ignores the depth, since nested blockquote elements indent by themselves.
struct HtmlFormat {
  static void escaped(StringBuffer& out, std::string_view raw) {
    std::string scratch;
    const std::string_view text = visible(raw, scratch);
    for (size_t at = 0; at < text.size();) {
      // A run without special characters goes out in one piece. When none is left, next is the
      // size, and at then passes the end and stops the loop.
      const size_t next = std::min(text.find_first_of("&<>\"", at), text.size());
      out.append(text.substr(at, next - at));
      if (next < text.size()) {
        const char c = text[next];
        out.append(c == '&' ? "&amp;" : c == '<' ? "&lt;" : c == '>' ? "&gt;" : "&quot;");
      }
      at = next + 1;
    }
  }
  static void message(StringBuffer& out, size_t, const char*, std::string_view text) {
    escaped(out, text);
    out.append("<br>\r\n");
  }
  static void data(StringBuffer& out, size_t, std::string_view tag, std::string_view value) {
    escaped(out, tag);
    out.append(": ");
    escaped(out, value);
    out.append("<br>\r\n");
  }
  static void open(StringBuffer& out, size_t, std::string_view name, uint32_t ms) {
    char number[16];
    escaped(out, name);
    if (ms) {
      out.append("(");
      out.append(decimal(ms, number));
      out.append("ms)");
    }
    out.append(":<blockquote>\r\n");
  }
  static void close(StringBuffer& out, size_t, std::string_view) { out.append("</blockquote>\r\n"); }
};

template <class Format>
void _qxErrorLog::render(StringBuffer& out) const {
  out.clearKeepCapacity();
  // The root is always at the bottom. The names are views into the block and the root name, which
  // do not change during rendering.
  std::vector<std::string_view> open{m_rootName ? std::string_view(*m_rootName) : "TolvaneLog"};
  Format::open(out, 0, open[0], 0);
  for (uint32_t offset = 0; offset < m_size; offset += at(offset)->size) {
    const Record& record = *at(offset);
    const char* texts = reinterpret_cast<const char*>(&record + 1);
    const std::string_view tag(texts, record.tagSize), text(texts + record.tagSize, record.textSize);
    const size_t depth = open.size();
    switch (record.kind) {
      case Kind::Context:
        // Until a context is measured, ms holds its start tick, which must not be shown as a
        // duration.
        Format::open(out, depth, tag, record.measured ? record.ms : 0);
        open.push_back(tag);
        for (const HeaderLine& line : headerLines(record.header)) Format::data(out, depth + 1, line.tag, line.value);
        break;
      case Kind::Leave:
        // A context opened at depth 1 makes the stack 2 deep, so it closes at 2 - 1, in line with
        // its opening.
        Format::close(out, depth - 1, open.back());
        open.pop_back();
        break;
      case Kind::Error:
        Format::message(out, depth, "error", text);
        break;
      case Kind::Info:
        Format::message(out, depth, "info", text);
        break;
      case Kind::Data:
        Format::data(out, depth, tag, text);
        break;
    }
  }
  // Closes the contexts still open, as when a log is read in the middle of a call, and the root
  // last, so that every element has its end.
  for (; !open.empty(); open.pop_back()) Format::close(out, open.size() - 1, open.back());
}

void _qxErrorLog::renderText(StringBuffer& out) const { render<TextFormat>(out); }
void _qxErrorLog::renderXml(StringBuffer& out) const { render<XmlFormat>(out); }
void _qxErrorLog::renderHtml(StringBuffer& out) const { render<HtmlFormat>(out); }

}  // namespace tolvane
