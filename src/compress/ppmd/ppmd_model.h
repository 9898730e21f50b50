// The model of PPMd: for each context (the last few bytes) the symbols that have followed it, and how often. The coder
// looks for a symbol in the current context, escapes to shorter ones until it is found, and then lets the model learn.
// All the numbers in here are tuning that has become part of the format.
#pragma once
#include "compress/ppmd/ppmd_memory.h"

namespace tolvane::ppmd {

struct __attribute__((packed)) State {
  uint8_t symbol, frequency;
  Ref successor;  // the longer context; or, while there is none, the place in the text where the symbol was seen
};

struct Context {
  static constexpr uint8_t kRescaled = 4, kHasHighSymbol = 8, kAfterHighSymbol = 16;

  uint8_t last;  // the number of symbols less one
  uint8_t flags;
  uint16_t total;  // these two give their room to the state of a lone symbol
  Ref states;
  Ref suffix;

  State& lone() { return *reinterpret_cast<State*>(&total); }
  uint32_t units() const { return (last + 2) / 2; }
};
static_assert(sizeof(State) * 2 == Memory::kUnit && sizeof(Context) == Memory::kUnit);

// How frequent escapes are in contexts of one kind.
struct EscapeEstimate {
  uint16_t sum;
  uint8_t shift, countdown;

  uint32_t take() {
    const uint32_t mean = sum >> shift;
    sum -= mean;
    return mean + (mean == 0);
  }
  void symbolFound() {
    if (shift >= 7 || --countdown) return;
    sum *= 2;
    countdown = uint8_t(3 << shift++);
  }
};

class Model {
 public:
  static constexpr uint32_t kMaxOrder = 16;
  static constexpr uint32_t kBinaryBits = 14;

  Model(int restoration, uint32_t maxOrder, uint32_t memorySize);

  Context& context() const { return *m_current; }
  State* statesOf(const Context& context) const { return m_memory.at<State>(context.states); }

  // A context with one symbol: its probability, and what became of it.
  uint16_t& loneProbability();
  void foundLone(uint16_t& probability);
  void missedLone(uint16_t& probability);

  // The first context of a symbol, with several symbols.
  void foundFirst(State* state);
  void foundLater(State* state);
  void missedAll() { m_wasLikely = 0; }

  // Goes to the next shorter context that has more symbols. Null when there is none: the end of the data.
  EscapeEstimate* escape();
  uint32_t escapeFrequency(EscapeEstimate& estimate) { return &estimate == &m_noEstimate ? 1 : estimate.take(); }
  void foundAfterEscape(State* state);

 private:
  static constexpr uint32_t kMaxFrequency = 124;
  // Counts and frequencies in classes that grow wider.
  static constexpr auto kClassOf = [] {
    std::array<uint8_t, 260> classes{0, 1, 2, 3, 4};
    for (uint32_t i = 5, number = 5; i < classes.size(); number++) {
      for (uint32_t n = number - 4; n && i < classes.size(); n--) classes[i++] = uint8_t(number);
    }
    return classes;
  }();

  Context* contextAt(Ref ref) const { return m_memory.at<Context>(ref); }
  Context* suffixOf(const Context* context) const { return contextAt(context->suffix); }
  State* find(const Context* context, uint8_t symbol) const;
  bool isFrozen() const;

  void advance();
  void count(State* state);
  void rescale();
  void update();
  State* countInSuffix();
  Ref createSuccessors(State* found, bool skip, State* inSuffix, Context* context);
  Ref reduceOrder(State* inSuffix);
  bool addSymbol(Context* context, State found, uint32_t rest);

  // ppmd_restore.cpp
  void restart();
  void restore(Context* reached, Ref successor);
  void refresh(Context* context, uint32_t oldUnits, uint32_t halve);
  void makeLone(Context* context, State state);
  Ref cutOff(Context* context, uint32_t order);
  Ref removeLoneContexts(Context* context, uint32_t order);

  Memory m_memory;
  int m_restoration;
  const uint32_t m_maxOrder;
  Context *m_longest = nullptr, *m_current = nullptr;
  State* m_found = nullptr;
  uint32_t m_orderFall = 0;  // how much shorter than the greatest order the current context is
  uint32_t m_wasLikely = 0, m_firstEscape = 0;
  int32_t m_run = 0;  // of likely symbols, counted up from below zero
  const int32_t m_runStart;
  uint16_t m_loneProbabilities[25][64];
  EscapeEstimate m_estimates[24][32], m_noEstimate{0, 7, 0};
};

inline uint8_t highFlag(uint8_t symbol) { return symbol >= 0x40 ? Context::kHasHighSymbol : 0; }

inline uint16_t& Model::loneProbability() {
  const uint32_t others = suffixOf(m_current)->last;
  const uint32_t column = 2 * ((others > 0) + (others > 1) + (others > 10));
  return m_loneProbabilities[kClassOf[m_current->lone().frequency - 1]]
                            [column + m_wasLikely + m_current->flags + (m_run < 0 ? 32 : 0)];
}

inline void Model::advance() {
  if (m_orderFall == 0 && m_memory.isUnit(m_found->successor)) {
    m_longest = m_current = contextAt(m_found->successor);
  } else {
    update();
    m_current = m_longest;
  }
}

inline void Model::foundLone(uint16_t& probability) {
  probability += 128 - ((probability + 32) >> 7);
  m_found = &m_current->lone();
  m_found->frequency += m_found->frequency < 196;
  m_wasLikely = 1;
  m_run += m_run < 0;
  advance();
}

inline void Model::missedLone(uint16_t& probability) {
  static constexpr uint8_t kEscapeFrequencies[16] = {25, 14, 9, 7, 5, 5, 4, 4, 4, 3, 3, 3, 2, 2, 2, 2};
  probability -= (probability + 32) >> 7;
  m_firstEscape = kEscapeFrequencies[probability >> 10];
  m_wasLikely = 0;
}

inline void Model::count(State* state) {
  m_found = state;
  m_current->total += 4;
  state->frequency += 4;
}

inline void Model::foundFirst(State* state) {
  m_wasLikely = 2u * state->frequency >= m_current->total;
  m_run += m_wasLikely & (m_run < 0);
  count(state);
  if (state->frequency > kMaxFrequency) rescale();
  advance();
}

inline void Model::foundLater(State* state) {
  m_wasLikely = 0;
  count(state);
  if (state[0].frequency > state[-1].frequency) {
    std::swap(state[0], state[-1]);
    if ((--m_found)->frequency > kMaxFrequency) rescale();
  }
  advance();
}

inline void Model::foundAfterEscape(State* state) {
  count(state);
  if (state->frequency > kMaxFrequency) rescale();
  m_run = m_runStart;
  advance();
}

inline EscapeEstimate* Model::escape() {
  const uint32_t masked = m_current->last;
  do {
    if (!m_current->suffix) return nullptr;
    m_orderFall++;
    m_current = suffixOf(m_current);
  } while (m_current->last == masked);
  const uint32_t last = m_current->last;
  if (last == 255) return &m_noEstimate;
  const uint32_t kind = (m_current->total > 11 * (last + 1)) + 2 * (2 * last < suffixOf(m_current)->last + masked);
  return &m_estimates[kClassOf[last + 2] - 3][kind + m_current->flags];
}

}  // namespace tolvane::ppmd
