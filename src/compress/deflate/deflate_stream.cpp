#include "compress/deflate/deflate_stream.h"

#include <algorithm>

#include "compress/deflate/deflate_blocks.h"
#include "compress/deflate/deflate_matcher.h"
#include "compress/deflate/deflate_prices.h"
#include "compress/deflate/deflate_quick.h"
#include "compress/deflate/deflate_short.h"

namespace tolvane {

using deflate::Matcher;

// When the buffer is full, all but the last kKept bytes go.
constexpr uint32_t kKept = Matcher::kRingSize, kCapacity = 5 * Matcher::kRingSize;

constexpr int kLastQuickLevel = 2, kFirstPricedLevel = 8;

struct ZeeStream::Memory {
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
  m_memory->blocks.begin();
  forgetInput();
  return true;
}

bool ZeeStream::setLevel(int level, DataBuffer& out) {
  m_open = m_open && (m_size == 0 || endBlock(false, out));
  m_level = validLevel(level);
  if (m_open) forgetInput();
  return m_open;
}

void ZeeStream::forgetInput() {
  m_memory->matcher.begin(m_level);
  m_memory->brief.begin();
  if (m_level <= kLastQuickLevel) m_memory->quick.begin(m_level);
  m_memory->priced.forget();
  m_position = m_size = 0;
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
  if (m_size < kCapacity) return true;
  if (m_level == 0) return m_open = endBlock(false, out);
  m_open = compress(m_size - Matcher::kLookAhead, out);
  if (m_open) dropAllButWindow();
  return m_open;
}

void ZeeStream::dropAllButWindow() {
  const uint32_t dropped = (m_size - kKept) / Matcher::kRingSize * Matcher::kRingSize;
  m_size -= dropped;
  m_position -= dropped;
  std::copy_n(m_memory->data() + dropped, m_size, m_memory->data());
  m_memory->matcher.bytesMovedDown(dropped);
  m_memory->brief.bytesMovedDown(dropped);
}

bool ZeeStream::addPiece(const uint8_t* bytes, size_t n, bool stored, DataBuffer& out) {
  if (!m_open) return false;
  deflate::BlockWriter& blocks = m_memory->blocks;
  if (stored) {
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
  constexpr uint32_t kSample = 4096, kBytesPerSaved = 64;
  const uint8_t* const here = m_memory->data() + m_position;
  deflate::TokenRun run = m_memory->blocks.openRun();
  if (run.forecast.isNoise) return run.noiseBefore(here);
  if (m_size - m_position < kSample) return nullptr;
  run.target += kSample;
  const deflate::Token* const first = run.next;
  m_memory->quick.begin(2);
  const uint32_t end = m_memory->quick.parse(m_memory->data(), m_position, m_position + kSample, m_size, run);
  const auto saved = end - m_position - uint32_t(run.next - first);
  return saved < kSample / kBytesPerSaved ? here : nullptr;
}

void ZeeStream::choosePrices(uint32_t stop) {
  constexpr uint32_t kSample = 30000, kManyMatches = 64;
  static_assert(kSample < deflate::TokenRun::kMostAtOnce);
  deflate::TokenRun run = m_memory->blocks.openRun();
  if (run.forecast.matchesPerLong < kManyMatches) return m_memory->priced.foreseeAgain();
  if (m_memory->priced.keepsPrices() || !m_memory->brief.suits(m_position, stop, run)) return;
  run.target += kSample;
  stop = std::min(stop, m_position + kSample);
  m_memory->brief.parse(m_memory->data(), m_position, stop, m_size, m_level, run);
  m_memory->priced.startFrom(deflate::toSymbols(*run.counts));
}

bool ZeeStream::compress(uint32_t stop, DataBuffer& out) {
  const uint8_t* const data = m_memory->data();
  while (m_position < stop && m_level >= kFirstPricedLevel) {
    const uint32_t start = m_position;
    const uint8_t* const noise = noiseAhead();
    deflate::TokenRun run = m_memory->blocks.openRun();
    m_position = m_memory->matcher.passOver(noise, data, start, m_size, run);
    if (m_position != start) {
      if (!m_memory->blocks.closeRun(run, m_position - start, {data, data + m_position}, out)) return false;
      continue;
    }
    choosePrices(stop);
    m_memory->priced.begin(m_memory->matcher, data, m_position, stop, m_size, m_level);
    for (;;) {
      deflate::TokenRun run = m_memory->blocks.openRun();
      const uint32_t n = m_memory->priced.parseBlock(run);
      if (n == 0) break;
      m_position += n;
      if (!m_memory->blocks.closeRun(run, n, {data, data + m_position}, out)) return false;
    }
  }
  while (m_position < stop) {
    const uint32_t start = m_position;
    deflate::TokenRun run = m_memory->blocks.openRun();
    if (m_level <= kLastQuickLevel) {
      m_position = m_memory->quick.parse(data, start, stop, m_size, run);
    } else if (m_memory->brief.suits(start, stop, run)) {
      m_position = m_memory->brief.parse(data, start, stop, m_size, m_level, run);
      m_memory->matcher.skipTo(m_position);
    } else {
      m_position = m_memory->matcher.parse(data, start, stop, m_size, m_level, run);
    }
    if (!m_memory->blocks.closeRun(run, m_position - start, {data, data + m_position}, out)) return false;
  }
  return true;
}

bool ZeeStream::endBlock(bool last, DataBuffer& out) {
  uint8_t* const data = m_memory->data();
  deflate::store(data + m_size, uint64_t{0});  // the last positions are hashed with these
  const bool ok = m_level == 0 ? m_memory->blocks.writeStored(data, m_size, last, out)
                               : compress(m_size, out) && m_memory->blocks.endBlock(last, {data, data + m_size}, out);
  forgetInput();
  return ok;
}

bool ZeeStream::flush(DataBuffer& out) {
  return m_open =
             m_open && (m_size == 0 || endBlock(false, out)) && m_memory->blocks.writeStored(nullptr, 0, false, out);
}

bool ZeeStream::end(DataBuffer& out) {
  const bool ok = m_open && endBlock(true, out);
  m_open = false;
  m_memory.release();
  return ok;
}

}  // namespace tolvane
