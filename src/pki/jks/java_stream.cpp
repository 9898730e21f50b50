// Java's texts differ from UTF-8 in one way that matters here: a character above U+FFFF is written as its two
// surrogates, of three bytes each. Java refuses a whole store that has the form of four bytes.
#include "pki/jks/java_stream.h"

#include "core/bytes/data_buffer.h"
#include "text/utf.h"

namespace tolvane {

// Takes the first character off the text if it is well-formed and `wanted`; else 0.
template <class Wanted>
static uint32_t takeChar(std::string_view& text, Wanted wanted) {
  const auto* const start = reinterpret_cast<const uint8_t*>(text.data());
  uint32_t c = 0;
  const int length = utf::readUtf8(start, start + text.size(), c);
  if (length == 0 || !wanted(c)) return 0;
  text.remove_prefix(size_t(length));
  return c;
}

static void appendChar(uint32_t c, std::string& out) {
  uint8_t bytes[4];
  out.append(bytes, utf::storeUtf8(bytes, c));
}

bool JavaReader::bytes(size_t count, std::string_view& out) {
  if (count > m_rest.size()) return false;
  out = m_rest.substr(0, count);
  m_rest.remove_prefix(count);
  return true;
}

bool JavaReader::block(std::string_view& out) {
  uint32_t length;
  return number(length) && bytes(length, out);
}

bool JavaReader::text(std::string& out) {
  uint16_t length;
  std::string_view stored;
  if (!number(length) || !bytes(length, stored)) return false;
  for (out.clear(); !stored.empty();) {
    if (const uint32_t high = takeChar(stored, utf::isHighSurrogate)) {
      const uint32_t low = takeChar(stored, utf::isLowSurrogate);
      appendChar(low ? utf::joinSurrogates(high, low) : high, out);
    } else {
      out += stored.front();
      stored.remove_prefix(1);
    }
  }
  return true;
}

void JavaWriter::bytes(std::string_view bytes) {
  if (!m_out.append(bytes)) m_failure = "out of memory.";
}

void JavaWriter::block(std::string_view content) {
  number(uint32_t(content.size()));
  bytes(content);
}

void JavaWriter::text(std::string_view utf8) {
  std::string stored;
  while (!utf8.empty()) {
    if (const uint32_t wide = takeChar(utf8, [](uint32_t c) { return c > 0xFFFF; })) {
      uint8_t units[4];
      utf::storeUtf16(units, wide);
      appendChar(utf::load16(units), stored);
      appendChar(utf::load16(units + 2), stored);
    } else {
      stored += utf8.front();
      utf8.remove_prefix(1);
    }
  }
  if (stored.size() > UINT16_MAX) m_failure = "A name in a Java key store cannot be longer than 65535 bytes.";
  number(uint16_t(stored.size()));
  bytes(stored);
}

}  // namespace tolvane
