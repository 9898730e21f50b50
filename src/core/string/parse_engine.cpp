#include "core/string/parse_engine.h"

#include <cstring>

#include "core/string/cstring.h"
#include "core/bytes/data_buffer.h"
#include "core/bytes/grow.h"
#include "core/string/number_text.h"
#include "core/string/string_buffer.h"

namespace tolvane {

// ---- the text ----

ParseEngine::ParseEngine(const DataBuffer& data) { appendBytes(data.getData(), data.getSize()); }

bool ParseEngine::setString(const char* text) {
  std::string copy;
  bool ok = !text || tryToGrow([&] { copy = text; });
  m_text.swap(copy);
  m_pos = 0;
  return ok;
}

bool ParseEngine::setFromSb(const StringBuffer& sb) {
  m_text.clear();
  m_pos = 0;
  return sb.isEmpty() || appendBytes(sb.getString(), sb.getSize());
}

bool ParseEngine::appendText(const char* text) {
  return text && tryToGrow([&] { m_text.append(text); });
}

bool ParseEngine::appendBytes(const void* bytes, uint32_t n) {
  if (!bytes || n == 0) return false;
  auto* p = static_cast<const char*>(bytes);
  while (n > 0 && p[n - 1] == 0) --n;
  return tryToGrow([&] { m_text.append(p, n); });
}

void ParseEngine::removeCharFromPos(char c) {
  size_t kept = m_pos;
  for (size_t i = m_pos; i < m_text.size(); ++i)
    if (m_text[i] != c) m_text[kept++] = m_text[i];
  m_text.resize(kept);
}

// ---- moves ----

void ParseEngine::skipToChar(char c) {
  while (here() && here() != c) ++m_pos;
}

void ParseEngine::skipChars(char a, char b, char c, char d) {
  for (char x; (x = here()) && (x == a || x == b || x == c || x == d);) ++m_pos;
}

void ParseEngine::skipSetChars(const char* set) {
  if (set) m_pos += std::strspn(current(), set);
}

bool ParseEngine::skipToCharBefore(char target, char stop) {
  while (here() && here() != target && here() != stop) ++m_pos;
  return !here() || here() != stop;
}

bool ParseEngine::seekPast(const char* text) {
  const char* found = text ? std::strstr(current(), text) : nullptr;
  if (!found) return false;
  m_pos = size_t(found - m_text.c_str()) + std::strlen(text);
  return true;
}

bool ParseEngine::seekToNoCase(const char* text) {
  const char* found = stristr(current(), text);
  if (!found) return false;
  m_pos = size_t(found - m_text.c_str());
  return true;
}

bool ParseEngine::seekPastNoCase(const char* text) {
  if (!seekToNoCase(text)) return false;
  m_pos += std::strlen(text);
  return true;
}

// ---- captures ----

void ParseEngine::captureUpTo(size_t end, StringBuffer& out) {
  out.appendN(current(), end - m_pos);
  m_pos = end;
}

void ParseEngine::captureToChar(char c, StringBuffer& out) {
  captureUpTo(size_t(strchrnul(current(), c) - m_text.c_str()), out);
}

void ParseEngine::captureToAny(std::string_view set, StringBuffer& out) {
  size_t end = m_pos;
  while (m_text[end] && set.find(m_text[end]) == set.npos) ++end;
  captureUpTo(end, out);
}

uint32_t ParseEngine::captureToNextChar(const char* set, StringBuffer& out) {
  if (!set || !*set) return 0;
  size_t n = std::strcspn(current(), set);
  captureUpTo(m_pos + n, out);
  return uint32_t(n);
}

void ParseEngine::captureToNextUnescapedChar(const char* set, StringBuffer& out) {
  if (!set || !*set) return;
  size_t end = m_pos;
  for (;;) {
    end += std::strcspn(m_text.c_str() + end, set);
    if (!m_text[end] || end == m_pos || m_text[end - 1] != '\\') break;
    ++end;
  }
  captureUpTo(end, out);
}

void ParseEngine::captureToCharSkippingEscapes(char c, StringBuffer& out) {
  size_t end = m_pos;
  while (m_text[end] && m_text[end] != c) end += m_text[end] == '\\' && m_text[end + 1] ? 2 : 1;
  captureUpTo(end, out);
}

void ParseEngine::captureUnquoted(char c, bool jis, StringBuffer& out) {
  const char* const start = current();
  char quote = 0;           // the open section's
  bool justClosed = false;  // with jis, quotes that follow a closing one at once open nothing
  bool twoByte = false;     // between ESC $ B and ESC ( B quotes are parts of characters
  for (const char* p = start; *p; ++p) {
    if (!quote && *p == c) return captureUpTo(m_pos + size_t(p - start), out);
    if (jis && std::strncmp(p, "\x1b$B", 3) == 0) twoByte = true;
    if (jis && std::strncmp(p, "\x1b(B", 3) == 0) twoByte = false;
    bool isQuote = !twoByte && (*p == '"' || *p == '\'');
    if (quote) {
      if (!isQuote || *p != quote) continue;
      quote = 0;
      justClosed = jis;
    } else if (!isQuote) {
      justClosed = false;
    } else if (!justClosed) {
      quote = *p;
    }
  }
  captureToChar(c, out);
}

bool ParseEngine::captureThroughNoCase(const char* text, StringBuffer& out) {
  const char* found = stristr(current(), text);
  if (!found) return false;
  captureUpTo(size_t(found - m_text.c_str()) + std::strlen(text), out);
  return true;
}

bool ParseEngine::captureBalanced(char open, char close, int depth, StringBuffer& out) {
  size_t end = m_pos;
  for (; depth != 0 && m_text[end]; ++end) {
    if (m_text[end] == close)
      --depth;
    else if (m_text[end] == open)
      ++depth;
  }
  captureUpTo(end, out);
  return depth == 0;
}

bool ParseEngine::captureDecimal(int32_t& value) {
  value = 0;
  if (!isAsciiDigit(here())) return false;
  uint32_t consumed;
  value = parseDecimalIntLen(current(), consumed);
  m_pos += consumed;
  return true;
}

}  // namespace tolvane
