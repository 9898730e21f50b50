// The range coder of PPMd, and the way of a symbol through the contexts of the model.
#include "compress/ppmd.h"

#include <algorithm>

#include "compress/ppmd/ppmd_model.h"
#include "core/log/log_base.h"

namespace tolvane {
namespace {

using ppmd::Context;
using ppmd::EscapeEstimate;
using ppmd::Model;
using ppmd::State;

// Below 0, so that no byte is mistaken for one. The encoder treats the -1 at the end of its input
// as a symbol that no context holds; it escapes from them all, and that is the end mark.
constexpr int kEnd = -1, kDamaged = -2, kEscape = -3;  // in the place of a symbol

// What both directions share. The coder knows no carry: an interval that has become small is cut where a carry could
// arise.
class Coder {
 public:
  Coder(int restoration, uint32_t maxOrder, uint32_t megabytes, DataSource& in, _qxOutput& out,
        ProgressMonitor* monitor, LogBase& log)
      : m_model(restoration, maxOrder, megabytes << 20), m_monitor(monitor), m_log(log) {
    m_in.setSource(&in);
    m_out.setSink(&out);
  }

 protected:
  // Tells whether the top byte of m_low can go. It can when both ends of the interval agree in it.
  // Otherwise a range below 0x8000 is cut at the next multiple of 0x8000: m_low 0x12FFFF00 with
  // range 0x200 would reach 0x13000100, so the range becomes 0x100. When this gives false, the
  // range is at least 0x8000.
  bool mustShift() {
    constexpr uint32_t kTop = 1 << 24, kBottom = 1 << 15;
    if ((m_low ^ (m_low + m_range)) < kTop) return true;
    if (m_range >= kBottom) return false;
    m_range = -m_low % kBottom;
    return true;
  }

  // The symbols of a context from which a symbol escaped cannot be meant in the shorter ones.
  void beginMasking() { std::memset(m_open, 0xFF, sizeof m_open); }
  void mask(const State* states, uint32_t last) {
    for (uint32_t i = 0; i <= last; i++) m_open[states[i].symbol] = 0;
  }
  uint32_t openFrequency(const State& state) const { return state.frequency & m_open[state.symbol]; }

  // With a large estimate of escapes the total can exceed the smallest range, and no step would be left. The symbols
  // alone never do, so the escapes give way.
  uint32_t divisible(uint32_t total) const { return std::min(total, m_range); }

  bool finish() {
    m_out.flushToSink(m_monitor, m_log);
    if (!m_in.hasFailed() && !m_out.hasFailed()) return true;
    if (m_monitor && m_monitor->get_Aborted(m_log)) m_log.LogError("Aborted by application callback.");
    return false;
  }

  Model m_model;
  uint32_t m_low = 0, m_range = UINT32_MAX;
  uint8_t m_open[256];
  ProgressMonitor* m_monitor;
  LogBase& m_log;
  BufferedSource m_in;
  BufferedOutput m_out;
};

class Encoder : public Coder {
 public:
  using Coder::Coder;

  bool run() {
    for (int symbol = 0; symbol != kEnd && !m_out.hasFailed();) {
      symbol = m_in.getByte(m_monitor, m_log);
      // A failed read must not pass for the end of the data, or a valid end mark would be written.
      if (m_in.hasFailed()) break;
      // last is the index of the last state, so 0 means a single symbol, which is coded as a plain
      // yes or no.
      if (m_model.context().last ? encodeFirst(symbol) : encodeLone(symbol)) continue;
      while (EscapeEstimate* const estimate = m_model.escape()) {
        if (encodeMasked(symbol, *estimate)) break;
      }
    }
    // The decoder starts by reading four bytes and then one for each shift. These last four make
    // the counts equal, so a whole stream does not run dry before its end mark.
    for (int i = 0; i < 4; i++) shift();
    return finish();
  }

 private:
  void shift() {
    m_out.putByte(uint8_t(m_low >> 24), m_monitor, m_log);
    m_low <<= 8;
    m_range <<= 8;
  }

  // start and size are counted in steps. With a range of 100000 and a total of 30 a step is 3333;
  // a symbol at 10 with frequency 5 moves m_low by 33330 and leaves a range of 16665.
  void narrow(uint32_t step, uint32_t start, uint32_t size) {
    m_low += start * step;
    m_range = size * step;
    while (mustShift()) shift();
  }

  bool encodeLone(int symbol) {
    uint16_t& probability = m_model.loneProbability();
    const State& state = m_model.context().lone();
    if (state.symbol == symbol) {
      // The interval is narrowed before the model learns, since foundLone gets the probability
      // itself and may change it. The decoder keeps the same order.
      narrow(m_range >> Model::kBinaryBits, 0, probability);
      m_model.foundLone(probability);
      return true;
    }
    narrow(m_range >> Model::kBinaryBits, probability, (1 << Model::kBinaryBits) - probability);
    m_model.missedLone(probability);
    beginMasking();
    mask(&state, 0);
    return false;
  }

  bool encodeFirst(int symbol) {
    const Context& context = m_model.context();
    State* const states = m_model.statesOf(context);
    const uint32_t step = m_range / context.total;
    uint32_t start = 0;
    for (State *state = states, *end = states + context.last + 1; state < end; start += state++->frequency) {
      if (state->symbol != symbol) continue;
      narrow(step, start, state->frequency);
      state == states ? m_model.foundFirst(state) : m_model.foundLater(state);
      return true;
    }
    // What the total has beyond the frequencies of the symbols is the share of the escape. With a
    // total of 40 and symbols that add up to 33, it is 7.
    narrow(step, start, context.total - start);
    m_model.missedAll();
    beginMasking();
    mask(states, context.last);
    return false;
  }

  bool encodeMasked(int symbol, EscapeEstimate& estimate) {
    const Context& context = m_model.context();
    State *const states = m_model.statesOf(context), *const end = states + context.last + 1, *state = states;
    const uint32_t escapes = m_model.escapeFrequency(estimate);
    uint32_t start = 0;
    for (; state < end && state->symbol != symbol; state++) start += openFrequency(*state);
    uint32_t total = start + escapes;
    if (state == end) {
      // The estimate gets the total before divisible cuts it, as in the decoder; with different
      // numbers the two models would drift apart. The cut is at the cost of the escape: a start of
      // 30000, 5000 escapes and a range of 32768 leave it 2768.
      estimate.sum += total;
      total = divisible(total);
      narrow(m_range / total, start, total - start);
      mask(states, context.last);
      return false;
    }
    for (const State* rest = state; rest < end; rest++) total += openFrequency(*rest);
    // The frequency needs no mask here: had a longer context held this symbol, it would have been
    // found there.
    narrow(m_range / divisible(total), start, state->frequency);
    estimate.symbolFound();
    m_model.foundAfterEscape(state);
    return true;
  }
};

class Decoder : public Coder {
 public:
  using Coder::Coder;

  bool run() {
    for (int i = 0; i < 4; i++) m_code = m_code << 8 | nextByte();
    int symbol = 0;
    while (!m_cutShort) {
      symbol = m_model.context().last ? decodeFirst() : decodeLone();
      while (symbol == kEscape && !m_cutShort) {
        EscapeEstimate* const estimate = m_model.escape();
        symbol = estimate ? decodeMasked(*estimate) : kEnd;
      }
      if (symbol < 0 || !m_out.putByte(uint8_t(symbol), m_monitor, m_log)) break;
    }
    // What could be decoded goes out before damage is reported. If a stream has failed, the
    // messages below are left out.
    if (!finish()) return false;
    if (symbol == kEnd) return true;
    m_log.LogError(m_cutShort ? "The PPMd data ends before its end mark." : "The PPMd data is damaged.");
    m_log.LogDataInt64("numBytesRead", int64_t(m_in.totalBytes()));
    return false;
  }

 private:
  uint8_t nextByte() {
    const int byte = m_in.getByte(m_monitor, m_log);
    m_cutShort |= byte < 0;
    return uint8_t(byte);
  }

  // m_code is counted from the start of the interval.
  void narrow(uint32_t step, uint32_t start, uint32_t size) {
    m_low += start * step;
    m_code -= start * step;
    m_range = size * step;
    while (mustShift() && !m_cutShort) {
      m_code = m_code << 8 | nextByte();
      m_low <<= 8;
      m_range <<= 8;
    }
  }

  int decodeLone() {
    uint16_t& probability = m_model.loneProbability();
    // A copy, because the symbol is still needed after foundLone has worked on the model.
    const State state = m_model.context().lone();
    const uint32_t step = m_range >> Model::kBinaryBits;
    if (m_code < step * probability) {
      narrow(step, 0, probability);
      m_model.foundLone(probability);
      return state.symbol;
    }
    narrow(step, probability, (1 << Model::kBinaryBits) - probability);
    m_model.missedLone(probability);
    beginMasking();
    mask(&state, 0);
    return kEscape;
  }

  int decodeFirst() {
    const Context& context = m_model.context();
    State* const states = m_model.statesOf(context);
    const uint32_t step = m_range / context.total;
    // The division leaves a remainder that the encoder never uses: with a range of 100000 and a
    // total of 30, codes from 99990 on belong to no symbol and no escape.
    if (m_code >= step * context.total) return kDamaged;
    uint32_t start = 0;
    for (State *state = states, *end = states + context.last + 1; state < end; start += state++->frequency) {
      if (m_code >= (start + state->frequency) * step) continue;
      const uint8_t symbol = state->symbol;
      narrow(step, start, state->frequency);
      state == states ? m_model.foundFirst(state) : m_model.foundLater(state);
      return symbol;
    }
    narrow(step, start, context.total - start);
    m_model.missedAll();
    beginMasking();
    mask(states, context.last);
    return kEscape;
  }

  int decodeMasked(EscapeEstimate& estimate) {
    const Context& context = m_model.context();
    State* state = m_model.statesOf(context);
    const uint32_t escapes = m_model.escapeFrequency(estimate);
    uint32_t sum = 0;
#pragma GCC unroll 2
    for (uint32_t i = 0, last = context.last; i <= last; i++) sum += openFrequency(state[i]);
    const uint32_t total = divisible(sum + escapes), step = m_range / total;
    if (m_code >= step * total) return kDamaged;
    if (m_code >= step * sum) {
      narrow(step, sum, total - sum);
      estimate.sum += sum + escapes;
      mask(state, context.last);
      return kEscape;
    }
    // point is below sum, so the loop ends within the states. A masked state adds 0 and cannot be
    // the one that lifts end above point, so the state where it stops counts with its full
    // frequency.
    const uint32_t point = m_code / step;
    uint32_t end = 0;
    while ((end += openFrequency(*state)) <= point) state++;
    const uint8_t symbol = state->symbol;
    narrow(step, end - state->frequency, state->frequency);
    estimate.symbolFound();
    m_model.foundAfterEscape(state);
    return symbol;
  }

  uint32_t m_code = 0;
  bool m_cutShort = false;
};

template <class Direction>
bool code(int restoration, uint32_t maxOrder, uint32_t megabytes, DataSource& in, _qxOutput& out,
          ProgressMonitor* monitor, LogBase& log) {
  // Tested before the model is made; the upper bound also keeps megabytes << 20 within 32 bits.
  if (restoration >= 0 && maxOrder >= 2 && maxOrder <= Model::kMaxOrder && megabytes >= 1 && megabytes <= 256) {
    return std::make_unique<Direction>(restoration, maxOrder, megabytes, in, out, monitor, log)->run();
  }
  log.LogError("No PPMd model has these parameters.");
  log.LogDataUint32("maxModelOrder", maxOrder);
  log.LogDataUint32("subAllocatorSize", megabytes);
  log.LogDataLong("modelRestorationMethod", restoration);
  return false;
}

}  // namespace

bool PpmdI1Platform::encodeSource(int restoration, uint32_t maxOrder, uint32_t megabytes, DataSource& in,
                                  _qxOutput& out, ProgressMonitor* monitor, LogBase& log) {
  return code<Encoder>(restoration, maxOrder, megabytes, in, out, monitor, log);
}

// The stream does not carry the three parameters. They have to be those given to encodeSource, or
// the model makes other predictions than the encoder's and the symbols come out wrong.
bool PpmdI1Platform::decodeSource(int restoration, uint32_t maxOrder, uint32_t megabytes, DataSource& in,
                                  _qxOutput& out, ProgressMonitor* monitor, LogBase& log) {
  return code<Decoder>(restoration, maxOrder, megabytes, in, out, monitor, log);
}

}  // namespace tolvane
