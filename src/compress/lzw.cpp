// Codes are packed from the least significant bit on, in groups of eight. When their width changes, the rest of the
// group stays unused.
#include "compress/lzw.h"

#include <algorithm>
#include <memory>

#include "core/bytes/byte_order.h"
#include "core/log/log_base.h"
#include "core/log/refuse.h"

namespace tolvane {
namespace {

constexpr uint8_t kMagic[2] = {0x1F, 0x9D};
constexpr uint8_t kBlockMode = 0x80, kWidthMask = 0x1F;  // of the flags byte
constexpr uint32_t kMinWidth = 9, kMaxWidth = 16, kCodes = 1 << kMaxWidth;
constexpr uint32_t kClear = 256, kFirstFree = 257;
constexpr uint32_t kReadSize = 32 << 10;

// The longest known string is kept as m_prefix, also from one buffer to the next. Its code is
// written when a byte comes that does not continue it, and string and byte together get the next
// free code while there is one. With its tables the object takes more than 800 KB, so it is made
// on the heap.
class LzwEncoder {
 public:
  explicit LzwEncoder(bool withMagic) {
    if (withMagic) put(kMagic[0], 8), put(kMagic[1], 8);
    put(kBlockMode | kMaxWidth, 8);
    m_groupStart = m_bitsWritten;
    restart();
  }

  bool run(DataSource& in, _qxOutput& out, _qxIoParams& io, LogBase& log) {
    while (!in.endOfStream()) {
      uint32_t size = 0;
      bool end = false;
      if (!in.readSourcePM(m_input, kReadSize, size, end, io, MaxWait::hours(), log)) return false;
      if (size) encode(m_input, m_input + size);
      if (!flush(out, io, log)) return false;
    }
    if (m_bytesRead) put(m_prefix, m_width);
    put(0, -m_bitsWritten % 8);
    return flush(out, io, log);
  }

 private:
  static constexpr uint32_t kSlotBits = 17, kSlots = 1 << kSlotBits;
  static constexpr uint32_t kEmpty = UINT32_MAX;
  static constexpr uint32_t kCheckEvery = 10000;  // bytes of input, once the table is full

  // Less than a byte waits in m_pending between calls. With 3 bits waiting and a width of 9, one
  // byte leaves and 4 bits stay. Eight bytes are stored each time but only the whole ones counted,
  // so the buffer needs room beyond its contents.
  void put(uint32_t value, uint32_t width) {
    m_pending |= uint64_t(value) << m_bitsWritten % 8;
    const uint32_t bytes = (m_bitsWritten % 8 + width) / 8;
    writeUint64(true, m_pending, m_output + m_outputSize);
    m_pending >>= 8 * bytes;
    m_outputSize += bytes;
    m_bitsWritten += width;
  }

  bool flush(_qxOutput& out, _qxIoParams& io, LogBase& log) {
    const uint32_t size = m_outputSize;
    m_outputSize = 0;
    return size == 0 || out.writeBytes(m_output, size, io, log);
  }

  // Eight codes take as many bytes as one code has bits. A clear code that is third in a group of
  // 16-bit codes is followed by five zero codes, which is 10 bytes. This has to run before m_width
  // changes, as it measures the group by the old width.
  void fillGroup() {
    while ((m_bitsWritten - m_groupStart) % (8 * m_width)) put(0, m_width);
    m_groupStart = m_bitsWritten;
  }

  void restart() {
    std::fill_n(m_keys, kSlots, kEmpty);
    m_width = kMinWidth;
    m_nextCode = kFirstFree;
    // One more than in the decoder, which can define a string only with the code that follows it
    // and so is one entry behind: when m_nextCode is 513 here, it is 512 there.
    m_growAt = (1 << kMinWidth) + 1;
    m_bestRatio = 0;
  }

  // Between two strings: wider codes when the table needs them, and a new table when a full one has begun to do worse.
  void adapt(uint64_t bytesRead) {
    if (m_nextCode < m_growAt) return;
    if (m_width < kMaxWidth) {
      fillGroup();
      m_growAt = std::min((1u << ++m_width) + 1, kCodes);
      return;
    }
    if (bytesRead < m_checkpoint) return;
    m_checkpoint = bytesRead + kCheckEvery;
    const uint64_t bytesWritten = m_bitsWritten / 8;
    // Input to output in 256ths: 30000 bytes read and 12000 written give 640. For long inputs the
    // output is divided first; filling the table took far more than 256 bytes of it, so the
    // divisor is not 0.
    const uint64_t ratio = bytesRead > 0x7FFFFF ? bytesRead / (bytesWritten / 256) : bytesRead * 256 / bytesWritten;
    if (ratio >= m_bestRatio) {
      m_bestRatio = ratio;
      return;
    }
    put(kClear, m_width);
    fillGroup();
    restart();
  }

  void encode(const uint8_t* const start, const uint8_t* const end) {
    const uint8_t* next = start;
    uint32_t prefix = m_bytesRead ? m_prefix : *next++;
    // Makes up for the call that was left out if a code was written at the very end of the last
    // buffer; the prefix is then a single byte. A prefix of 257 or more had its call before it
    // began to grow.
    if (prefix < kFirstFree && next < end) adapt(m_bytesRead + (next - start));
    while (next < end) {
      const uint32_t byte = *next++, key = prefix << 8 | byte;
      const uint32_t spread = (byte + 1) * 0x9E3779B1;  // known before the prefix is
      // The probing step is odd and the number of slots a power of two, so every slot can be
      // reached. Less than half of them are ever taken, so the search ends at the key or at an
      // empty slot.
      uint32_t slot = (spread >> (32 - kSlotBits)) ^ prefix;
      while (m_keys[slot] != key && m_keys[slot] != kEmpty) slot = (slot + (spread | 1)) % kSlots;
      if (m_keys[slot] == key) {
        prefix = m_codes[slot];
        continue;
      }
      put(prefix, m_width);
      prefix = byte;
      if (m_nextCode < kCodes) {
        m_keys[slot] = key;
        m_codes[slot] = uint16_t(m_nextCode++);
      }
      if (next < end) adapt(m_bytesRead + (next - start));
    }
    m_prefix = prefix;
    m_bytesRead += end - start;
  }

  uint32_t m_prefix = 0, m_width = 0, m_nextCode = 0, m_growAt = 0, m_outputSize = 0;
  uint64_t m_pending = 0, m_bitsWritten = 0, m_groupStart = 0;
  uint64_t m_bytesRead = 0, m_checkpoint = kCheckEvery, m_bestRatio = 0;
  uint32_t m_keys[kSlots];  // a string's code and the byte that follows it
  uint16_t m_codes[kSlots];
  uint8_t m_input[kReadSize];
  uint8_t m_output[2 * kReadSize + 256];  // a code for each byte, and unused rests of groups
};

// Builds the same strings as the encoder, one code later. readHeader fills the buffer and sets the
// first state, decodeGroups works through the groups, and refill carries the rest over. The width
// has to change after the same codes as in the encoder, or all that follows is cut at the wrong
// bits.
class LzwDecoder {
 public:
  LzwDecoder(DataSource& in, _qxOutput& out, _qxIoParams& io, LogBase& log)
      : m_in(in), m_out(out), m_io(io), m_log(log) {
    for (uint32_t byte = 0; byte < 256; byte++) m_tails[byte] = byte, m_strings[byte] = {1, 0};
  }

  bool run(bool withMagic) {
    if (!readHeader(withMagic)) return false;
    bool ok = true;
    while (ok && !m_sourceEnded) {
      ok = decodeGroups() && flush("Failed to write more to LZW output.") &&
           (refill() || refuse("Failed to read more from LZW source.", m_log));
    }
    ok = ok && decodeGroups();
    return flush("Failed to write final amount to LZW output.") && ok;
  }

 private:
  // A string is kept as its last 1 to 8 bytes and the code of what stands before them, so it is written in words.
  struct String {
    uint16_t length, head;
  };
  static constexpr uint32_t kWriteSize = 128 << 10;
  static constexpr uint32_t kNone = UINT32_MAX;

  // Keeps what is left of the input, and reads until there is a whole group or no more.
  bool refill() {
    std::memmove(m_input, m_input + m_inputUsed, m_inputSize -= m_inputUsed);
    m_inputUsed = 0;
    do {
      uint32_t size = 0;
      bool end = false;
      if (!m_in.endOfStream() &&
          !m_in.readSourcePM(m_input + m_inputSize, kReadSize, size, end, m_io, MaxWait::hours(), m_log))
        return false;
      m_inputSize += size;
      m_sourceEnded = m_in.endOfStream();
    } while (m_inputSize < kMaxWidth && !m_sourceEnded);
    writeUint32(true, 0, m_input + m_inputSize);  // codes are read as words
    return true;
  }

  bool flush(const char* failure) {
    const uint32_t size = m_outputSize;
    m_outputSize = 0;
    return size == 0 || m_out.writeBytes(m_output, size, m_io, m_log) || refuse(failure, m_log);
  }

  bool readHeader(bool withMagic) {
    const uint32_t size = withMagic ? 3 : 1;
    if (!refill() || m_inputSize < size) return refuse("Failed to read header.", m_log);
    if (withMagic && std::memcmp(m_input, kMagic, sizeof kMagic)) {
      m_log.LogError("Invalid header.");
      m_log.LogDataHex("firstBytes", m_input, sizeof kMagic);
      return false;
    }
    m_inputUsed = size;
    m_blockMode = m_input[size - 1] & kBlockMode;
    m_maxWidth = m_input[size - 1] & kWidthMask;
    if (m_maxWidth > kMaxWidth) {
      m_log.LogError("maxbits too large.");
      m_log.LogDataUint32("maxbits", m_maxWidth);
      return false;
    }
    restart();
    return true;
  }

  void restart() {
    m_width = kMinWidth;
    m_growAt = 1 << kMinWidth;
    m_nextCode = m_blockMode ? kFirstFree : 256;
    m_previous = kNone;
  }

  bool decodeGroups() {
    // A group of eight codes takes m_width bytes, so the width serves as a size here. A shorter
    // group is accepted only at the end of the source.
    while (m_inputSize - m_inputUsed >= m_width || (m_sourceEnded && m_inputUsed < m_inputSize)) {
      const uint32_t size = std::min(m_width, m_inputSize - m_inputUsed);
      // Moves past the whole group first. When decodeGroup returns early, at a clear code or
      // before wider codes, the rest of the group is thereby skipped.
      m_inputUsed += size;
      if (!decodeGroup(m_input + m_inputUsed - size, size * 8)) return false;
      if (m_outputSize >= kWriteSize && !flush("Failed to write more to LZW output.")) return false;
    }
    return true;
  }

  bool decodeGroup(const uint8_t* group, uint32_t bits) {
    const uint32_t width = m_width, tableSize = 1 << m_maxWidth;
    uint32_t bit = 0;
    for (; bit + width <= bits; bit += width) {
      const uint32_t code = readUint32(true, group + bit / 8) >> bit % 8 & ((1 << width) - 1);
      if (code == kClear && m_blockMode && m_begun) return restart(), true;
      const bool adds = m_previous != kNone && m_nextCode < tableSize;
      // The text "aaa" arrives as 97 and 257. The second code is not defined yet, but it equals
      // m_nextCode, so it has to be the previous string and its own first byte again, "aa".
      // Anything higher cannot come from an encoder.
      if (code >= m_nextCode) [[unlikely]] {
        if (code > m_nextCode || !adds) return refuseCode(code);
        define(m_firstByte);  // the string that is just being defined begins as the one before it does
      } else if (!m_begun && code > 255) [[unlikely]] {
        return refuseCode(code);
      }
      m_firstByte = write(code);
      if (adds) define(m_firstByte), m_nextCode++;
      m_previous = code;
      m_begun = true;
      if (m_nextCode >= m_growAt) [[unlikely]] {
        m_growAt = ++m_width == m_maxWidth ? kNone : 1 << m_width;
        return true;
      }
    }
    // Three bytes at width 9 hold two codes and 6 spare bits, which is a proper end. Eight spare
    // bits or more belong to a code that was cut.
    return bits - bit < 8 || refuse("The LZW data ends in the middle of a code.", m_log);
  }

  bool refuseCode(uint32_t code) {
    m_log.LogError("Internal LZW failure.");
    m_log.LogDataUint32("undefinedCode", code);
    return false;
  }

  // The next free code stands for the previous string and this byte.
  void define(uint8_t byte) {
    const String previous = m_strings[m_previous];
    // If the previous string has 10 bytes, its last word holds 2: the new byte goes to bits 16 to
    // 23, and the head stays. If it has 8, a new word begins, with the previous code as its head.
    const uint32_t used = previous.length % 8;
    m_tails[m_nextCode] = (used ? m_tails[m_previous] : 0) | uint64_t(byte) << 8 * used;
    m_strings[m_nextCode] = {uint16_t(previous.length + 1), used ? previous.head : uint16_t(m_previous)};
  }

  uint8_t write(uint32_t code) {  // gives the first byte
    uint8_t* const start = m_output + m_outputSize;
    const uint32_t length = m_strings[code].length;
    m_outputSize += length;
    // Goes from the back to the front: 19 bytes are stored at the offsets 16, 8 and 0. The word at
    // the back may spill up to 7 bytes past the string, where the next string overwrites them.
    for (uint32_t offset = (length - 1) & ~7u; offset; offset -= 8, code = m_strings[code].head) {
      writeUint64(true, m_tails[code], start + offset);
    }
    const uint64_t first = m_tails[code];
    writeUint64(true, first, start);
    return uint8_t(first);
  }

  DataSource& m_in;
  _qxOutput& m_out;
  _qxIoParams& m_io;
  LogBase& m_log;
  bool m_sourceEnded = false, m_blockMode = false, m_begun = false;
  uint8_t m_firstByte = 0;  // of the previous string
  uint32_t m_maxWidth = 0, m_width = 0, m_growAt = 0, m_nextCode = 0, m_previous = kNone;
  uint32_t m_inputUsed = 0, m_inputSize = 0, m_outputSize = 0;
  uint64_t m_tails[kCodes];
  String m_strings[kCodes];
  uint8_t m_input[kMaxWidth + kReadSize + 4];
  uint8_t m_output[kWriteSize + 8 * kCodes];  // a group of the longest strings still fits
};

// Empty input ends here with success. Otherwise the encoder would still write its flags byte, and
// the decoder would miss its header.
template <class Operation>
bool onBuffers(Operation operation, const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log) {
  MemoryDataSource source;
  source.initializeMemSource(in.getData(), in.getSize());
  OutputDataBuffer sink(out);
  return in.isEmpty() || operation(source, sink, false, io, log);
}

}  // namespace

bool TolvaneLzw::compressSource(DataSource& in, _qxOutput& out, bool withMagic, _qxIoParams& io, LogBase& log) {
  return std::make_unique<LzwEncoder>(withMagic)->run(in, out, io, log);
}

bool TolvaneLzw::decompressSource(DataSource& in, _qxOutput& out, bool withMagic, _qxIoParams& io, LogBase& log) {
  return std::make_unique<LzwDecoder>(in, out, io, log)->run(withMagic);
}

bool TolvaneLzw::compressDb(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log) {
  return onBuffers(compressSource, in, out, io, log);
}

bool TolvaneLzw::decompressDb(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log) {
  return onBuffers(decompressSource, in, out, io, log);
}

}  // namespace tolvane
