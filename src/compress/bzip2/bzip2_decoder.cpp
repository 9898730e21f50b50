/*
 * Decodes bzip2 data as a machine of stages that can stop wherever input or room runs out. decode
 * repeats step until a stage returns something other than kGoOn; progress is kept in members, so
 * the next call resumes in the same stage. A block passes from its magic number through its tables
 * and symbols, is unsorted as a whole in endBlock, and leaves through emitBlockOutput in pieces as
 * large as the room allows. Then the next magic number leads to another block or to the CRC of the
 * stream.
 */
#include "compress/bzip2/bzip2_decoder.h"

#include <utility>

#include "core/bytes/byte_order.h"

namespace tolvane {

using namespace bzip2;

constexpr uint32_t kSpareBytes = 16;  // behind the block: short runs are written at this length

const char* Bzip2Decoder::describe(Status status) {
  // A range, because readSignature subtracts the index of the wrong byte from kBadSignature.
  if (status <= kBadSignature) return "The data does not begin as bzip2 data does.";
  if (status == kWrongBlockCrc) return "The CRC of a block does not fit its bytes.";
  if (status == kWrongStreamCrc) return "The CRC of the stream does not fit its blocks.";
  if (status == kNotBegun) return "No decompression was begun.";
  return "A block is damaged.";
}

// The unread bits stand at the top of `bits`, and `count` says how many of them are valid.
inline void Bzip2Decoder::BitReader::refill() {
  if (end - next >= 8) [[likely]] {
    // Takes eight bytes at once but advances only over those that fit whole. With 13 bits held,
    // (63 - 13) / 8 = 6 bytes are taken, and 13 | 56 = 61 = 13 + 48. The bits beyond `count` are
    // the beginning of the byte at `next`, so merging them again later changes nothing.
    bits |= readUint64(false, next) >> count;
    next += (63 - count) / 8;
    count |= 56;
    return;
  }
  // Near the end of the input an eight-byte read would pass it, so single bytes are added; fewer
  // bits than wanted may remain.
  for (; count < 56 && next < end; count += 8) bits |= uint64_t(*next++) << (56 - count);
}

// Where more codes are named than the bits allow, the excess is never found.
void Bzip2Decoder::Table::build(const uint8_t* lengths, uint32_t alphabetSize) {
  std::fill_n(firstIndex, std::size(firstIndex), 0);
  for (uint32_t i = 0; i < alphabetSize; i++) firstIndex[lengths[i] + 1]++;
  // firstIndex[length + 1] still holds the number of codes of this length when the next first code
  // is made from it, and becomes a start index only afterwards. Lengths 2, 1, 2 give symbol 1 the
  // code 0, and symbols 0 and 2 the codes 10 and 11.
  for (uint32_t length = 1, code = 0; length <= kMaxCodeLength; length++) {
    firstCode[length] = code;
    code = (code + firstIndex[length + 1]) * 2;
    firstIndex[length + 1] += firstIndex[length];
  }
  uint16_t placed[kMaxCodeLength + 1] = {};
  std::fill_n(quick, std::size(quick), 0);
  for (uint16_t symbol = 0; symbol < alphabetSize; symbol++) {
    const uint32_t length = lengths[symbol], rank = placed[length]++, code = firstCode[length] + rank;
    symbolOrder[firstIndex[length] + rank] = symbol;
    // A code that does not fit into its own length comes from too many short lengths, and would be
    // written past the end of the table.
    if (length > kQuickBits || code >> length) continue;
    // Fills every entry that begins with this code. Symbol 5 with length 3 is stored as 163, so
    // 163 / 32 gives the symbol and 163 % 32 the length; 0 is free to mean no entry, as no length
    // is 0.
    std::fill_n(quick + (code << (kQuickBits - length)), 1 << (kQuickBits - length), uint16_t(symbol * 32 + length));
  }
}

uint32_t Bzip2Decoder::Table::findLong(uint32_t bits) const {
  for (uint32_t length = kQuickBits + 1; length <= kMaxCodeLength; length++) {
    // A prefix below the first code wraps to a huge rank, so the one comparison below rejects both
    // sides.
    const uint32_t rank = (bits >> (kMaxCodeLength - length)) - firstCode[length];
    if (rank < uint32_t(firstIndex[length + 1] - firstIndex[length]))
      return symbolOrder[firstIndex[length] + rank] * 32 + length;
  }
  return 0;
}

Bzip2Decoder::Status Bzip2Decoder::decode(std::span<uint8_t>& room) {
  Status status = kGoOn;
  while (status == kGoOn) status = step(room);
  return status;
}

Bzip2Decoder::Status Bzip2Decoder::step(std::span<uint8_t>& room) {
  switch (m_stage) {  // clang-format off
    case Stage::Signature:   return readSignature();
    case Stage::Magic:       return readMagic();
    case Stage::BlockCrc:    return readBlockCrc();
    case Stage::Origin:      return readOrigin();
    case Stage::UsedBytes:   return readUsedBytes();
    case Stage::Counts:      return readCounts();
    case Stage::Selectors:   return readSelectors();
    case Stage::CodeLengths: return readCodeLengths();
    case Stage::Symbols:     return readSymbols();
    case Stage::Output:      return emitBlockOutput(room);
    case Stage::StreamCrc:   return readStreamCrc();
    // Further calls change nothing and return kFinished again.
    case Stage::Finished:    break;
  }  // clang-format on
  return kFinished;
}

Bzip2Decoder::Status Bzip2Decoder::enter(Stage stage) {
  m_stage = stage;
  // Each stage counts its own progress in m_index, so no stage can hand a value on through it.
  m_index = 0;
  return kGoOn;
}

// Behind a whole stream, bytes that begin no further one are no fault.
Bzip2Decoder::Status Bzip2Decoder::refuseSignature(int32_t code) {
  return m_inDoubt ? enter(Stage::Finished) : Status(code);
}

Bzip2Decoder::Status Bzip2Decoder::readSignature() {
  for (; m_index < 3; m_index++) {
    if (!m_in.has(8)) return kNeedsInput;
    if (m_in.take(8) != uint8_t("BZh"[m_index])) return refuseSignature(kBadSignature - int32_t(m_index));
  }
  if (!m_in.has(8)) return kNeedsInput;
  // Unsigned, so a character below '0' wraps to a large number and fails the same test.
  const uint32_t digit = m_in.take(8) - '0';
  if (digit < 1 || digit > 9) return refuseSignature(kBadBlockSize);
  m_inDoubt = false;
  m_blockMax = digit * kBlockUnit;
  // The block memory only grows; a later stream with the same or a smaller block size uses it
  // again.
  if (m_blockRoom < m_blockMax) {
    m_block.reset(new uint8_t[m_blockMax + kSpareBytes]);
    m_blockRoom = m_blockMax;
  }
  m_streamCrc = 0;
  return enter(Stage::Magic);
}

Bzip2Decoder::Status Bzip2Decoder::readMagic() {
  m_in.refill();
  const bool isEnd = m_in.peek(8) == kEndMagic >> 40;
  const uint64_t difference = m_in.peek(48) ^ (isEnd ? kEndMagic : kBlockMagic);
  // Counts the leading bytes that agree; the 16 are the unused top bits of a 48-bit value. If the
  // third byte differs, this is 2: with three bytes at hand that is an error at once, with two the
  // stage still waits for input.
  const uint32_t equalBytes = difference ? (__builtin_clzll(difference) - 16) / 8 : 6;
  if (equalBytes < std::min(m_in.count / 8, 6u)) {
    return Status(isEnd ? kBadEndMagic + 1 - int32_t(equalBytes)
                        : kBadBlockMagic - int32_t(equalBytes) - (equalBytes > 3));
  }
  if (m_in.count < 48) return kNeedsInput;
  m_in.drop(48);
  return enter(isEnd ? Stage::StreamCrc : Stage::BlockCrc);
}

Bzip2Decoder::Status Bzip2Decoder::readBlockCrc() {
  if (!m_in.has(32)) return kNeedsInput;
  m_storedCrc = m_in.take(32);
  return enter(Stage::Origin);
}

Bzip2Decoder::Status Bzip2Decoder::readOrigin() {
  // All three fields are awaited together, so this stage never has to resume between them.
  if (!m_in.has(1 + 24 + 16)) return kNeedsInput;
  m_randomised = m_in.take(1);
  m_originRow = m_in.take(24);
  m_usedRanges = m_in.take(16);
  m_recentBytes = {};
  // Only a rough early limit. endBlock tests the row against the real length of the block.
  return m_originRow > m_blockMax + 10 ? kBadOrigin : enter(Stage::UsedBytes);
}

Bzip2Decoder::Status Bzip2Decoder::readUsedBytes() {
  for (; m_index < 16; m_index++) {
    // The highest bit stands for bytes 0 to 15, the next for 16 to 31. A range that is not marked
    // has no bits of its own in the data.
    if (!(m_usedRanges & 0x8000 >> m_index)) continue;
    if (!m_in.has(16)) return kNeedsInput;
    for (uint32_t i = 0; i < 16; i++) {
      if (m_in.take(1)) m_recentBytes.append(uint8_t(m_index * 16 + i));
    }
  }
  return m_recentBytes.size() ? enter(Stage::Counts) : kNoBytesUsed;
}

Bzip2Decoder::Status Bzip2Decoder::readCounts() {
  if (!m_in.has(3 + 15)) return kNeedsInput;
  m_tableCount = m_in.take(3);
  m_selectorCount = m_in.take(15);
  if (m_tableCount < 2 || m_tableCount > kMaxTables) return kBadTableCount;
  m_recentTables = {};
  // The tables start in the order of their numbers; each selector is then a place in this list,
  // and moves its table to the front.
  for (uint8_t table = 0; table < m_tableCount; table++) m_recentTables.append(table);
  return m_selectorCount ? enter(Stage::Selectors) : kNoSelectors;
}

Bzip2Decoder::Status Bzip2Decoder::readSelectors() {
  for (; m_index < m_selectorCount; m_index++) {
    if (!m_in.has(kMaxTables)) return kNeedsInput;
    // The number of ones before the first zero is the place: bits 110 mean place 2 and take three
    // bits. The lowest bit is set because the result of the built-in is undefined for 0.
    const uint32_t place = __builtin_clzll(~m_in.bits | 1);
    if (place >= m_tableCount) return kBadSelector;
    m_in.drop(place + 1);
    const uint8_t table = m_recentTables.at(place);
    m_recentTables.moveToFront(place, table);
    if (m_index < kMaxSelectors) m_selectors[m_index] = table;  // some writers add a few that no block can use
  }
  m_selectorCount = std::min(m_selectorCount, kMaxSelectors);
  return enter(Stage::CodeLengths);
}

// Each table has a first length, and for each symbol the steps up or down from the one before.
Bzip2Decoder::Status Bzip2Decoder::readCodeLengths() {
  const uint32_t alphabetSize = m_recentBytes.size() + 2, fields = alphabetSize + 1;
  while (m_index < m_tableCount * fields) {
    if (!m_in.has(5)) return kNeedsInput;
    // m_index runs over the fields of all tables. With 5 symbols there are 6 fields each, so 13 is
    // field 1 of table 2, the length of its symbol 0.
    const uint32_t field = m_index % fields;
    if (field == 0) {
      m_codeLength = m_in.take(5);
    } else if (m_codeLength < 1 || m_codeLength > kMaxCodeLength) {
      return kBadCodeLength;
    } else if (m_in.take(1)) {
      m_codeLength += m_in.take(1) ? -1 : 1;
      // m_index stays, as further steps may follow for the same symbol: 10 adds one, 11 subtracts
      // one, 0 ends them. The range is tested again before each step.
      continue;
    } else {
      m_lengths[field - 1] = uint8_t(m_codeLength);
      if (field == alphabetSize) m_tables[m_index / fields].build(m_lengths, alphabetSize);
    }
    m_index++;
  }
  std::fill_n(m_byteCounts, 256, 0);
  m_blockLength = 0;
  m_runWeight = 1;
  return enter(Stage::Symbols);
}

Bzip2Decoder::Status Bzip2Decoder::readSymbols() {
  // Copies that the compiler can keep in registers, although the block's bytes might be any of the members.
  BitReader in = m_in;
  uint8_t* const block = m_block.get();
  uint32_t index = m_index, length = m_blockLength, runWeight = m_runWeight;
  uint8_t front = m_recentBytes.at(0);
  const uint32_t blockMax = m_blockMax, endSymbol = m_recentBytes.size() + 1;
  // Has to run before any return after which decoding goes on. The errors skip it, because they
  // end the stream.
  const auto leave = [&] { m_in = in, m_index = index, m_blockLength = length, m_runWeight = runWeight; };

  while (index / kGroupSize < m_selectorCount) {
    const Table& table = m_tables[m_selectors[index / kGroupSize]];
    for (const uint32_t groupEnd = (index / kGroupSize + 1) * kGroupSize; index < groupEnd; index++) {
      uint32_t entry = table.quick[in.peek(Table::kQuickBits)];
      const bool looked = in.count >= Table::kQuickBits;  // the look-up need not wait for the refill
      in.refill();
      if (!looked || !entry) [[unlikely]] {
        entry = table.quick[in.peek(Table::kQuickBits)];
        if (!entry) entry = table.findLong(uint32_t(in.peek(kMaxCodeLength)));
        if (!entry && in.count >= kMaxCodeLength) return kNoSuchCode;
        // The match, if any, rests on bits that have not arrived. Nothing was dropped yet, so the
        // same symbol is looked up again with more input.
        if (!entry || entry % 32 > in.count) return leave(), kNeedsInput;
      }
      in.drop(entry % 32);

      const uint32_t symbol = entry / 32;
      if (symbol < 2) {  // a digit of a run of the byte in front
        // Each digit counts 1 or 2 times a weight that doubles: the symbols 1, 0, 1 give 2 + 2 + 8
        // = 12 repeats. The weight cannot overflow, since the run would pass the block's limit
        // first.
        const uint32_t repeats = runWeight << symbol;
        if (repeats > blockMax - length) return kRunPastBlock;
        // A fixed size is quicker than an exact one for short runs. It may write past the run,
        // even past blockMax, which is what the spare bytes are for; later symbols overwrite the
        // excess.
        std::memset(block + length, front, kSpareBytes);
        if (repeats > kSpareBytes) std::memset(block + length, front, repeats);
        m_byteCounts[front] += repeats;
        length += repeats;
        runWeight *= 2;
        continue;
      }
      if (symbol == endSymbol) return leave(), endBlock();
      if (length == blockMax) return kBytePastBlock;
      front = m_recentBytes.at(symbol - 1);
      // Symbol 2 means place 1. Place 0 needs no symbol, because a repeat of the front byte is
      // written as a run.
      m_recentBytes.moveToFront(symbol - 1, front);
      m_byteCounts[front]++;
      block[length++] = front;
      runWeight = 1;
    }
  }
  return kTooFewSelectors;
}

Bzip2Decoder::Status Bzip2Decoder::endBlock() {
  // unsortBlock needs a row inside the block. This also refuses an empty block, where no row would
  // do.
  if (m_originRow >= m_blockLength) return kOriginPastBlock;
  m_unsorter.unsortBlock(m_block.get(), m_blockLength, m_originRow, m_byteCounts);
  if (m_randomised) undoRandomising(m_block.get(), m_blockLength);
  m_plainEnd = 0;
  // The block before may have ended without a count byte and left this set.
  m_countFollows = false;
  return enter(Stage::Output);
}

Bzip2Decoder::Status Bzip2Decoder::emitBlockOutput(std::span<uint8_t>& room) {
  const uint8_t* const block = m_block.get();
  size_t written = 0;
  while (written < room.size() && (m_index < m_blockLength || m_repeatsLeft)) {
    const size_t free = room.size() - written;
    if (m_repeatsLeft) {
      const uint32_t n = uint32_t(std::min<size_t>(m_repeatsLeft, free));
      // m_index is already past the count byte, but m_plainEnd still marks the end of the run, so
      // the byte before it is the one to repeat.
      std::memset(room.data() + written, block[m_plainEnd - 1], n);
      written += n;
      m_repeatsLeft -= n;
    } else if (m_index < m_plainEnd) {
      const uint32_t n = uint32_t(std::min<size_t>(m_plainEnd - m_index, free));
      std::memcpy(room.data() + written, block + m_index, n);
      written += n;
      m_index += n;
    } else if (std::exchange(m_countFollows, false)) {
      m_repeatsLeft = block[m_index++];
    } else {
      const uint32_t run = m_index + uint32_t(findRun(block + m_index, m_blockLength - m_index));
      // The plain stretch includes the run itself, and the byte after it is a count: 3 there means
      // three more copies. A stretch that reaches the end of the block has no count, and the loop
      // ends before one is looked for.
      m_plainEnd = std::min(run + kRunThreshold, m_blockLength);
      m_countFollows = true;
    }
  }
  m_blockCrc.add(room.data(), written);
  room = room.subspan(written);
  // A room that is filled exactly by the last byte does not stop here; the CRC is then checked in
  // the same call.
  if (m_index < m_blockLength || m_repeatsLeft) return kNeedsRoom;

  // Covers the bytes of all calls for this block, and starts afresh for the next one.
  m_computedCrc = std::exchange(m_blockCrc, {}).value();
  if (m_computedCrc != m_storedCrc) return kWrongBlockCrc;
  m_streamCrc = addToStreamCrc(m_streamCrc, m_computedCrc);
  return enter(Stage::Magic);
}

Bzip2Decoder::Status Bzip2Decoder::readStreamCrc() {
  if (!m_in.has(32)) return kNeedsInput;
  m_storedCrc = m_in.take(32);
  m_computedCrc = m_streamCrc;
  if (m_computedCrc != m_storedCrc) return kWrongStreamCrc;
  // Skips the padding up to the next whole byte, where a joined stream would begin. With 29 bits
  // held, 5 are dropped and three whole bytes remain.
  m_in.drop(m_in.count % 8);
  m_streamsRead++;
  m_inDoubt = true;
  return enter(m_joinedStreams ? Stage::Signature : Stage::Finished);
}

}  // namespace tolvane
