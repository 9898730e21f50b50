// Converts a long text in pieces, such as a file that need not fit into memory:
//
//   EncodingStream stream(settings, from, to);
//   while (read(piece)) stream.convert(piece.data, piece.size, isLast, out, log);
//
// The pieces may be cut anywhere: characters, byte order and shifts last from one to the next. The output means what
// one conversion of the whole text gives. For one thread at a time.
#pragma once
#include <cstddef>
#include <cstdint>

#include "core/bytes/data_buffer.h"
#include "text/encoding_convert.h"

namespace tolvane {

class EncodingStream {
 public:
  // The settings are what happens to errors; they are used until the end.
  EncodingStream(EncodingConvert& settings, uint32_t from, uint32_t to);
  ~EncodingStream() { m_settings.m_isLaterPiece = false; }
  EncodingStream(const EncodingStream&) = delete;
  EncodingStream& operator=(const EncodingStream&) = delete;

  // Appends what can be converted so far. False as EncConvert is, for this piece.
  bool convert(const void* piece, size_t size, bool last, DataBuffer& out, LogBase& log);
  bool hasUnconvertible() const { return m_unconvertible; }  // in any piece

 private:
  size_t wholeCharacters(const uint8_t* p, size_t size) const;
  void start();  // reads what only the beginning of a text can say

  EncodingConvert& m_settings;
  uint32_t m_from, m_to;
  DataBuffer m_waiting;  // bytes that the next piece completes
  bool m_started = false;
  bool m_copy = false;  // nothing to convert
  bool m_unconvertible = false;
};

}  // namespace tolvane
