#include "compress/deflate/inflate_decoder.h"

#include <algorithm>

#include "core/bytes/cpu.h"
#include "core/log/log_base.h"

namespace tolvane::deflate {

using Status = Decoder::Status;

void Decoder::begin(bool zlib, bool deflate64) {
  m_zlib = zlib;
  m_deflate64 = deflate64;
  m_step = zlib ? Step::ZlibHeader : Step::BlockHeader;
  m_bits = m_numBits = m_trailerAdler = 0;
}

Status Decoder::run(Buffers& buffers) {
  m_io = buffers;
  m_inBegin = buffers.in;
  Status status = Status::Working;
  while (status == Status::Working) status = step();
  if (status != Status::NeedsInput) returnWholeBytes();
  buffers = m_io;
  return status;
}

void Decoder::logDamage(LogBase& log) const {
  static constexpr const char* kReasons[] = {
      nullptr,
      "The data does not begin with a zlib header.",
      "The header of a block holds an unknown code.",
      "Unknown code for a literal or length.",
      nullptr,
      "Unknown code for a distance.",
      nullptr,
      "The length of a stored block does not fit its complement.",
      nullptr,
      "Unknown type of block.",
      "A block defines more codes than their lengths allow.",
      "A match reaches back before the start of the data.",
  };
  if (m_damage == Damage::ZlibHeader) log.LogHex("zlib_header", m_damageDetail);
  if (m_damage == Damage::TooFarBack) log.LogDataUint32("distance", m_damageDetail);
  log.LogDataUint32("decodeErrNum", uint32_t(m_damage));
  log.LogError("inflate decode error.");
  log.LogError(kReasons[uint32_t(m_damage)]);
}

// ---- bits ----

constexpr uint32_t kRefilledBits = 56;

// Takes whole bytes up to 56 bits or more without a branch; it reads 8. Only the lowest byte of numBits counts.
[[gnu::always_inline]] static inline void refillFromWord(const uint8_t*& in, uint64_t& bits, uint32_t& numBits) {
  bits |= load<uint64_t>(in) << (numBits & 63);
  in += (~numBits & kRefilledBits) / 8;
  numBits |= kRefilledBits;
}

inline void Decoder::refill() {
  if (m_io.inEnd - m_io.in >= 8) return refillFromWord(m_io.in, m_bits, m_numBits);
  for (; m_numBits < kRefilledBits && m_io.in != m_io.inEnd; m_numBits += 8)
    m_bits |= uint64_t{*m_io.in++} << m_numBits;
}

inline bool Decoder::have(uint32_t n) {
  if (m_numBits < n) refill();
  return m_numBits >= n;
}

inline uint32_t Decoder::take(uint32_t n) {
  const auto value = uint32_t(m_bits & ((uint64_t{1} << n) - 1));
  m_bits >>= n;
  m_numBits -= n;
  return value;
}

// What earlier calls left in m_bits belongs to the step that lacked input, so it never lies behind the stream.
void Decoder::returnWholeBytes() {
  const auto n = uint32_t(std::min<size_t>(m_numBits / 8, m_io.in - m_inBegin));
  m_io.in -= n;
  m_numBits -= 8 * n;
  m_bits &= (uint64_t{1} << m_numBits) - 1;
}

// ---- steps: each takes all the bits that it needs, or none ----

Status Decoder::step() {
  switch (m_step) {
    case Step::ZlibHeader:
      return readZlibHeader();
    case Step::BlockHeader:
      return readBlockHeader();
    case Step::StoredHeader:
      return readStoredHeader();
    case Step::StoredBytes:
      return copyStoredBytes();
    case Step::CodeCounts:
      return readCodeCounts();
    case Step::HeaderCode:
      return readHeaderCode();
    case Step::CodeLengths:
      return readCodeLengths();
    case Step::Symbol:
      decodeBulk();
      return m_step == Step::Symbol ? readSymbol() : Status::Working;
    case Step::Distance:
      return readDistance();
    case Step::Match:
      return copyMatch();
    case Step::ZlibTrailer:
      return readZlibTrailer();
    case Step::Finished:
      return Status::Finished;
    default:
      return Status::Damaged;
  }
}

inline Status Decoder::next(Step step) {
  m_step = step;
  return Status::Working;
}

Status Decoder::endBlock() {
  if (!m_lastBlock) return next(Step::BlockHeader);
  take(m_numBits % 8);
  return next(m_zlib ? Step::ZlibTrailer : Step::Finished);
}

Status Decoder::fail(Damage damage, uint32_t detail) {
  m_damage = damage;
  m_damageDetail = detail;
  return next(Step::Damaged);
}

Status Decoder::readZlibHeader() {
  constexpr uint32_t kDeflateMethod = 8, kLargestWindow = 7, kPresetDictionary = 0x20, kCheckDivisor = 31;
  if (!have(16)) return Status::NeedsInput;
  const uint32_t method = take(4), window = take(4), flags = take(8), header = window << 12 | method << 8 | flags;
  if (method != kDeflateMethod || window > kLargestWindow || flags & kPresetDictionary || header % kCheckDivisor)
    return fail(Damage::ZlibHeader, header);
  return next(Step::BlockHeader);
}

Status Decoder::readZlibTrailer() {
  if (!have(32)) return Status::NeedsInput;
  m_trailerAdler = __builtin_bswap32(take(32));
  return next(Step::Finished);
}

Status Decoder::readBlockHeader() {
  if (!have(3)) return Status::NeedsInput;
  m_lastBlock = take(1);
  switch (take(2)) {
    case kStored:
      take(m_numBits % 8);
      return next(Step::StoredHeader);
    case kFixed:
      m_tables = &BlockTables::fixed(m_deflate64);
      m_literals = Literals::Some;
      return next(Step::Symbol);
    case kDynamic:
      return next(Step::CodeCounts);
    default:
      return fail(Damage::BlockType);
  }
}

Status Decoder::readStoredHeader() {
  if (!have(32)) return Status::NeedsInput;
  m_remaining = take(16);
  if (take(16) != kMaxStored - m_remaining) return fail(Damage::StoredLength);
  returnWholeBytes();
  return next(Step::StoredBytes);
}

Status Decoder::copyStoredBytes() {
  const size_t n = std::min<size_t>(m_remaining, std::min(m_io.inEnd - m_io.in, m_io.outEnd - m_io.out));
  m_io.out = std::copy_n(m_io.in, n, m_io.out);
  m_io.in += n;
  m_remaining -= uint32_t(n);
  if (m_remaining == 0) return endBlock();
  return m_io.in == m_io.inEnd ? Status::NeedsInput : Status::NeedsRoom;
}

Status Decoder::readCodeCounts() {
  if (!have(14)) return Status::NeedsInput;
  m_numLitLen = kFirstLength + take(5);
  m_numDistances = 1 + take(5);
  m_numHeaderLengths = 4 + take(4);
  std::fill_n(m_lengths, kNumHeaderSymbols, 0);
  m_index = 0;
  return next(Step::HeaderCode);
}

Status Decoder::readHeaderCode() {
  for (; m_index < m_numHeaderLengths; m_index++) {
    if (!have(3)) return Status::NeedsInput;
    m_lengths[kHeaderOrder[m_index]] = uint8_t(take(3));
  }
  m_index = 0;
  return m_headerTable.build(m_lengths) ? next(Step::CodeLengths) : fail(Damage::TooManyCodes);
}

// A code's length tells how often its symbol comes.
Decoder::Literals Decoder::expectedLiterals() const {
  constexpr uint32_t kAll = 1 << kMaxCodeLength, kMost = kAll / 16 * 14, kShort = 3, kFew = 3;
  uint32_t share = 0, numShort = 0;
  for (uint32_t s = 0; s < kEndOfBlock; s++) {
    share += m_lengths[s] ? kAll >> m_lengths[s] : 0;
    numShort += m_lengths[s] - 1u < kShort;
  }
  return share < kMost ? Literals::Some : numShort < kFew ? Literals::Most : Literals::MostAndShort;
}

Status Decoder::readCodeLengths() {
  const uint32_t count = m_numLitLen + m_numDistances;
  while (m_index < count) {
    refill();
    const uint32_t e = m_headerTable.first(m_bits), symbol = entry::value(e);
    if (e & entry::kSpecial) return fail(Damage::HeaderCode);
    if (entry::totalBits(e) > m_numBits) return Status::NeedsInput;
    const uint32_t extra = take(entry::totalBits(e)) >> entry::codeBits(e);
    if (symbol < kRepeatLast) {
      m_lengths[m_index++] = uint8_t(symbol);
      continue;
    }
    const uint32_t n = std::min(kRepeatBase[symbol - kRepeatLast] + extra, count - m_index);
    std::fill_n(m_lengths + m_index, n, symbol == kRepeatLast && m_index ? m_lengths[m_index - 1] : uint8_t{0});
    m_index += n;
  }
  m_tables = &m_dynamicTables;
  if (!m_dynamicTables.build(m_lengths, m_numLitLen, m_numDistances, m_deflate64)) return fail(Damage::TooManyCodes);
  constexpr ptrdiff_t kWorthGroups = 4096;  // less input is read sooner than their table is made
  m_literals = m_io.inEnd - m_io.in < kWorthGroups ? Literals::Some : expectedLiterals();
  if (m_literals == Literals::Most) m_literalPairs.build(m_dynamicTables.litLen);
  if (m_literals == Literals::MostAndShort) m_shortLiterals.build(m_dynamicTables.litLen);
  return next(Step::Symbol);
}

// Missing input reads as zeros. Unused codes are the highest, so one that is invalid then stays so whatever follows.
Status Decoder::readSymbol() {
  constexpr uint32_t kLongLengthBits = 16;
  refill();
  const uint32_t e = m_tables->litLen.find(m_bits);
  if (!(e & entry::kSpecial)) {
    if (entry::totalBits(e) > m_numBits) return Status::NeedsInput;
    if (m_io.out == m_io.outEnd) return Status::NeedsRoom;
    m_remaining = entry::number(e, take(entry::totalBits(e)));
    if (!(e & entry::kLiteral)) return next(Step::Distance);
    *m_io.out++ = uint8_t(entry::value(e));
    return Status::Working;
  }
  const uint32_t what = entry::value(e);
  if (entry::codeBits(e) + (what == entry::kLongLength ? kLongLengthBits : 0) > m_numBits) return Status::NeedsInput;
  take(entry::codeBits(e));
  if (what == entry::kEnd) return endBlock();
  if (what == entry::kReserved) return Status::Working;
  if (what == entry::kInvalid) return fail(Damage::LitLenCode);
  m_remaining = kMinMatch + take(kLongLengthBits);
  return next(Step::Distance);
}

Status Decoder::readDistance() {
  refill();
  const uint32_t e = m_tables->distance.find(m_bits);
  if (std::max(entry::totalBits(e), entry::codeBits(e)) > m_numBits) return Status::NeedsInput;
  if (e & entry::kSpecial) return fail(Damage::DistanceCode);
  m_distance = entry::number(e, take(entry::totalBits(e)));
  return next(Step::Match);
}

Status Decoder::copyMatch() {
  if (m_distance > m_io.out - m_io.history) return fail(Damage::TooFarBack, m_distance);
  const size_t n = std::min<size_t>(m_remaining, m_io.outEnd - m_io.out);
  const uint8_t* from = m_io.out - m_distance;
  // What a match has repeated so far is its source too, so the pieces double.
  for (uint8_t* const end = m_io.out + n; m_io.out != end;)
    m_io.out = std::copy_n(from, std::min(m_io.out - from, end - m_io.out), m_io.out);
  m_remaining -= uint32_t(n);
  return m_remaining ? Status::NeedsRoom : next(Step::Symbol);
}

// ---- the bulk of a block ----

namespace {

constexpr size_t kCopyStep = 32;
// For two symbols, or for five times five literals and a match.
constexpr ptrdiff_t kBulkInput = 8, kBulkRoom = 25 + kMaxMatch + 2 * kCopyStep;

typedef uint8_t Chunk __attribute__((vector_size(kCopyStep), aligned(1)));  // with "using", clang ignores the alignment

[[gnu::always_inline]] inline void copyChunk(uint8_t* out, const uint8_t* from) {
  const Chunk chunk = *reinterpret_cast<const Chunk*>(from);
  *reinterpret_cast<Chunk*>(out) = chunk;
}

// May write up to two chunks more than length.
[[gnu::always_inline]] inline void copyOvershooting(uint8_t* out, size_t distance, size_t length) {
  const uint8_t* from = out - distance;
  uint8_t* const end = out + length;
  if (distance >= kCopyStep) {
    for (; out < end; from += 2 * kCopyStep, out += 2 * kCopyStep)
      copyChunk(out, from), copyChunk(out + kCopyStep, from + kCopyStep);
  } else if (distance >= 8) {
    for (; out < end; from += 8, out += 8) store(out, load<uint64_t>(from));
  } else {
    static constexpr uint64_t kRepeater[] = {0,           0x0101010101010101, 0x0001000100010001, 0x0001000001000001,
                                             0x100000001, 0x10000000001,      0x1000000000001,    0x100000000000001};
    static constexpr uint8_t kWholePeriods[] = {0, 8, 8, 6, 8, 5, 6, 7};
    const uint64_t pattern = (load<uint64_t>(from) & ((uint64_t{1} << 8 * distance) - 1)) * kRepeater[distance];
    for (const size_t stride = kWholePeriods[distance]; out < end; out += 3 * stride)
      store(out, pattern), store(out + stride, pattern), store(out + 2 * stride, pattern);
  }
}

// Counts down to its origin, so that a literal can be copied like a match: from as far back as its value says.
constexpr uint32_t kRampOrigin = kMaxMatch;
constexpr auto kRamp = [] {
  std::array<uint8_t, kRampOrigin + kCopyStep> ramp{};
  for (uint32_t i = 0; i <= kRampOrigin; i++) ramp[kRampOrigin - i] = uint8_t(i);
  return ramp;
}();

// The decoder's position, in registers.
//
// Whether a literal or a match comes next cannot be foreseen, and each wrong guess of the processor costs as much as
// several symbols. So literals, lengths and distances all take the same instructions: each copies one chunk, of which
// a literal keeps one byte, a length none, and a distance as many as the length before it said.
struct BulkLoop {
  const BlockTables& tables;
  const uint8_t* const history;
  const uint8_t* in;
  uint8_t* out;
  uint64_t bits;
  uint32_t numBits;
  uint32_t e = 0;         // the entry of the next symbol
  size_t length = 0;      // while its distance is the next symbol
  size_t isDistance = 0;  // all ones then

  // False in front of a symbol that is left to the careful steps.
  [[gnu::always_inline]] bool decodeSymbol() {
    if (e & entry::kSpecial) [[unlikely]] {
      if (entry::isLink(e)) e = (length ? tables.distance : tables.litLen).follow(e, bits);
      if (e & entry::kSpecial) return false;
    }
    const size_t number = entry::number(e, bits);
    if (length > std::min(number, kCopyStep) || number > size_t(out - history)) [[unlikely]] {
      if (!length)
        *out = uint8_t(number);
      else if (number > size_t(out - history))
        return false;
      else
        copyOvershooting(out, number, length);
    } else {
      const auto ramp = uintptr_t(&kRamp[kRampOrigin]), origin = ramp + ((uintptr_t(out) - ramp) & isDistance);
      copyChunk(out, reinterpret_cast<const uint8_t*>(origin - number));
    }
    out += length + e / entry::kLiteral % 2;
    isDistance = size_t(int64_t(int16_t(e)) >> 63);  // kLength is that sign
    length = number & isDistance;
    bits >>= e & 63;
    numBits -= e;
    e = tables.after(e).first(bits);
    return true;
  }

  // A refill leaves 56 bits that count and 64 that are right: enough for any two symbols (49) and a look at the next.
  // That look comes before the refill, so that neither waits for the other.
  [[gnu::always_inline]] void run(const uint8_t* inLimit, const uint8_t* outLimit) {
    refillFromWord(in, bits, numBits);
    e = tables.litLen.first(bits);
    while (decodeSymbol() && decodeSymbol() && in <= inLimit && out <= outLimit) refillFromWord(in, bits, numBits);
  }

  // The same for a block of mostly literals, whose branches the processor guesses well.
  template <class Groups>
  [[gnu::always_inline]] void run(const Groups& groups, const uint8_t* inLimit, const uint8_t* outLimit) {
    constexpr int kLookUps = kRefilledBits / Groups::kWidth;
    do {
      refillFromWord(in, bits, numBits);
      decltype(groups.first(bits)) found;
      for (int i = 0; i < kLookUps; i++) {
        found = groups.first(bits);
        store(out, found >> 16);
        out += found >> 8 & 7;
        bits >>= found & 63;
        numBits -= found & 63;
      }
      if (found) continue;
      refillFromWord(in, bits, numBits);
      e = tables.litLen.first(bits);
      if (!decodeSymbol() || (length && !decodeSymbol())) return;
    } while (in <= inLimit && out <= outLimit);
  }
};

}  // namespace

[[gnu::always_inline]] inline void Decoder::decodeBulkPlain() {
  BulkLoop loop{*m_tables, m_io.history, m_io.in, m_io.out, m_bits, m_numBits};
  const uint8_t* const outLimit = m_io.outEnd - kBulkRoom;
  if (m_literals == Literals::Some)
    loop.run(m_io.inEnd - kBulkInput, outLimit);
  else if (m_literals == Literals::Most)
    loop.run(m_literalPairs, m_io.inEnd - 2 * kBulkInput, outLimit);
  else
    loop.run(m_shortLiterals, m_io.inEnd - 2 * kBulkInput, outLimit);
  m_io.in = loop.in;
  m_io.out = loop.out;
  m_bits = loop.bits;
  m_numBits = loop.numBits & 63;
  m_remaining = uint32_t(loop.length);
  if (m_remaining) m_step = Step::Distance;
}

__attribute__((target("avx2,bmi,bmi2"))) void Decoder::decodeBulkAvx2() { decodeBulkPlain(); }

void Decoder::decodeBulk() {
  if (m_io.inEnd - m_io.in < kBulkInput * (1 + (m_literals != Literals::Some)) || m_io.outEnd - m_io.out < kBulkRoom)
    return;
  cpuHas(kCpuAvx2 | kCpuBmi2) ? decodeBulkAvx2() : decodeBulkPlain();
}

}  // namespace tolvane::deflate
