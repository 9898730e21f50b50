#include "text/encoding_stream.h"

#include <algorithm>
#include <string_view>

#include "text/code_pages.h"
#include "text/conversion.h"

namespace tolvane {

EncodingStream::EncodingStream(EncodingConvert& settings, uint32_t from, uint32_t to)
    : m_settings(settings), m_from(from), m_to(to) {}

bool EncodingStream::convert(const void* piece, size_t size, bool last, DataBuffer& out, LogBase& log) {
  if (m_copy) return out.append(piece, size);
  if (!m_waiting.append(piece, size)) return false;
  if (!m_started) {
    if (m_waiting.getSize() < 7 && !last) return true;
    start();
    if (m_copy) return out.appendDb(m_waiting);
  }
  const size_t whole = last ? m_waiting.getSize() : wholeCharacters(m_waiting.getData(), m_waiting.getSize());
  const bool done = m_settings.EncConvert(m_from, m_to, m_waiting.getData(), whole, out, log);
  m_unconvertible |= m_settings.hasUnconvertible();
  m_waiting.removeHead(uint32_t(whole));
  return done;
}

void EncodingStream::start() {
  const uint8_t* const data = m_waiting.getData();
  const uint8_t* p = data;
  m_started = true;
  m_copy = m_from == 0 || m_to == 0 || m_from == m_to || EncodingConvert::isPdf(data, m_waiting.getSize());
  if (m_copy) return;
  m_from = Conversion::readByteOrderMark(m_from, p, data + m_waiting.getSize());
  m_waiting.removeHead(uint32_t(p - data));
  m_settings.m_isLaterPiece = true;
}

// How many of the bytes can be converted without those that follow.
size_t EncodingStream::wholeCharacters(const uint8_t* p, size_t size) const {
  const auto isIso2022 = [](uint32_t codePage) { return codePage >= 50220 && codePage <= 50225; };
  if (isIso2022(m_from) || isIso2022(m_to)) return 0;  // shifts may last to the end
  switch (m_from) {
    case CodePage::utf8:
      for (size_t back = 1; back <= std::min<size_t>(size, 3); back++) {
        const uint8_t c = p[size - back];
        if ((c & 0xC0) == 0x80) continue;
        const size_t length = c < 0xC0 ? 1 : c < 0xE0 ? 2 : c < 0xF0 ? 3 : 4;
        return length > back ? size - back : size;
      }
      return size;
    case CodePage::utf16le:
    case CodePage::utf16be: {
      const size_t even = size & ~size_t(1);
      if (even == 0) return 0;
      const uint8_t high = p[m_from == CodePage::utf16le ? even - 1 : even - 2];
      return (high & 0xFC) == 0xD8 ? even - 2 : even;  // half a surrogate pair
    }
    case CodePage::utf32le:
    case CodePage::utf32be:
      return size & ~size_t(3);
    case CodePage::utf7:
    case 10004: {  // right-to-left runs, like those of UTF-7, end with the line
      const size_t line = std::string_view(reinterpret_cast<const char*>(p), size).rfind('\n');
      return line == std::string_view::npos ? 0 : line + 1;
    }
    default: {
      const CodePageTable* const table = codePageTable(m_from);
      if (!table || !table->multiByte) return size;
      while (size > 0 && p[size - 1] >= 0x30) size--;  // such a byte may be the first of two
      return size;
    }
  }
}

}  // namespace tolvane
