#include "mail/imap/imap_items.h"

#include <algorithm>

#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "text/content_coding.h"

namespace tolvane {

// ---- the next byte ----

char ImapCursor::peek() {
  while (m_at < m_text.size() && isTextSpace(m_text[m_at])) ++m_at;
  return m_at < m_text.size() ? m_text[m_at] : 0;
}

bool ImapCursor::skip(char c) {
  if (peek() != c || c == 0) return false;
  ++m_at;
  return true;
}

// ---- words and numbers ----

std::string_view ImapCursor::word() {
  peek();
  const size_t start = m_at;
  while (m_at < m_text.size() && !isTextSpace(m_text[m_at]) && m_text[m_at] != '(' && m_text[m_at] != ')') ++m_at;
  return m_text.substr(start, m_at - start);
}

bool ImapCursor::number(uint32_t& out) {
  if (!isAsciiDigit(peek())) return false;
  uint64_t value = 0;
  for (; m_at < m_text.size() && isAsciiDigit(m_text[m_at]); ++m_at) {
    value = std::min<uint64_t>(value * 10 + uint64_t(m_text[m_at] - '0'), UINT32_MAX);
  }
  out = uint32_t(value);
  return true;
}

bool ImapCursor::nextItem(std::string_view& name) {
  for (;;) {
    if (atEnd() || skip(')')) return false;
    const size_t start = m_at;
    name = word();
    if (const size_t bracket = name.find('['); bracket != name.npos) {  // there may be a list inside
      const size_t end = m_text.find(']', start + bracket);
      m_at = std::min(end, m_text.size() - 1) + 1;
      while (m_at < m_text.size() && !isTextSpace(m_text[m_at]) && m_text[m_at] != ')') ++m_at;  // "<0>"
      name = m_text.substr(start, m_at - start);
    }
    if (!name.empty()) return true;
    if (!skipValue()) return false;
  }
}

// ---- values ----

bool ImapCursor::isNil() {
  peek();
  if (!beginsNoCase(m_text.substr(m_at), "NIL")) return false;
  const size_t end = m_at + 3;
  if (end < m_text.size() && !isTextSpace(m_text[end]) && m_text[end] != ')' && m_text[end] != '(') return false;
  m_at = end;
  return true;
}

bool ImapCursor::literalSize(uint32_t& n) {
  constexpr size_t kLongest = 15;  // "{n}"
  const size_t length = m_text.substr(m_at, kLongest).find('}'), close = m_at + length;
  if (length == m_text.npos || m_text.substr(close, 3) != "}\r\n") return false;
  const std::string_view digits = m_text.substr(m_at + 1, length - 1);
  if (digits.empty() || !std::all_of(digits.begin(), digits.end(), isAsciiDigit)) return false;
  ++m_at;
  number(n);
  m_at = close + 3;
  return true;
}

bool ImapCursor::skipValue() {
  for (size_t depth = 0;;) {
    const char c = peek();
    if (c == 0 && m_at >= m_text.size()) return false;
    if (c == '(') {
      ++depth, ++m_at;
      continue;
    }
    if (c == ')') {
      if (depth == 0) return false;
      --depth, ++m_at;
    } else if (c == '"') {
      for (++m_at; m_at < m_text.size() && m_text[m_at] != '"'; ++m_at) m_at += m_text[m_at] == '\\';
      m_at = std::min(m_at + 1, m_text.size());
    } else if (uint32_t n; c == '{' && literalSize(n)) {
      const bool apart = m_apart && std::any_of(m_apart->begin(), m_apart->end(),
                                                [&](const ImapLiteral& literal) { return literal.offset == m_at; });
      if (!apart) m_at = std::min(m_at + n, m_text.size());
    } else {
      word();
    }
    if (depth == 0) return true;
  }
}

void ImapCursor::captureQuotedString(StringBuffer& out) {
  ++m_at;
  // Some servers don't escape the quotes in an encoded word.
  if (m_text.substr(m_at, 2) == "=?") {
    constexpr size_t kLongest = 1000;
    const std::string_view start = m_text.substr(m_at, kLongest);
    const size_t end = start.find("?=", 2);
    const std::string_view words = start.substr(0, end == start.npos ? 0 : end + 2);
    if (words.find(' ') == words.npos) {
      out.append(words);
      m_at += words.size();
    }
  }
  while (m_at < m_text.size() && m_text[m_at] != '"') {
    const size_t end = std::min(m_text.find_first_of("\"\\", m_at), m_text.size());
    out.append(m_text.substr(m_at, end - m_at));
    m_at = end;
    if (m_at < m_text.size() && m_text[m_at] == '\\') {
      if (++m_at < m_text.size()) out.appendChar(m_text[m_at++]);
    }
  }
  m_at = std::min(m_at + 1, m_text.size());
}

bool ImapCursor::captureToken(StringBuffer& out) {
  const char c = peek();
  if (c == '"') {
    captureQuotedString(out);
    return true;
  }
  if (c == '{') {
    DataBuffer bytes;
    bool nil;
    return captureBytes(bytes, nil) && out.append(bytes.view());
  }
  const size_t start = m_at;
  while (m_at < m_text.size() && m_text[m_at] != 0 && !isTextSpace(m_text[m_at]) && m_text[m_at] != ')') ++m_at;
  return out.append(m_text.substr(start, m_at - start));
}

bool ImapCursor::captureBytes(DataBuffer& out, bool& nil) {
  out.clear();
  nil = isNil();
  if (nil) return true;
  if (peek() != '{') {
    StringBuffer text;
    return captureToken(text) && out.append(text.view());
  }
  uint32_t n;
  if (!literalSize(n)) return false;
  if (m_apart) {
    for (ImapLiteral& literal : *m_apart) {
      if (literal.offset == m_at) return literal.bytes.isEmpty() || out.takeData(literal.bytes);
    }
  }
  if (n > m_text.size() - m_at) return false;
  m_at += n;
  return out.append(m_text.substr(m_at - n, n));
}

bool ImapCursor::captureList(std::string_view& out) {
  if (!skip('(')) return false;
  const size_t end = m_text.find(')', m_at);
  if (end == m_text.npos) return false;
  out = m_text.substr(m_at, end - m_at);
  m_at = end + 1;
  return true;
}

// ---- parameters ----

static bool failed(const char* tag, int code, LogBase& log) {
  log.LogDataLong(tag, code);
  return false;
}

bool ImapCursor::captureParenList(ImapParams& params, LogBase& log) {
  constexpr char kError[] = "parseParenListError";
  if (isNil()) return true;
  if (!skip('(')) return failed(kError, 2, log);
  StringBuffer charset;
  while (!skip(')')) {
    if (peek() != '"' && peek() != '{') return failed(kError, atEnd() ? 5 : 3, log);
    StringBuffer name, value;
    captureToken(name);
    if (atEnd()) return failed(kError, 5, log);
    if (!captureToken(value)) return failed(kError, 6, log);
    if (atEnd()) return failed(kError, 7, log);
    if (name.lastChar() == '*') {
      StringBuffer decoded, named;
      ContentCoding::decodeStarEncoded(value, charset.isEmpty() ? "utf-8" : charset.getString(), decoded, named, log);
      if (charset.isEmpty()) charset.setStringSb(named);
      value.setStringSb(decoded);
    }
    if (log.m_verboseLogging) {
      log.LogDataSb("name", name);
      log.LogDataSb("value", value);
    }
    params.emplace_back(name.view(), value.view());
  }
  return true;
}

bool ImapCursor::captureDisposition(StringBuffer& disposition, ImapParams& params, LogBase& log) {
  constexpr char kError[] = "parseDispositionError";
  if (isNil()) return true;
  if (peek() == '"') return captureToken(disposition);
  if (!skip('(')) return failed(kError, 1, log);
  if (skip(')')) return true;
  if (!captureToken(disposition)) return failed(kError, 2, log);
  if (log.m_verboseLogging) log.LogDataSb("disposition", disposition);
  if (skip(')')) return true;
  if (!captureParenList(params, log)) return failed(kError, 3, log);
  return skip(')') || failed(kError, 4, log);
}

}  // namespace tolvane
