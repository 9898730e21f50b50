/*
 * Turns range-coded LZMA data back into bytes and writes them out as it goes. lzmaDecodeSource()
 * reads the header through an Input and hands it to a Decoder, whose run() takes turns at
 * refilling the input, making room in the window, decoding up to a limit and writing what was
 * added. A refill moves the buffered bytes, so the read pointer is passed in and comes back
 * changed. A round stops between items, or inside a match whose rest is kept for the next round.
 * Reading past the end is noticed only afterwards, by comparing pointers.
 */
#include <memory>

#include "compress/lzma.h"
#include "compress/lzma/lzma_format.h"
#include "core/bytes/byte_order.h"
#include "core/log/log_base.h"
#include "core/log/refuse.h"

namespace tolvane {
namespace {

using namespace lzma;

// Logs show these as "LzmaError".
enum Result : int32_t { kOk = 0, kDamaged = 1, kNoMemory = 2, kCutShort = 8, kWriteFailed = 9 };

// Reads without looking for the end of its input: whoever uses it sees to it that an item's bytes are there.
struct RangeDecoder {
  static constexpr uint32_t kMostForAnItem = 32;
  const uint8_t* next = nullptr;
  uint32_t range = UINT32_MAX, code = 0;

  // Runs after each bit, not before the next one, so `next` shows all that the bits so far have
  // needed. run() relies on that when it compares `next` with the end.
  [[gnu::always_inline]] void normalise() {
    if (range >= kMinRange) return;
    range <<= 8;
    code = code << 8 | *next++;
  }

  // For decisions that the caller branches on.
  [[gnu::always_inline]] bool bit(Probability& p) {
    // The lower part of the range means 0, the upper part 1. With kCertain at 2048 and a shift of
    // 5, a value of 1024 moves to 1056 after a 0 and to 992 after a 1.
    const uint32_t value = p.value, bound = (range >> kProbabilityBits) * value;
    if (code < bound) {
      range = bound;
      p.value = uint16_t(value + ((kCertain - value) >> kAdaptShift));
      normalise();
      return false;
    }
    range -= bound;
    code -= bound;
    p.value = uint16_t(value - (value >> kAdaptShift));
    normalise();
    return true;
  }

  // For bits that nobody can predict, without a branch: all ones for a 1. The caller has read the probability.
  [[gnu::always_inline]] uint32_t bitMask(Probability& p, uint32_t value) {
    const uint32_t bound = (range >> kProbabilityBits) * value, one = -uint32_t(code >= bound);
    range = bound + (one & (range - 2 * bound));
    code -= bound & one;
    // Same result as the two updates in bit(). For a 0 the shift rounds a negative number down,
    // which the constant allows for: (1024 - 2017) >> 5 is -32, so 1024 becomes 1056.
    p.value = uint16_t(value - (int32_t(value - (~one & (kCertain - (1 << kAdaptShift) + 1))) >> kAdaptShift));
    normalise();
    return one;
  }

  // Both probabilities that can come next are read while this bit is still being decoded.
  template <uint32_t Bits>
  [[gnu::always_inline]] uint32_t tree(Probability* p) {
    // `node` takes in each bit at its low end, behind a leading 1 that is subtracted last. The
    // bits 1, 0, 1 lead through the nodes 1, 3 and 6 to 13, and 13 - 8 is 5.
    uint32_t node = 1, value = p[1].value;
#pragma GCC unroll 8
    for (uint32_t i = 1; i < Bits; i++) {
      const uint32_t ifZero = p[2 * node].value, ifOne = p[2 * node + 1].value, one = bitMask(p[node], value);
      node = 2 * node - one;
      value = ifZero ^ ((ifZero ^ ifOne) & one);
    }
    return 2 * node - bitMask(p[node], value) - (1 << Bits);
  }

  // The first bit is the lowest: 1, 1, 0 gives 3, where tree() gives 6.
  [[gnu::always_inline]] uint32_t reverseTree(Probability* p, uint32_t bits) {
    uint32_t result = 0;
    for (uint32_t i = 0, node = 1; i < bits; i++) {
      const uint32_t one = bitMask(p[node], p[node].value);
      node = 2 * node - one;
      result |= one & (1 << i);
    }
    return result;
  }

  [[gnu::always_inline]] uint32_t evenBits(uint32_t bits) {
    uint32_t result = 0;
    for (; bits; bits--) {
      range /= 2;
      const uint32_t one = -uint32_t(code >= range);
      code -= range & one;
      result = 2 * result - one;
      normalise();
    }
    return result;
  }

  // For a literal right after a match; `expected` is the byte at the last distance. While the bits
  // agree, the next expected bit picks one of two extra trees. After the first difference
  // `agreeing` is 0 and the index is just `node`, in the plain tree. If 0x41 is expected and the
  // first bit is a 1, entry 0x101 is used, then the plain tree for the other seven.
  [[gnu::always_inline]] uint8_t literalAgainst(Probability* p, uint32_t expected) {
    uint32_t node = 1, agreeing = 0x100;  // 0 from the first bit on that differs
#pragma GCC unroll 8
    for (int i = 0; i < 8; i++) {
      expected *= 2;
      Probability& chosen = p[agreeing + (expected & agreeing) + node];
      const uint32_t one = bitMask(chosen, chosen.value);
      node = 2 * node - one;
      agreeing &= ~(expected ^ one);
    }
    return uint8_t(node);
  }

  // With kMinLength at 2, the three trees cover 2 to 9, 10 to 17 and 18 to 273.
  [[gnu::always_inline]] uint32_t length(LengthModel& model, uint32_t phase) {
    if (!bit(model.notLow)) return kMinLength + tree<3>(model.low[phase]);
    if (!bit(model.notMiddle)) return kMinLength + 8 + tree<3>(model.middle[phase]);
    return kMinLength + 16 + tree<8>(model.high);
  }

  // Gives the distance less one. The slot holds its top two bits and tells how many follow: slot 5
  // starts at 6 and has one low bit, so it covers 6 and 7. Long distances have their middle bits
  // coded evenly and only the last kAlignBits with probabilities.
  [[gnu::always_inline]] uint32_t distance(Model& model, uint32_t length) {
    const uint32_t slot = tree<kSlotBits>(model.slots[lengthClass(length)]);
    if (slot < 4) return slot;
    if (slot < kFirstLongSlot) return baseOfSlot(slot) + reverseTree(model.lowBitsOf(slot), lowBitsOfSlot(slot));
    const uint32_t middle = evenBits(lowBitsOfSlot(slot) - kAlignBits) << kAlignBits;
    return baseOfSlot(slot) + middle + reverseTree(model.align, kAlignBits);
  }
};

class Input {
 public:
  Input(DataSource& source, _qxIoParams& io, LogBase& log) : m_source(source), m_io(io), m_log(log) {}

  // Keeps what lies behind `next` and reads on until an item has its bytes. At the end zeros stand in for them.
  void refill(const uint8_t*& next) {
    // `next` must not lie beyond m_end, or the size would wrap; run() returns before it could
    // refill in that state.
    size_t size = next ? m_end - next : 0;
    if (size) std::memmove(m_bytes, next, size);
    while (size <= RangeDecoder::kMostForAnItem && !m_ended) {
      uint32_t count = 0;
      bool end = false;
      // A failed read counts as the end too. If the decoder needed more, it reports data cut
      // short, and lzmaDecodeSource() then asks whether an abort was the cause.
      m_ended = m_source.endOfStream() ||
                !m_source.readSourcePM(m_bytes + size, kReadSize, count, end, m_io, MaxWait::hours(), m_log);
      if (!m_ended) size += count;
    }
    // m_end leaves the zeros out, so a decoder that has used one is found with `next` beyond
    // end().
    std::memset(m_bytes + size, 0, RangeDecoder::kMostForAnItem);
    next = m_bytes;
    m_end = m_bytes + size;
  }
  const uint8_t* end() const { return m_end; }
  const uint8_t* lastSafeStart() const { return m_ended ? m_end : m_end - RangeDecoder::kMostForAnItem; }

 private:
  static constexpr uint32_t kReadSize = 64 << 10;
  DataSource& m_source;
  _qxIoParams& m_io;
  LogBase& m_log;
  bool m_ended = false;
  const uint8_t* m_end = nullptr;
  // Holds the bytes kept, one full read and the zeros, as refill() reads only while no more than
  // kMostForAnItem bytes are left.
  uint8_t m_bytes[kReadSize + 2 * RangeDecoder::kMostForAnItem];
};

class Decoder {
 public:
  // The byte packs three numbers: 93 is (2 * 5 + 0) * 9 + 3 and gives 3, 0 and 2.
  Decoder(uint32_t properties, uint32_t dictionarySize, uint64_t size)
      : m_model(properties % 9, properties / 9 % 5, properties / 45),
        m_dictionarySize(std::max(dictionarySize, 4096u)),
        m_size(size) {}
  ~Decoder() { free(m_window); }

  Result run(Input& input, const uint8_t* next, _qxOutput& out, _qxIoParams& io, LogBase& log) {
    if (input.end() - next < 5) return kCutShort;
    if (*next != 0) return kDamaged;
    m_coder.code = readUint32(false, next + 1);
    m_coder.next = next + 5;

    while (m_decoded < m_size && !m_sawEndMark) {
      if (m_coder.next >= input.lastSafeStart()) input.refill(m_coder.next);
      if (!makeRoom()) return kNoMemory;
      const size_t start = m_position;
      // Ends at the window's end at the latest, so the new bytes lie in one piece and can be
      // written straight from the window.
      const size_t count = size_t(std::min<uint64_t>({kWriteSize, m_capacity - start, m_size - m_decoded}));
      const Result result = decode(start + count, input.lastSafeStart());
      if (m_position > start && !out.writeBytes(m_window + start, m_position - start, io, log)) return kWriteFailed;
      // Comes before `result`, because the zeros behind the end can decode to a bad distance, and
      // short data would then pass for damaged data.
      if (m_coder.next > input.end()) return kCutShort;
      if (result != kOk) return result;
    }
    // A pending rest means that the last match runs past the size. An end mark is accepted only
    // where no size was given, and the code must then be 0.
    return m_pendingLength || (m_sawEndMark && (m_size != kLzmaUnknownSize || m_coder.code)) ? kDamaged : kOk;
  }

 private:
  static constexpr size_t kWriteSize = 256 << 10;
  static constexpr size_t kOverrun = 16;  // matches are copied in rows of this many bytes

  // The window grows with the data, whatever size the properties claim, and then becomes a ring. It is larger than the
  // dictionary, so that what a copy writes beyond its match is no longer needed.
  bool makeRoom() {
    if (m_position < m_capacity) return true;
    const size_t full = size_t(m_dictionarySize) + kOverrun;
    if (m_capacity == full) {
      m_position = 0;
      return true;
    }
    // Grows to 256 KiB, 1 MiB, 4 MiB and so on. If the known size is the smallest of the three,
    // the data ends with the window and it never wraps.
    m_capacity = size_t(std::min<uint64_t>({full, std::max(kWriteSize, 4 * m_capacity), m_size}));
    uint8_t* const grown = static_cast<uint8_t*>(realloc(m_window, m_capacity + kOverrun));
    if (grown) m_window = grown;
    return grown;
  }

  // Copies as much of a match as fits below the limit, and keeps the rest for later.
  [[gnu::always_inline]] size_t copy(size_t position, size_t limit, size_t distance, uint32_t length) {
    uint8_t* const window = m_window;
    const size_t end = std::min(position + length, limit);
    // At position 100 with length 20 and limit 110, 10 bytes stay pending.
    m_pendingLength = uint32_t(position + length - end);
    // Rows need a source that neither overlaps the row being written nor wraps round the ring.
    // Distance 1 therefore goes byte by byte and repeats the last byte.
    if (distance >= kOverrun && distance <= position) [[likely]] {
      for (; position < end; position += kOverrun)
        std::memcpy(window + position, window + position - distance, kOverrun);
    } else {
      for (; position < end; position++) window[position] = window[behind(position, distance)];
    }
    return end;
  }
  size_t behind(size_t position, size_t distance) const {
    return position - distance + (distance > position ? m_capacity : 0);
  }

  Result decode(const size_t limit, const uint8_t* const lastSafeStart) {
    // Copies that the compiler can keep in registers, although the window's bytes might be any of the members.
    RangeDecoder coder = m_coder;
    State state = m_state;
    uint8_t* const window = m_window;
    const uint32_t phaseMask = m_model.phaseMask;
    // Fixed during a call, as the position goes back to 0 only in makeRoom().
    const uint64_t windowStart = m_decoded - m_position;
    size_t position = m_position, distance = m_distances[0];
    if (m_pendingLength) position = copy(position, limit, distance, m_pendingLength);
    uint8_t previous = windowStart + position ? window[behind(position, 1)] : 0;

    Result result = kOk;
    while (position < limit && coder.next <= lastSafeStart) {
      const uint64_t decoded = windowStart + position;
      const uint32_t phase = decoded & phaseMask;
      if (!coder.bit(m_model.isMatch[state.value][phase])) {
        Probability* const literals = m_model.literalsAt(decoded, previous);
        previous = state.wasLiteral() ? uint8_t(coder.tree<8>(literals))
                                      : coder.literalAgainst(literals, window[behind(position, distance)]);
        window[position++] = previous;
        state = state.afterLiteral();
        continue;
      }

      uint32_t length = 1;
      if (!coder.bit(m_model.isRepeat[state.value])) {
        state = state.afterMatch();
        length = coder.length(m_model.matchLengths, phase);
        m_distances = {size_t(coder.distance(m_model, length)) + 1, distance, m_distances[1], m_distances[2]};
        distance = m_distances[0];
      } else {
        bool isLong = true;
        if (coder.bit(m_model.notRepeat0[state.value])) {
          uint32_t which = 1;
          if (coder.bit(m_model.notRepeat1[state.value])) which = 2 + coder.bit(m_model.notRepeat2[state.value]);
          // Brings the chosen distance to the front and keeps the order of the others: with
          // `which` at 2, a, b, c, d becomes c, a, b, d.
          for (; which; which--) std::swap(m_distances[which], m_distances[which - 1]);
          distance = m_distances[0];
        } else {
          isLong = coder.bit(m_model.isLongRepeat[state.value][phase]);
        }
        state = isLong ? state.afterRepeat() : state.afterShortRepeat();
        if (isLong) length = coder.length(m_model.repeatLengths, phase);
      }
      // Has to come before the copy, which doesn't check what it reads. kEndMark is larger than
      // any 32-bit dictionary size, so it ends up here as well.
      if (distance > std::min<uint64_t>(decoded, m_dictionarySize)) [[unlikely]] {
        m_sawEndMark = distance == kEndMark;
        if (!m_sawEndMark) result = kDamaged;
        break;
      }
      position = copy(position, limit, distance, length);
      previous = window[position - 1];
    }
    // Damage and the end mark come through here too, so run() can still write what was decoded
    // before them.
    m_coder = coder;
    m_state = state;
    m_position = position;
    m_decoded = windowStart + position;
    return result;
  }

  static constexpr size_t kEndMark = size_t(1) << 32;  // as a distance
  Model m_model;
  RangeDecoder m_coder;
  State m_state;
  std::array<size_t, 4> m_distances{1, 1, 1, 1};
  uint32_t m_pendingLength = 0;
  bool m_sawEndMark = false;

  const uint32_t m_dictionarySize;
  const uint64_t m_size;
  uint64_t m_decoded = 0;
  uint8_t* m_window = nullptr;
  size_t m_capacity = 0, m_position = 0;
};

}  // namespace

bool lzmaDecodeSource(_qxOutput& out, DataSource& in, bool hasSizeField, uint64_t size, _qxIoParams& io, LogBase& log) {
  constexpr uint32_t kPropertyValues = 9 * 5 * 5;
  const auto input = std::make_unique<Input>(in, io, log);
  const uint8_t* header = nullptr;
  input->refill(header);
  const uint8_t* const data = header + (hasSizeField ? 5 + 8 : 5);
  if (input->end() - header < 5) return refuse("Failed to read LZMA properties bytes.", log);
  if (input->end() < data) return refuse("Failed to read LZMA uncompressed size bytes.", log);
  if (hasSizeField) size = readUint64(true, header + 5);
  if (header[0] >= kPropertyValues) {
    log.LogHex("propertiesByte", header[0]);
    return refuse("Failed to allocate for LZMA decoding.", log);
  }

  const Result result = Decoder(header[0], readUint32(true, header + 1), size).run(*input, data, out, io, log);
  if (result == kOk) return true;
  if (result == kNoMemory) return refuse("Failed to allocate for LZMA decoding.", log);
  // An aborted read looks like short data, so this is asked before the result is logged.
  if (io.m_monitor && io.m_monitor->get_Aborted(log)) return refuse("Aborted by application callback.", log);
  if (result != kWriteFailed)
    log.LogError(result == kCutShort ? "The LZMA data ends too early." : "The LZMA data is damaged.");
  log.LogDataLong("LzmaError", result);
  return false;
}

}  // namespace tolvane
