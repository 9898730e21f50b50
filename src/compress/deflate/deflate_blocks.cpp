/*
 * Packs tokens, which are literals and matches, into deflate blocks: stored, in the fixed code or
 * in a code of their own, whichever looks smallest. After begin(), the caller takes a run with
 * openRun(), fills in tokens and counts and gives it back with closeRun(); endBlock() writes what
 * is still open. A run joins the open block unless estimates by entropy say that two blocks are
 * cheaper, in which case the old block goes out first. Bits that fill no byte wait in m_pending
 * for the next block, so the blocks of a stream must be written in order by one writer.
 */
#include "compress/deflate/deflate_blocks.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <utility>

#include "compress/deflate/huffman_lengths.h"
#include "core/bytes/cpu.h"
#include "core/bytes/data_buffer.h"

namespace tolvane::deflate {
namespace {

using CodeLengths = std::array<uint8_t, kNumLitLen + kNumDistances>;
// A stored header is one byte for the type bits and their padding, and four for the length and its
// complement. Pending bits can push it into one byte more, which kSlack covers.
constexpr uint32_t kBlockTypeBits = 3, kStoredHeaderBytes = 5;

// One index serves both alphabets: distance symbols begin at kNumLitLen, as in CodeLengths and
// SymbolCounts. Literals and the end of the block keep 0.
constexpr auto kExtraBits = [] {
  CodeLengths bits{};
  for (uint32_t s = kFirstLength; s <= kLastLength; s++) bits[s] = uint8_t(lengthExtraBits(s));
  for (uint32_t s = 0; s < kUsedDistances; s++) bits[kNumLitLen + s] = uint8_t(distanceExtraBits(s));
  return bits;
}();

// Writes whole words, so it needs kSlack bytes more room than it fills.
struct BitWriter {
  static constexpr size_t kSlack = 16;
  // Up to 7 bits may be pending, and 7 + 56 = 63 keeps both the word and the shift in put() below
  // 64.
  static constexpr uint32_t kMostBits = 56;  // at once

  // The value must have no bits above n, or they would mix with what follows. With 5 bits pending,
  // 13 more make 18: two bytes are finished, and 2 bits stay pending. The rest of the stored word
  // is overwritten by the next call.
  [[gnu::always_inline]] void put(uint64_t value, uint32_t n) {
    pending.bits |= value << pending.count;
    pending.count += n;
    store(out, pending.bits);
    out += pending.count / 8;
    pending.bits >>= pending.count & ~7u;
    pending.count %= 8;
  }
  void beginBlock(BlockType type, bool last) { put(type << 1 | last, kBlockTypeBits); }
  // With 5 bits pending this adds 3 zeros, with none pending it adds nothing.
  void fillByte() { put(0, -pending.count % 8); }

  uint8_t* out;
  PendingBits pending;
};

// maxBytes must cover all that `write` puts out, as nothing checks it later. The size grows by
// finished bytes only; the rest goes back into `pending`. When memory runs out, neither has
// changed.
template <class Write>
bool appendBits(DataBuffer& out, size_t maxBytes, PendingBits& pending, Write write) {
  uint8_t* const start = out.getAppendPtr(maxBytes + BitWriter::kSlack);
  if (!start) return false;
  BitWriter writer{start, pending};
  write(writer);
  pending = writer.pending;
  return out.addToSize(uint32_t(writer.out - start));
}

// The symbols that have a code, in order. A short block has few, and would spend more time on a doubtful branch for
// each of all than on its bytes.
template <uint32_t kCount>
class CodedSymbols {
 public:
  constexpr explicit CodedSymbols(const uint8_t* lengths) {
    for (uint32_t s = 0; s < kCount; s++) {
      // Stores each symbol but moves on only behind one with a code, so the next overwrites the
      // others. Lengths 0, 3, 0, 2 leave symbols 1 and 3. m_count is at most s, so the store stays
      // inside the array.
      m_symbols[m_count] = uint16_t(s);
      m_count += lengths[s] != 0;
    }
  }
  constexpr const uint16_t* begin() const { return m_symbols; }
  constexpr const uint16_t* end() const { return m_symbols + m_count; }

 private:
  uint32_t m_count = 0;
  uint16_t m_symbols[kCount];
};

// Gives canonical codes: shorter ones first, and within a length by rising symbol, which is why
// the symbols must come in order. Lengths 2, 1, 3, 3 give first codes 0, 2 and 6 for lengths 1 to
// 3, and so the codes 10, 0, 110 and 111. They are stored reversed, since deflate sends a code
// from its highest bit but put() sends the lowest bit first.
template <uint32_t kCount>
constexpr void assignCodes(const CodedSymbols<kCount>& symbols, const uint8_t* lengths, uint16_t* codes) {
  uint32_t perLength[kMaxCodeLength + 1] = {}, next[kMaxCodeLength + 1] = {};
  for (const uint32_t s : symbols) perLength[lengths[s]]++;
  for (uint32_t length = 1; length < kMaxCodeLength; length++)
    next[length + 1] = (next[length] + perLength[length]) * 2;
  for (const uint32_t s : symbols) codes[s] = uint16_t(reverseCode(next[lengths[s]]++, lengths[s]));
}

// The bits for the two halves of a token.
class TokenCodes {
 public:
  constexpr explicit TokenCodes(const CodeLengths& lengths) {
    uint16_t codes[kNumLitLen + kNumDistances];
    const CodedSymbols<kNumLitLen> litLen(lengths.data());
    const CodedSymbols<kNumDistances> distances(lengths.data() + kNumLitLen);
    assignCodes(litLen, lengths.data(), codes);
    assignCodes(distances, lengths.data() + kNumLitLen, codes + kNumLitLen);
    // The extra bits lie above the code, so they are sent after it.
    const auto codeOf = [&](uint32_t s, uint32_t extra) {
      return Code{codes[s] | extra << lengths[s], lengths[s], uint8_t(lengths[s] + kExtraBits[s])};
    };
    // Each match length gets an entry with its extra bits already in place: symbol 265 stands for
    // 11 and 12, which differ in one extra bit. Entries of symbols without a code stay unset, so
    // the lengths must come from counts that include all tokens written with them.
    for (const uint32_t s : litLen) {
      if (s < kEndOfBlock) m_values[s] = codeOf(s, 0);
      if (s < kFirstLength || s > kLastLength) continue;
      for (uint32_t length = lengthBase(s); length < lengthEnd(s); length++)
        m_values[length + kTokenLengthOffset] = codeOf(s, length - lengthBase(s));
    }
    // The fixed code also has codes for distance symbols that stand for no distance; these are
    // left out.
    for (const uint32_t s : distances)
      if (s < kUsedDistances) m_distances[s] = codeOf(kNumLitLen + s, 0);
    // A literal carries kNoDistance, whose empty code adds zero bits, so pieceOf() needs no branch
    // for it.
    m_distances[kNoDistance] = {};
    // The end of the block must have a code, for which writeBlock() counts it once.
    m_end = codeOf(kEndOfBlock, 0);
  }

  // The same loop is compiled twice, and the BMI2 form may run only where the processor has these
  // instructions.
  void write(const Token* tokens, uint32_t n, bool onlyLiterals, BitWriter& writer) const {
    writer =
        cpuHas(kCpuBmi2) ? writeBmi2(tokens, n, onlyLiterals, writer) : writePlain(tokens, n, onlyLiterals, writer);
    writer.put(m_end.bits, m_end.totalLength);
  }

 private:
  struct Code {
    uint32_t bits;
    uint8_t length, totalLength;  // without and with the extra bits
  };

  // What is written at once: one or more tokens.
  struct Piece {
    uint64_t bits;
    uint32_t length;
  };
  // The low 16 bits of a token hold its value and, times kTokenValues, its distance symbol; the
  // high 16 hold the extra bits of the distance. At most 15 + 5 bits for a length and 15 + 13 for
  // a distance make 48, so one piece fits into one put().
  [[gnu::always_inline]] Piece pieceOf(Token token) const {
    const Code &value = m_values[token % kTokenValues], &distance = m_distances[uint16_t(token) / kTokenValues];
    const uint64_t distanceBits = distance.bits | (token >> 16) << distance.length;
    return {value.bits | distanceBits << value.totalLength, uint32_t{value.totalLength} + distance.totalLength};
  }

  [[gnu::always_inline]] BitWriter writePlain(const Token* tokens, uint32_t n, bool onlyLiterals,
                                              BitWriter writer) const {
    const Token* const end = tokens + n;
    // Four literals of up to 14 bits fit into 56, but four of 15 make 60. The first group that is
    // too long ends this loop, and the one below takes all the rest in pairs.
    for (; onlyLiterals && end - tokens >= 4; tokens += 4) {
      const auto pair = [&](uint32_t i) {
        const Code &a = m_values[uint8_t(tokens[i])], &b = m_values[uint8_t(tokens[i + 1])];
        return Piece{a.bits | uint64_t{b.bits} << a.length, uint32_t{a.length} + b.length};
      };
      const Piece a = pair(0), b = pair(2);
      if (a.length + b.length > BitWriter::kMostBits) break;
      writer.put(a.bits | b.bits << a.length, a.length + b.length);
    }
    // Two matches can reach 96 bits, hence the check before they are joined.
    for (; end - tokens >= 2; tokens += 2) {
      const Piece a = pieceOf(tokens[0]), b = pieceOf(tokens[1]);
      if (a.length + b.length <= BitWriter::kMostBits) [[likely]] {
        writer.put(a.bits | b.bits << a.length, a.length + b.length);
      } else {
        writer.put(a.bits, a.length);
        writer.put(b.bits, b.length);
      }
    }
    if (tokens != end) {
      const Piece last = pieceOf(*tokens);
      writer.put(last.bits, last.length);
    }
    return writer;
  }
  __attribute__((target("bmi,bmi2"))) BitWriter writeBmi2(const Token* tokens, uint32_t n, bool onlyLiterals,
                                                          BitWriter writer) const {
    return writePlain(tokens, n, onlyLiterals, writer);
  }

  Code m_values[kTokenValues], m_distances[kNoDistance + 1], m_end;
};

constexpr TokenCodes kFixedCodes(kFixedLengths);

// The code lengths of a dynamic block as its header gives them: with repeats, and in a code of their own.
class DynamicHeader {
 public:
  explicit DynamicHeader(const CodeLengths& lengths) {
    while (m_numLitLen > kFirstLength && !lengths[m_numLitLen - 1]) m_numLitLen--;
    while (m_numDistances > 1 && !lengths[kNumLitLen + m_numDistances - 1]) m_numDistances--;
    // The distance lengths move up right behind the last used literal or length symbol, because
    // the header codes both as one sequence, where a repeat may cross the border.
    CodeLengths joined = lengths;
    uint8_t* const end = std::copy_n(&lengths[kNumLitLen], m_numDistances, joined.data() + m_numLitLen);
    const auto n = uint32_t(end - joined.data());
    uint16_t starts[kNumLitLen + kNumDistances + 1] = {};
    uint32_t numRuns = 1;
    for (uint32_t i = 1; i < n; i++) {
      // Overwrites the same slot until the value changes. For 8, 8, 8, 0, 0 the starts become 0, 3
      // and, from the line behind the loop, 5: three times 8 and twice 0.
      starts[numRuns] = uint16_t(i);
      numRuns += joined[i] != joined[i - 1];
    }
    starts[numRuns] = uint16_t(n);
    for (uint32_t run = 0; run < numRuns; run++) addRun(joined[starts[run]], starts[run + 1] - starts[run]);
    // Needs the counts of all items, so it follows the last addRun().
    huffmanLengths(m_counts, kNumHeaderSymbols, kMaxHeaderCodeLength, m_lengths);
    while (m_numLengths > kFewestLengths && !m_lengths[kHeaderOrder[m_numLengths - 1]]) m_numLengths--;
  }

  // Has to agree with write() bit for bit, since the room for the block is reserved by it. The
  // three bits of the block type are not included.
  size_t numBits() const {
    size_t bits = 5 + 5 + 4 + 3 * m_numLengths;
    for (uint32_t s = 0; s < kNumHeaderSymbols; s++) bits += m_counts[s] * (m_lengths[s] + extraBits(s));
    return bits;
  }

  void write(BitWriter& writer) const {
    uint16_t codes[kNumHeaderSymbols];
    assignCodes(CodedSymbols<kNumHeaderSymbols>(m_lengths), m_lengths, codes);
    // The three sizes are sent less their smallest value, which is why the trimming above stops
    // there.
    writer.put(m_numLitLen - kFirstLength, 5);
    writer.put(m_numDistances - 1, 5);
    writer.put(m_numLengths - kFewestLengths, 4);
    for (uint32_t i = 0; i < m_numLengths; i++) writer.put(m_lengths[kHeaderOrder[i]], 3);
    for (uint32_t i = 0; i < m_numItems; i++) {
      const auto [s, extra] = m_items[i];
      writer.put(codes[s] | extra << m_lengths[s], m_lengths[s] + extraBits(s));
    }
  }

 private:
  static constexpr uint32_t kFewestLengths = 4;
  static uint32_t extraBits(uint32_t symbol) { return symbol < kRepeatLast ? 0 : kRepeatBits[symbol - kRepeatLast]; }

  void add(uint32_t symbol, uint32_t extra = 0) {
    m_counts[symbol]++;
    m_items[m_numItems++] = {uint8_t(symbol), uint8_t(extra)};
  }
  // Gives how many are left over.
  uint32_t addRepeats(Repeat symbol, uint32_t n) {
    // A repeat symbol with base 3 and 2 extra bits covers 3 to 6. Ten repeats become 6 and 4; of
    // eight, 6 are covered and 2 are given back.
    for (const uint32_t base = kRepeatBase[symbol - kRepeatLast]; n >= base;) {
      const uint32_t extra = std::min(n - base, (1u << extraBits(symbol)) - 1);
      add(symbol, extra);
      n -= base + extra;
    }
    return n;
  }
  void addRun(uint32_t length, uint32_t n) {
    if (n == 1) return add(length);
    // A repeat copies the length before it, so a nonzero length is sent once as itself. Eight
    // times 8 becomes one 8, a repeat of 6 and another 8.
    if (length) add(length);
    // Zeros need no such start. The symbol for long runs goes first: of 145 zeros it takes 138,
    // and the one for short runs takes the other 7.
    n = length ? addRepeats(kRepeatLast, n - 1) : addRepeats(kFewZeros, addRepeats(kManyZeros, n));
    while (n--) add(length);
  }

  uint32_t m_numLitLen = kNumLitLen, m_numDistances = kNumDistances, m_numLengths = kNumHeaderSymbols, m_numItems = 0;
  uint32_t m_counts[kNumHeaderSymbols] = {};
  uint8_t m_lengths[kNumHeaderSymbols];
  struct {
    // Each item covers at least one length, so this is enough.
    uint8_t symbol, extra;
  } m_items[kNumLitLen + kNumDistances];
};

// Includes the extra bits. With lengths of zero it gives the extra bits alone, as forecastFrom()
// and writeBlock() use it.
size_t codedBits(const SymbolCounts& counts, const CodeLengths& lengths) {
  uint32_t bits = 0;
  for (size_t s = 0; s < counts.size(); s++) bits += counts[s] * (lengths[s] + kExtraBits[s]);
  return bits;
}

// The order of the members counts: the header is built from the lengths, and numBits from both.
struct DynamicCode {
  explicit DynamicCode(const SymbolCounts& counts)
      : lengths(bestLengths(counts)), header(lengths), numBits(header.numBits() + codedBits(counts, lengths)) {}

  static CodeLengths bestLengths(const SymbolCounts& counts) {
    CodeLengths lengths;
    huffmanLengths(counts.data(), kNumLitLen, kMaxCodeLength, lengths.data());
    huffmanLengths(counts.data() + kNumLitLen, kNumDistances, kMaxCodeLength, lengths.data() + kNumLitLen);
    return lengths;
  }

  CodeLengths lengths;
  DynamicHeader header;
  size_t numBits;
};

// n times its binary logarithm, which is right to 0.0002: a polynomial over the mantissa, which compilers vectorise.
inline float timesLog2(uint32_t n) {
  // n must stay below 2^31. For 8 the exponent gives 3 and the mantissa part is 0, so the result
  // is 24. Zero gives 0 without a branch, since the finite sum is multiplied by x = 0.
  const auto x = float(int32_t(n));
  const auto bits = std::bit_cast<int32_t>(x);
  const float m = std::bit_cast<float>((bits & 0x7FFFFF) | 0x3F800000) - 1;
  return x * (float((bits >> 23) - 127) + m * (1.43807f + m * (-0.674767f + m * (0.317001f + m * -0.0803040f))));
}

// The bits that the best code for these symbols would take.
template <uint32_t kCount>
float entropy(const uint32_t* counts) {
  // Computes total * log2(total) less the sum of n * log2(n): counts of 4 and 4 give 24 - 16 = 8
  // bits. kCount must be a multiple of the lanes, or the loop would read past the counts. Rounding
  // can push the result just below zero, so the prices clamp it.
  constexpr uint32_t kLanes = 8;
  float sums[kLanes] = {}, sum = 0;
  uint32_t total = 0;
  for (uint32_t s = 0; s < kCount; s += kLanes)
    for (uint32_t lane = 0; lane < kLanes; lane++) sums[lane] += timesLog2(counts[s + lane]);
  for (uint32_t s = 0; s < kCount; s++) total += counts[s];
  for (const float part : sums) sum += part;
  return timesLog2(total) - sum;
}

// Prices are in eighths of a bit per byte, so this is a byte that costs its full 8 bits.
constexpr uint32_t kHighestPrice = 8 * 8;
constexpr uint32_t kTellingRun = 1000;  // tokens that say what will come

// What bytes of very few values cost: each takes whole bits, and the end of the block has a code, too.
uint32_t priceInWholeBits(const SymbolCounts& counts, uint32_t numLiterals) {
  // For 1000 equal bytes the entropy is 0, but each takes a code of one bit, so the price is 8.
  // numLiterals must not be zero, which forecastFrom() ensures by its lower limit.
  uint32_t bytesAndEnd[kEndOfBlock + 1], bits = 0;
  uint8_t lengths[kEndOfBlock + 1];
  std::copy_n(counts.begin(), kEndOfBlock, bytesAndEnd);
  bytesAndEnd[kEndOfBlock] = 1;
  huffmanLengths(bytesAndEnd, kEndOfBlock + 1, kMaxCodeLength, lengths);
  for (uint32_t byte = 0; byte < kEndOfBlock; byte++) bits += bytesAndEnd[byte] * lengths[byte];
  return 8 * bits / numLiterals;
}

// The price leaves out what it costs to say that a literal comes, which rises as matches are taken and would so feed
// on itself.
TokenRun::Forecast forecastFrom(const SymbolCounts& counts, float cost, uint32_t numTokens, size_t numBytes) {
  constexpr uint32_t kTokensPerMatchInNoise = 128, kTellingLiterals = 32, kPriceOfThreeValues = 13;
  constexpr uint32_t kFirstLong = symbolOfLength(17);
  const uint32_t numLiterals = std::accumulate(counts.begin(), counts.begin() + kEndOfBlock, 0u);
  uint32_t price = numLiterals < kTellingLiterals
                       ? kHighestPrice
                       : uint32_t(8 * std::max(entropy<kEndOfBlock>(counts.data()), 0.f) / float(numLiterals));
  // Three equally frequent values cost about 1.58 bits each, or 12.7 in eighths. Down there whole
  // bits differ much from the entropy.
  if (price <= kPriceOfThreeValues) price = priceInWholeBits(counts, numLiterals);
  const uint32_t numMatches = numTokens - numLiterals;
  const uint32_t numLong = std::accumulate(&counts[kFirstLong], &counts[kLastLength] + 1, 0u);
  const auto numBits = size_t(cost) + codedBits(counts, {});
  // Among 1000 tokens, 7 matches count as noise, as 7 * 128 = 896, and 8 do not. The forecast
  // keeps a pointer to the counts, so they must outlive it.
  return {price, numMatches * kTokensPerMatchInNoise < numTokens, numMatches / std::max(numLong, 1u),
          uint32_t(8 * numBits / numBytes), &counts};
}

// An upper bound: kMaxStored bytes count two headers, though writeStored() needs one. No bytes
// still take a header.
size_t storedBytes(size_t n) { return n + kStoredHeaderBytes * (n / kMaxStored + 1); }

}  // namespace

// Distances are already counted by symbol, but match lengths one by one, so these are summed up
// here. The end of the block stays 0 until writeBlock().
SymbolCounts toSymbols(const TokenRun::Counts& run) {
  SymbolCounts counts{};
  std::copy_n(run.values, kEndOfBlock, counts.begin());
  for (uint32_t s = kFirstLength; s <= kLastLength; s++)
    for (uint32_t length = lengthBase(s); length < lengthEnd(s); length++)
      counts[s] += run.values[length + kTokenLengthOffset];
  std::copy_n(run.distances, kUsedDistances, counts.begin() + kNumLitLen);
  return counts;
}

// Leaves out the extra bits, which are the same whether two runs share a block or not.
float estimatedCost(const SymbolCounts& counts) {
  return entropy<kNumLitLen>(counts.data()) + entropy<kNumDistances>(counts.data() + kNumLitLen);
}

uint32_t priceOfBytes(const uint8_t* bytes, uint32_t n) {
  constexpr uint32_t kSample = 1024;
  // Below 1024 bytes each one is counted. 4096 bytes give 4 | 1 = 5 and so 820 samples.
  const uint32_t stride = n / kSample | 1;  // odd, since columns of tables are even
  uint32_t counts[kEndOfBlock] = {}, sampled = 0;
  for (uint32_t i = 0; i < n; i += stride, sampled++) counts[bytes[i]]++;
  return uint32_t(8 * std::max(entropy<kEndOfBlock>(counts), 0.f) / float(std::max(sampled, 1u)));
}

// In bits: 60 used symbols cost 100 + 150 = 250, or 340 when the counts add up to less than 1024.
float costOfNewBlock(const SymbolCounts& counts) {
  constexpr float kFixedPart = 100;
  constexpr uint32_t kFew = 1024;  // tell little
  const uint32_t total = std::accumulate(counts.begin(), counts.end(), 0u);
  const auto numUsed = float(std::count_if(counts.begin(), counts.end(), [](uint32_t n) { return n; }));
  return kFixedPart + numUsed * (total < kFew ? 4.f : 2.5f);
}

void BlockWriter::begin() {
  m_pending = {};
  m_forecast = {kHighestPrice, false, 0, 0, nullptr};
  m_numTokens = m_numBytes = 0;
}

// The new tokens go right behind those of the open block, so joining the two needs no copy.
// closeRun() finds the start by m_numTokens, so no block may be written in between.
TokenRun BlockWriter::openRun() {
  m_runCounts = {};
  return {m_tokens + m_numTokens, m_tokens + m_numTokens + TokenRun::kTarget, &m_runCounts, m_forecast, 0};
}

bool BlockWriter::closeRun(const TokenRun& run, size_t numBytes, Input input, DataBuffer& out) {
  // Of numBytes, the last numStored have no tokens. With 5000 and 1000, the tokens stand for the
  // first 4000.
  const Input coded{input.begin, input.end - run.numStored};
  if (run.next != m_tokens + m_numTokens && !addTokens(run, numBytes - run.numStored, coded, out)) return false;
  if (!run.numStored) return true;
  // Set after addTokens(), which may have replaced the forecast.
  m_forecast.isNoise = true;
  return endBlock(false, input, out, run.numStored);
}

bool BlockWriter::addTokens(const TokenRun& run, size_t numBytes, Input input, DataBuffer& out) {
  const Token* const first = m_tokens + m_numTokens;
  const auto numTokens = uint32_t(run.next - first);
  SymbolCounts counts = toSymbols(m_runCounts);
  float cost = estimatedCost(counts);
  // A shorter run keeps the forecast of the one before.
  if (numTokens >= kTellingRun) {
    // A member, since the forecast points to these counts after this call is over.
    m_lastCounts = counts;
    m_forecast = forecastFrom(m_lastCounts, cost, numTokens, numBytes);
  }
  if (m_numTokens) {
    SymbolCounts joined;
    for (size_t s = 0; s < joined.size(); s++) joined[s] = m_counts[s] + counts[s];
    const float joinedCost = estimatedCost(joined);
    // With costs of 10000 and 8000 and 250 for a new block, a joint cost of 18300 splits and one
    // of 18200 joins.
    if (m_numTokens + numTokens > kMaxTokens || joinedCost > m_cost + cost + costOfNewBlock(counts)) {
      // Writes the block before this run, so its input ends where the bytes of the run begin. It
      // also sets the token and byte counts to zero, to which the run is added below.
      if (!writeBlock(false, {input.begin, input.end - numBytes}, out)) return false;
      // Must follow the write, which still reads the old tokens from there. The two ranges may
      // overlap.
      std::memmove(m_tokens, first, numTokens * sizeof(Token));
    } else {
      counts = joined;
      cost = joinedCost;
    }
  }
  m_counts = counts;
  m_cost = cost;
  m_numTokens += numTokens;
  m_numBytes += numBytes;
  return true;
}

bool BlockWriter::endBlock(bool last, Input input, DataBuffer& out, size_t numStored) {
  if (!m_numTokens) {
    // A last block is written even when it is empty, because the stream needs one that is marked
    // as last.
    if (!last && !numStored) return true;
    // The counts still belong to the block written before.
    m_counts = {};
    m_cost = 0;
  }
  return writeBlock(last, input, out, numStored);
}

bool BlockWriter::writeBlock(bool last, Input input, DataBuffer& out, size_t numStored) {
  const uint32_t numTokens = std::exchange(m_numTokens, 0);
  const size_t numBytes = std::exchange(m_numBytes, 0);
  // Counted here and not while runs are joined, where it would add up.
  m_counts[kEndOfBlock] = 1;
  const size_t fixedBits = codedBits(m_counts, kFixedLengths), extraBits = codedBits(m_counts, {});
  std::optional<DynamicCode> dynamic;  // a very short block goes without
  // m_cost lacks the extra bits, so they are taken off the fixed side as well. Building the code
  // is skipped where it could hardly win.
  if (float(fixedBits - extraBits) > m_cost + costOfNewBlock(m_counts)) dynamic.emplace(m_counts);
  const size_t dynamicBits = dynamic ? dynamic->numBits : SIZE_MAX;
  // Rounds up to whole bytes: 3 + 1000 bits take 126. Bits still pending from before are covered
  // by kSlack.
  const size_t codedBytes = (kBlockTypeBits + std::min(dynamicBits, fixedBits) + 7) / 8;
  const uint8_t* const behind = input.end - numStored;
  // Bytes to be stored behind need a header in any case, so the coded form is charged for it: with
  // some of them, 100 bytes stored in 105 beat 102 coded, as 102 + 5 = 107. The original bytes
  // must still lie in the input.
  if (storedBytes(numBytes) <= codedBytes + (numStored ? kStoredHeaderBytes : 0) &&
      numBytes <= size_t(behind - input.begin))
    return writeStored(behind - numBytes, numBytes + numStored, last, out);
  // Covers length and distance symbols, and allows the loop that takes four literals at once.
  const bool onlyLiterals = std::all_of(&m_counts[kFirstLength], m_counts.end(), [](uint32_t n) { return n == 0; });
  const bool ok = appendBits(out, codedBytes, m_pending, [&](BitWriter& writer) {
    if (fixedBits <= dynamicBits) {
      writer.beginBlock(kFixed, last);
      kFixedCodes.write(m_tokens, numTokens, onlyLiterals, writer);
    } else {
      writer.beginBlock(kDynamic, last);
      dynamic->header.write(writer);
      TokenCodes(dynamic->lengths).write(m_tokens, numTokens, onlyLiterals, writer);
    }
    // Pushes out the final bits, as no later block would.
    if (last) writer.fillByte();
  });
  // These stored blocks are not marked as last, so numStored has to be zero when `last` is set.
  return ok && (!numStored || writeStored(behind, numStored, false, out));
}

bool BlockWriter::writeStored(const uint8_t* bytes, size_t n, bool last, DataBuffer& out) {
  return appendBits(out, storedBytes(n), m_pending, [&](BitWriter& writer) {
    // Runs once even for n = 0, which gives an empty stored block.
    do {
      const size_t piece = std::min<size_t>(n, kMaxStored);
      // Of several pieces, just the final one may end the stream: 70000 bytes go as 65535 and
      // 4465.
      writer.beginBlock(kStored, last && piece == n);
      writer.fillByte();
      // The upper half is the complement that the format demands: for 5 it is 65530. After
      // fillByte() these 32 bits leave nothing pending, so the bytes can be copied straight to
      // `out`.
      writer.put(piece | (kMaxStored - piece) << 16, 32);
      writer.out = std::copy_n(bytes, piece, writer.out);
      bytes += piece;
      n -= piece;
    } while (n);
  });
}

}  // namespace tolvane::deflate
