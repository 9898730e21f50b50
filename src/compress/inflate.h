// Decodes one deflate, deflate64 or zlib stream into a sink or a buffer. One thread at a time. Most callers want
// TolvaneDeflate (compress/deflate.h).
//
// Input that ends too early is no error here: report() tells. Damaged input is one, after all that came before the
// damage was handed over.
#pragma once
#include <cstddef>
#include <cstdint>

#include "compress/deflate/thread_spare.h"
#include "core/call/max_wait.h"

namespace tolvane {

class DataBuffer;
class DataSource;
class LogBase;
class _qxIoParams;
class _qxOutput;

struct InflateReport {
  bool finished = false;  // the end of the stream was reached
  uint64_t bytesIn = 0;   // of the stream alone, not what was read beyond it
  uint64_t bytesOut = 0;
  uint32_t crc = 0;  // CRC-32 of the output, where it was asked for

  bool checkFinished(LogBase& log) const;  // logs when it is not
};

class InflateState {
 public:
  struct Options {
    bool zlib = false, deflate64 = false, computeCrc = false;
  };

  bool begin(Options options);  // false when memory runs out
  void end();                   // lets the memory go; the report stays
  bool isOpen() const { return m_open; }

  // The next piece, of any size. leftOver: how many of its bytes lie behind the end of the stream.
  bool inflateBlock(const uint8_t* bytes, size_t n, size_t& leftOver, _qxOutput& out, _qxIoParams& io, LogBase& log);
  // The whole stream. A source that can seek stands right behind it afterwards.
  bool inflateSource(DataSource& source, _qxOutput& out, _qxIoParams& io, MaxWait maxWait, LogBase& log);
  // The whole stream, appended to the buffer without a copy in between.
  bool inflateMemory(const uint8_t* bytes, size_t n, DataBuffer& out, _qxIoParams& io, LogBase& log);
  // Room for about n more bytes of inflateMemory, which makes its own otherwise.
  static bool reserve(DataBuffer& out, size_t n);

  const InflateReport& report() const { return m_report; }
  // These log what is wrong.
  bool checkAdler(LogBase& log) const;     // a zlib stream has ended with the right one; true for the others
  bool checkComplete(LogBase& log) const;  // that, and any stream has ended

 private:
  struct Memory;
  struct Step;

  bool decode(Step& step, _qxIoParams& io, LogBase& log);

  ThreadSpare<Memory> m_memory;
  Options m_options;
  InflateReport m_report;
  bool m_open = false;
  uint32_t m_adler = 1, m_trailerAdler = 0;
  uint32_t m_windowFill = 0;
};

}  // namespace tolvane
