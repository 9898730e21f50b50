// Reads bzip2 streams, also several in a row, from bytes that come in pieces of any size. One thread at a time may use
// an object.
#pragma once
#include <memory>
#include <span>

#include "compress/bzip2/block_sort.h"
#include "compress/bzip2/bzip2_format.h"

namespace tolvane {

class Bzip2Decoder {
 public:
  // The negative ones say what is wrong with the data; logs show them as "BzipErrorCode".
  enum Status : int32_t {
    kNeedsInput = 0,
    kNeedsRoom = 1,
    kGoOn = 2,      // between the steps inside
    kFinished = 4,  // behind the end of a stream stands something else than a stream
    kNotBegun = -2,
    kWrongBlockCrc = -10,
    kWrongStreamCrc = -11,
    kTooFewSelectors = -12,
    kNoSuchCode = -13,
    kBadBlockMagic = -15,  // to -21, by the byte
    kBadOrigin = -23,
    kNoBytesUsed = -24,
    kBadTableCount = -25,
    kNoSelectors = -26,
    kBadSelector = -27,
    kBadCodeLength = -28,
    kRunPastBlock = -30,
    kBytePastBlock = -31,
    kOriginPastBlock = -32,
    kBadEndMagic = -33,   // to -37
    kBadSignature = -50,  // to -52
    kBadBlockSize = -53,
  };
  static const char* describe(Status status);

  explicit Bzip2Decoder(bool joinedStreams) : m_joinedStreams(joinedStreams) {}

  // The bytes are lent until decode says kNeedsInput.
  void setInput(const uint8_t* data, size_t length) { m_in.next = data, m_in.end = data + length; }
  // Fills `room` from its start and leaves of it what is still free. Nothing goes on after a negative status.
  Status decode(std::span<uint8_t>& room);
  bool isAtEndOfStream() const { return m_streamsRead && (m_stage == Stage::Signature || m_stage == Stage::Finished); }

  uint32_t m_storedCrc = 0, m_computedCrc = 0;  // of the last check

 private:
  // Bits wait at the top of `bits`. What lies below the first `count` is zero or has not been counted yet.
  struct BitReader {
    const uint8_t *next = nullptr, *end = nullptr;
    uint64_t bits = 0;
    uint32_t count = 0;

    void refill();
    bool has(uint32_t n) { return count >= n || (refill(), count >= n); }  // at most 56
    uint64_t peek(uint32_t n) const { return bits >> (64 - n); }
    void drop(uint32_t n) { bits <<= n, count -= n; }
    uint32_t take(uint32_t n) {
      const uint32_t value = uint32_t(peek(n));
      drop(n);
      return value;
    }
  };

  struct Table {
    static constexpr uint32_t kQuickBits = 10;
    void build(const uint8_t* lengths, uint32_t alphabetSize);
    uint32_t findLong(uint32_t bits) const;

    uint16_t quick[1 << kQuickBits];  // symbol * 32 + length; 0 where the code is longer
    uint32_t firstCode[bzip2::kMaxCodeLength + 1];
    uint16_t firstIndex[bzip2::kMaxCodeLength + 2];
    uint16_t symbolOrder[bzip2::kMaxAlphabet];
  };

  // Each stage can stop for lack of input and go on later; m_index says how far it got.
  enum class Stage : uint8_t {
    Signature,
    Magic,
    BlockCrc,
    Origin,
    UsedBytes,
    Counts,
    Selectors,
    CodeLengths,
    Symbols,
    Output,
    StreamCrc,
    Finished
  };
  Status enter(Stage stage);
  Status refuseSignature(int32_t code);
  Status step(std::span<uint8_t>& room);
  Status readSignature();
  Status readMagic();
  Status readBlockCrc();
  Status readOrigin();
  Status readUsedBytes();
  Status readCounts();
  Status readSelectors();
  Status readCodeLengths();
  Status readSymbols();
  Status endBlock();
  Status emitBlockOutput(std::span<uint8_t>& room);
  Status readStreamCrc();

  const bool m_joinedStreams;
  BitReader m_in;
  Stage m_stage = Stage::Signature;
  uint32_t m_index = 0;
  uint64_t m_streamsRead = 0;
  bool m_inDoubt = false;  // whether another stream has begun
  uint32_t m_streamCrc = 0;

  uint32_t m_blockMax = 0, m_blockRoom = 0, m_blockLength = 0;
  std::unique_ptr<uint8_t[]> m_block;
  bool m_randomised = false;
  uint32_t m_originRow = 0, m_usedRanges = 0, m_tableCount = 0, m_selectorCount = 0, m_codeLength = 0;
  bzip2::RecentBytes m_recentBytes, m_recentTables;
  uint32_t m_byteCounts[256];
  uint32_t m_runWeight = 1;  // of the next digit of a run
  uint8_t m_selectors[bzip2::kMaxSelectors];
  uint8_t m_lengths[bzip2::kMaxAlphabet];
  Table m_tables[bzip2::kMaxTables];

  BlockUnsorter m_unsorter;
  uint32_t m_plainEnd = 0,
           m_repeatsLeft = 0;  // of the output: bytes of the block as they stand, then copies of the last
  bool m_countFollows = false;
  bzip2::BlockCrc m_blockCrc;
};

}  // namespace tolvane
