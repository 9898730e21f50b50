#include "core/log/data_log.h"

#include <cstring>

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"

namespace tolvane {

using Guard = std::lock_guard<std::mutex>;

static constexpr size_t kLineWidth = 80;
static constexpr char kHexDigits[] = "0123456789ABCDEF";

void DataLog::addChunk(const char* name, const void* bytes, uint32_t size, uint32_t startOffset) {
  if (!bytes || startOffset >= size) return;
  constexpr size_t kMaxSize = 25000000;
  Guard guard(m_lock);
  m_chunks.push_back({name ? name : "unnamed", {static_cast<const char*>(bytes) + startOffset, size - startOffset}});
  for (m_size += m_chunks.back().size(); m_size > kMaxSize && m_chunks.size() > 1; m_chunks.pop_front())
    m_size -= m_chunks.front().size();
}

void DataLog::clear() {
  Guard guard(m_lock);
  m_chunks.clear();
  m_size = 0;
}

static void appendHex(std::string& out, const std::string& bytes) {
  size_t column = 0;
  for (const uint8_t byte : bytes) {
    out += kHexDigits[byte >> 4];
    out += kHexDigits[byte & 15];
    column += 2;
    if (column < kLineWidth) continue;
    out += "\r\n\t";
    column = 0;
  }
}

// The letter that stands for a control character after a backslash, or 0.
static char escapeLetter(uint8_t byte) {
  switch (byte) {
    case 0:
      return '0';
    case '\a':
      return 'a';
    case '\b':
      return 'b';
    case '\n':
      return 'n';
    case '\v':
      return 'v';
    case '\f':
      return 'f';
    case '\r':
      return 'r';
    default:
      return 0;
  }
}

static void appendEscaped(std::string& out, const std::string& bytes) {
  size_t lineStart = out.size();
  for (const uint8_t byte : bytes) {
    if (byte > 32 && byte <= 126) {
      if (strchr("\"'?\\", byte)) out += '\\';
      out += static_cast<char>(byte);
    } else if (const char letter = escapeLetter(byte)) {
      (out += '\\') += letter;
    } else {
      ((out += "\\x") += kHexDigits[byte >> 4]) += kHexDigits[byte & 15];
    }
    if (byte != '\n' && out.size() - lineStart < kLineWidth) continue;
    out += "\r\n\t";
    lineStart = out.size();
  }
}

void DataLog::render(const char* encoding, StringBuffer& out) {
  const bool hex = StringBuffer(encoding).equalsIgnoreCase("hex");
  Guard guard(m_lock);
  for (const Chunk& chunk : m_chunks) {
    std::string text = "\r\n" + chunk.name + ": ";
    hex ? appendHex(text, chunk.bytes) : appendEscaped(text, chunk.bytes);
    out.append(text);
  }
  out.append("\r\n");
}

}  // namespace tolvane
