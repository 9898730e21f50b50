// The decoder of deflate, deflate64 and zlib streams, from memory to memory. Input and room may run out anywhere; the
// next call goes on from there. It keeps no window: what was decoded before stands in front of the room.
// One thread at a time. Most callers want TolvaneDeflate (compress/deflate.h).
#pragma once
#include <cstdint>

#include "compress/deflate/inflate_table.h"

namespace tolvane {
class LogBase;
}

namespace tolvane::deflate {

class Decoder {
 public:
  enum class Status : uint8_t { Working, NeedsInput, NeedsRoom, Finished, Damaged };

  struct Buffers {
    const uint8_t *in, *inEnd;
    uint8_t *history, *out, *outEnd;  // matches reach back as far as history
  };

  void begin(bool zlib, bool deflate64);
  // Moves in and out forward; in never goes beyond the end of the stream. All of the room may be written to.
  Status run(Buffers& buffers);

  bool finished() const { return m_step == Step::Finished; }
  uint32_t trailerAdler() const { return m_trailerAdler; }
  void logDamage(LogBase& log) const;

 private:
  enum class Step : uint8_t {
    ZlibHeader,
    BlockHeader,
    StoredHeader,
    StoredBytes,
    CodeCounts,
    HeaderCode,
    CodeLengths,
    Symbol,
    Distance,
    Match,
    ZlibTrailer,
    Finished,
    Damaged,
  };
  // The numbers appear in the log.
  enum class Damage : uint8_t {
    ZlibHeader = 1,
    HeaderCode = 2,
    LitLenCode = 3,
    DistanceCode = 5,
    StoredLength = 7,
    BlockType = 9,
    TooManyCodes = 10,
    TooFarBack = 11,
  };

  enum class Literals : uint8_t { Some, Most, MostAndShort };  // what a block holds

  Status step();
  Status readZlibHeader();
  Status readBlockHeader();
  Status readStoredHeader();
  Status copyStoredBytes();
  Status readCodeCounts();
  Status readHeaderCode();
  Status readCodeLengths();
  Status readSymbol();
  Status readDistance();
  Status copyMatch();
  Status readZlibTrailer();

  // Decodes symbols while input and room are plenty. It leaves whatever is unusual to the steps above.
  void decodeBulk();
  void decodeBulkPlain();
  void decodeBulkAvx2();

  Literals expectedLiterals() const;
  Status next(Step step);
  Status endBlock();
  Status fail(Damage damage, uint32_t detail = 0);
  void refill();
  bool have(uint32_t n);
  uint32_t take(uint32_t n);
  void returnWholeBytes();

  Buffers m_io;
  const uint8_t* m_inBegin;
  uint64_t m_bits;  // input that was taken but not used; above m_numBits it is zero, or the input that follows
  uint32_t m_numBits;

  Step m_step = Step::Finished;
  Damage m_damage;
  bool m_zlib, m_deflate64, m_lastBlock;
  Literals m_literals;
  uint32_t m_damageDetail, m_trailerAdler;
  uint32_t m_remaining, m_distance;  // of the match or stored block

  uint32_t m_numLitLen, m_numDistances, m_numHeaderLengths, m_index;
  uint8_t m_lengths[kNumLitLen + kNumDistances];
  HeaderTable m_headerTable;
  const BlockTables* m_tables;
  BlockTables m_dynamicTables;
  // For a block of mostly literals.
  LiteralPairs m_literalPairs;
  ShortLiterals m_shortLiterals;
};

}  // namespace tolvane::deflate
