/*
 * Collects input in a buffer, or follows it through lent memory, and turns it into blocks. filled
 * adds bytes; once the buffer is full, compress works up to a look-ahead before its end and
 * dropAllButWindow makes room. endBlock compresses the rest and starts over with an empty window.
 * compress picks the search by level and content, and the searches read m_data from m_position on.
 * begin comes first; a failed write clears m_open, and the stream stays closed until the next
 * begin.
 */
#include "compress/deflate/deflate_stream.h"

#include <algorithm>

#include "compress/deflate/deflate_blocks.h"
#include "compress/deflate/deflate_matcher.h"
#include "compress/deflate/deflate_prices.h"
#include "compress/deflate/deflate_quick.h"
#include "compress/deflate/deflate_search.h"
#include "compress/deflate/deflate_short.h"

namespace tolvane {

using deflate::Matcher;

// When the buffer is full, all but the last kKept bytes go.
constexpr uint32_t kKept = Matcher::kRingSize, kCapacity = 5 * Matcher::kRingSize;

// Up to level 2 quick searches, from 3 to 7 matcher or brief, from 8 on priced.
constexpr int kLastQuickLevel = 2, kFirstPricedLevel = 8;
constexpr uint32_t kNoiseStep = 4096;

struct ZeeStream::Memory {
  // The padding lets searches read past either end of the buffer, and takes the zeros written
  // behind a full one.
  uint8_t* data() { return padded + kFront; }

  static constexpr uint32_t kFront = deflate::QuickMatcher::kOverread;
  Matcher matcher;
  deflate::BlockWriter blocks;
  uint8_t padded[kFront + kCapacity + deflate::QuickMatcher::kOverread];
  deflate::PricedParser priced;
  deflate::QuickMatcher quick;
  deflate::ShortMatcher brief;
};

static int validLevel(int level) {
  return level < 0 || level > ZeeStream::kMaxLevel ? ZeeStream::kDefaultLevel : level;
}

bool ZeeStream::begin(int level) {
  m_open = m_memory.acquire();
  if (!m_open) return false;
  m_level = validLevel(level);
  m_lent = {};
  m_memory->blocks.begin();
  forgetInput();
  return true;
}

bool ZeeStream::setLevel(int level, DataBuffer& out) {
  // The old input must end while m_level still says how it is to be written.
  m_open = m_open && (m_size == 0 || endBlock(false, out));
  m_level = validLevel(level);
  if (m_open) forgetInput();
  return m_open;
}

// Positions start at 0 again, so no later match reaches back before this point. m_size must be 0
// before findInput, which counts back by it.
void ZeeStream::forgetInput() {
  m_memory->matcher.begin(m_level);
  m_memory->brief.begin();
  if (m_level <= kLastQuickLevel) m_memory->quick.begin(m_level);
  m_memory->priced.forget();
  m_position = m_size = 0;
  findInput();
}

std::span<uint8_t> ZeeStream::room() { return {m_memory->data() + m_size, kCapacity - m_size}; }

bool ZeeStream::more(const uint8_t* bytes, size_t n, DataBuffer& out) {
  while (m_open && n) {
    const size_t piece = std::min(n, room().size());
    std::copy_n(bytes, piece, room().data());
    bytes += piece;
    n -= piece;
    filled(piece, out);
  }
  return m_open;
}

bool ZeeStream::filled(size_t n, DataBuffer& out) {
  m_size += uint32_t(n);
  if (!m_lent.empty()) m_numLentUsed += n;
  // makeSearchable may have left m_data at a copy that lacks the new bytes.
  findInput();
  if (m_size < kCapacity) return true;
  if (m_level == 0) return m_open = endBlock(false, out);
  // The last bytes wait, as a match there may go on in input still to come.
  m_open = compress(m_size - Matcher::kLookAhead, out);
  if (m_open) dropAllButWindow();
  return m_open;
}

void ZeeStream::dropAllButWindow() {
  // Whole rings only, so each position keeps its place in the ring. A full buffer of five rings
  // drops four; one of 3.5 drops two and keeps 1.5.
  const uint32_t dropped = (m_size - kKept) / Matcher::kRingSize * Matcher::kRingSize;
  m_size -= dropped;
  m_position -= dropped;
  if (m_lent.empty()) std::copy_n(m_memory->data() + dropped, m_size, m_memory->data());
  findInput();
  m_memory->matcher.bytesMovedDown(dropped);
  m_memory->brief.bytesMovedDown(dropped);
}

// Must come while m_size is 0, or m_data would begin before the span.
void ZeeStream::lend(std::span<const uint8_t> input) {
  m_lent = input;
  m_numLentUsed = 0;
  findInput();
}

std::span<const uint8_t> ZeeStream::nextLent() const {
  return m_lent.subspan(m_numLentUsed, std::min<size_t>(kCapacity - m_size, m_lent.size() - m_numLentUsed));
}

// With 1000 lent bytes used and m_size at 300, the input begins at lent byte 700, so m_data +
// m_size is the next unused one.
void ZeeStream::findInput() { m_data = m_lent.empty() ? m_memory->data() : m_lent.data() + m_numLentUsed - m_size; }

// The searches read beyond the input on both sides, and hash its last positions with the zeros behind it.
void ZeeStream::makeSearchable() {
  uint8_t* const data = m_memory->data();
  if (m_data == data) return;
  const auto before = size_t(m_data - m_lent.data()), behind = m_lent.size() - m_numLentUsed;
  // Lent input is searched in place while enough of it lies on both sides; near its start or end
  // it is copied into the padded buffer.
  if (std::min(before, behind) >= deflate::QuickMatcher::kOverread) return;
  std::copy_n(m_data, m_size, data);
  deflate::store(data + m_size, uint64_t{0});
  m_data = data;
}

bool ZeeStream::addPiece(const uint8_t* bytes, size_t n, bool stored, DataBuffer& out) {
  if (!m_open) return false;
  deflate::BlockWriter& blocks = m_memory->blocks;
  if (stored) {
    // Stored bytes do not enter the buffer, so distances to anything before them would come out
    // too short.
    if (m_size) forgetInput();
    return m_open = blocks.writeStored(bytes, n, false, out);
  }
  uint8_t* const data = m_memory->data();
  for (size_t part; m_open && n; bytes += part, n -= part) {
    if (m_size > kCapacity / 2) dropAllButWindow();
    part = std::min(n, room().size());
    std::copy_n(bytes, part, room().data());
    m_size += uint32_t(part);
    deflate::store(data + m_size, uint64_t{0});
    m_open = compress(m_size, out) && blocks.endBlock(false, {data, data + m_size}, out);
  }
  return m_open = m_open && blocks.writeStored(nullptr, 0, false, out);
}

// A sample of the noise that comes next, if it does. The fastest search soon tells whether a slow one is worth its
// time.
const uint8_t* ZeeStream::noiseAhead() {
  constexpr uint32_t kBytesPerSaved = 64;
  const uint8_t* here = m_data + m_position;
  deflate::TokenRun run = m_memory->blocks.openRun();
  const bool searchesSlowly = m_level >= kFirstPricedLevel;
  if (!searchesSlowly && run.forecast.counts) return nullptr;  // the search itself sees to noise
  if (run.forecast.isNoise) return run.noiseBefore(here);
  if (m_size - m_position < kNoiseStep) return nullptr;
  constexpr uint32_t kSparseness = kNoiseStep / deflate::NoiseSample::kSize;
  if (!searchesSlowly && !deflate::NoiseSample(here, kSparseness).isIncompressible()) return nullptr;
  makeSearchable();
  here = m_data + m_position;
  run.target += kNoiseStep;
  const deflate::Token* const first = run.next;
  // noiseAhead runs only above level 2, where quick has no other use, so restarting it loses
  // nothing.
  m_memory->quick.begin(2);
  const uint32_t end = m_memory->quick.parse(m_data, m_position, m_position + kNoiseStep, m_size, run);
  // A token saves all but one of the bytes it covers. 4096 bytes in 4050 tokens save 46, less than
  // the 64 asked for, and count as noise; 4000 tokens save 96 and do not.
  const auto saved = end - m_position - uint32_t(run.next - first);
  return saved < kNoiseStep / kBytesPerSaved ? here : nullptr;
}

void ZeeStream::choosePrices(uint32_t stop) {
  constexpr uint32_t kSample = 30000, kManyMatches = 64;
  static_assert(kSample < deflate::TokenRun::kMostAtOnce);
  deflate::TokenRun run = m_memory->blocks.openRun();
  if (run.forecast.matchesPerLong < kManyMatches) return m_memory->priced.foreseeAgain();
  if (m_memory->priced.keepsPrices() || !m_memory->brief.suits(m_position, stop, m_level, run)) return;
  run.target += kSample;
  stop = std::min(stop, m_position + kSample);
  // Only the counts of this trial are used: m_position stays, and priced goes over the same bytes
  // again.
  m_memory->brief.parse(m_data, m_position, stop, m_size, m_level, run);
  m_memory->priced.startFrom(deflate::toSymbols(*run.counts));
}

bool ZeeStream::compress(uint32_t stop, DataBuffer& out) {
  deflate::BlockWriter& blocks = m_memory->blocks;
  const auto closeRun = [&](const deflate::TokenRun& run, uint32_t numBytes) {
    // Reads m_position when called, so that must be moved on first.
    return blocks.closeRun(run, numBytes, {m_data, m_data + m_position}, out);
  };
  while (m_position < stop) {
    const uint32_t start = m_position;
    deflate::TokenRun run = blocks.openRun();
    m_position = m_memory->matcher.passOver(nullptr, m_data, start, m_size, run);
    const uint8_t* const noise = m_position == start && m_level > kLastQuickLevel ? noiseAhead() : nullptr;
    if (noise) {
      run = blocks.openRun();
      m_position = m_memory->matcher.passOver(noise, m_data, start, m_size, run);
    }
    if (m_position != start) {
      if (!closeRun(run, m_position - start)) return false;
      continue;
    }
    // A short rest is put off only if stop lies before m_size, as in filled. endBlock and addPiece
    // pass m_size itself, so there nothing is left over.
    if (noise && stop < m_size && m_size - start < kNoiseStep) return true;  // together with what comes next
    makeSearchable();
    if (m_level >= kFirstPricedLevel) {
      choosePrices(stop);
      m_memory->priced.begin(m_memory->matcher, m_data, start, stop, m_size, m_level);
      for (;;) {
        run = blocks.openRun();
        const uint32_t n = m_memory->priced.parseBlock(run);
        if (n == 0) break;
        m_position += n;
        if (!closeRun(run, n)) return false;
      }
      continue;
    }
    if (m_level <= kLastQuickLevel) {
      m_position = m_memory->quick.parse(m_data, start, stop, m_size, run);
    } else if (m_memory->brief.suits(start, stop, m_level, run)) {
      m_position = m_memory->brief.parse(m_data, start, stop, m_size, m_level, run);
      // matcher has not searched these positions, and may be the one to search the next part.
      m_memory->matcher.skipTo(m_position);
    } else {
      m_position = m_memory->matcher.parse(m_data, start, stop, m_size, m_level, run);
    }
    if (!closeRun(run, m_position - start)) return false;
  }
  return true;
}

bool ZeeStream::endBlock(bool last, DataBuffer& out) {
  // Lent memory is not written to; makeSearchable puts the zeros behind its copy instead.
  if (m_lent.empty()) deflate::store(m_memory->data() + m_size, uint64_t{0});
  const bool ok = m_level == 0
                      ? m_memory->blocks.writeStored(m_data, m_size, last, out)
                      : compress(m_size, out) && m_memory->blocks.endBlock(last, {m_data, m_data + m_size}, out);
  forgetInput();
  return ok;
}

bool ZeeStream::flush(DataBuffer& out) {
  return m_open =
             m_open && (m_size == 0 || endBlock(false, out)) && m_memory->blocks.writeStored(nullptr, 0, false, out);
}

bool ZeeStream::end(DataBuffer& out) {
  // Even with no input left a last block is written, as the stream needs one to end.
  const bool ok = m_open && endBlock(true, out);
  m_open = false;
  m_memory.release();
  return ok;
}

}  // namespace tolvane
