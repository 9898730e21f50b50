/*
 * Collects bytes until they form whole characters, then converts or copies them. Each call of
 * convert adds its piece to m_waiting; start runs once, when the beginning can be judged, and
 * wholeCharacters then says how much may go. The rest waits for the next call, and the last one
 * takes everything.
 */
#include "text/encoding_stream.h"

#include <string_view>

#include "text/char_boundary.h"
#include "text/conversion.h"

namespace tolvane {

EncodingStream::EncodingStream(EncodingConvert& settings, uint32_t from, uint32_t to)
    : m_settings(settings), m_from(from), m_to(to) {}

bool EncodingStream::convert(const void* piece, size_t size, bool last, DataBuffer& out, LogBase& log) {
  if (!m_waiting.append(piece, size)) return false;
  if (!m_started) {
    // A byte order mark may itself be cut, so a short beginning waits unless nothing follows.
    if (m_waiting.getSize() < 7 && !last) return true;
    start();
  }
  const size_t whole = last ? m_waiting.getSize() : wholeCharacters(m_waiting.getData(), m_waiting.getSize());
  const bool done = m_copy ? Kept(out.append(m_waiting.getData(), whole))
                           : m_settings.EncConvert(m_from, m_to, m_waiting.getData(), whole, out, log);
  m_unconvertible |= !m_copy && m_settings.hasUnconvertible();
  // Goes even after a failed conversion, or the next call would convert the same bytes again.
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
  // Nothing goes out until the last piece, so the whole text is held in memory.
  if (isIso2022(m_from) || isIso2022(m_to)) return 0;  // shifts may last to the end
  switch (m_from) {
    case CodePage::utf7:
    case 10004: {  // right-to-left runs, like those of UTF-7, end with the line
      const size_t line = std::string_view(reinterpret_cast<const char*>(p), size).rfind('\n');
      return line == std::string_view::npos ? 0 : line + 1;
    }
    default:
      return sizeOfWholeCharacters(m_from, p, size);
  }
}

}  // namespace tolvane
