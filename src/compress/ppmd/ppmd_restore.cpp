// How the model begins, and how it goes on when its memory is used up. Recursion ends at the greatest order.
#include <algorithm>

#include "compress/ppmd.h"
#include "compress/ppmd/ppmd_model.h"

namespace tolvane::ppmd {

void Model::restart() {
  m_memory.reset();
  // The model stands at order 0, as far below the greatest order as it can be.
  m_orderFall = m_maxOrder;
  m_run = m_runStart;
  m_wasLikely = 0;
  m_longest = m_current = contextAt(m_memory.allocateContext());
  *m_current = {255, 0, 256 + 1, m_memory.allocate(256 / 2), 0};
  for (uint32_t symbol = 0; symbol < 256; symbol++) statesOf(*m_current)[symbol] = {uint8_t(symbol), 1, 0};

  static constexpr uint16_t kFirstEscapes[8] = {0x3CDD, 0x1F3F, 0x59BF, 0x48F3, 0x64A1, 0x5ABC, 0x6632, 0x6051};
  const auto endOfClass = [](uint32_t number) {
    return std::upper_bound(kClassOf.begin(), kClassOf.end(), number) - kClassOf.begin();
  };
  for (uint32_t row = 0; row < std::size(m_loneProbabilities); row++) {
    // Row r serves the frequencies whose predecessor has class r, and the divisor is the greatest
    // of them plus one: 2 for row 0 (frequency 1), 9 for row 6 (7 and 8). Row 0, column 0 thus
    // starts at 16384 - 15581 / 2 = 8594.
    const uint32_t divisor = uint32_t(endOfClass(row) + 1);
    for (uint32_t i = 0; i < 64; i++)
      m_loneProbabilities[row][i] = uint16_t((1 << kBinaryBits) - kFirstEscapes[i % 8] / divisor);
  }
  for (uint32_t row = 0; row < std::size(m_estimates); row++) {
    // Row 0 serves contexts of two symbols: class 3 ends at 4, so the sum is 7 << 3 = 56 and the
    // first estimate is 7.
    std::fill_n(m_estimates[row], 32, EscapeEstimate{uint16_t((2 * endOfClass(row + 3) - 1) << 3), 3, 7});
  }
}

void Model::makeLone(Context* context, State state) {
  context->flags = (context->flags & Context::kAfterHighSymbol) | highFlag(state.symbol);
  // This overwrites total and states, so a caller that still has to free the list must remember
  // where it is.
  context->lone() = state;
}

static State asSurvivor(State state) {
  // 1 stays 1, 5 becomes 2 and 124 becomes 16; no survivor falls to 0.
  state.frequency = uint8_t((state.frequency + 11) / 8);
  return state;
}

// Fits a context to the symbols that are left in it.
void Model::refresh(Context* context, uint32_t oldUnits, uint32_t halve) {
  halve |= context->total >= 1 << 15;  // more than the coder can divide
  // `last` must already have its new value, while oldUnits is the size before.
  context->states = m_memory.shrink(context->states, oldUnits, context->units());
  context->flags &= Context::kAfterHighSymbol | (halve ? Context::kRescaled : 0);
  // What dropped symbols had in the total is not subtracted below and so counts as escapes.
  uint32_t escapes = context->total, sum = 0;
  for (State *state = statesOf(*context), *end = state + context->last + 1; state < end; state++) {
    escapes -= state->frequency;
    sum += state->frequency = uint8_t((state->frequency + halve) >> halve);
    context->flags |= highFlag(state->symbol);
  }
  // Frequencies 5 and 2 in a total of 10 leave 3 for escapes. Halved, with rounding up, they give
  // 3 + 1 + 2 = 6.
  context->total = uint16_t(sum + ((escapes + halve) >> halve));
}

// Drops what was seen only once. Gives the context, or 0 when nothing is left of it.
Ref Model::cutOff(Context* context, uint32_t order) {
  constexpr uint32_t kKeptOrder = 9;
  const Ref self = m_memory.refOf(context);
  const auto descend = [&](State& state) {
    state.successor = order < m_maxOrder ? cutOff(contextAt(state.successor), order + 1) : 0;
  };
  if (context->last == 0) {
    if (m_memory.isUnit(context->lone().successor)) {
      descend(context->lone());
      // Up to order 9 a lone context outlives its successor, but with 0 in its place, so another
      // pass would drop it.
      if (context->lone().successor || order <= kKeptOrder) return self;
    }
    m_memory.releaseNearText(self, 1);
    return 0;
  }

  const uint32_t units = context->units();
  // The list moves before the descent, so that the states below are changed in their final place.
  const Ref list = context->states = m_memory.moveUp(context->states, units);
  State* const states = statesOf(*context);
  int32_t last = context->last;
  for (int32_t i = last; i >= 0; i--) {
    if (m_memory.isUnit(states[i].successor)) {
      descend(states[i]);
    } else {
      states[i].successor = 0;
      // The walk runs backwards, so the state swapped in from the end has been dealt with already.
      std::swap(states[i], states[last--]);
    }
  }
  // The context of order 0 keeps all its symbols, even those whose successor is now 0.
  if (last == context->last || order == 0) return self;

  context->last = uint8_t(last);
  if (last > 0) {
    refresh(context, units, context->total > 16 * last);
    return self;
  }
  // The lone state overwrites context->states, which is why the list is released through `list`.
  if (last == 0) makeLone(context, asSurvivor(states[0]));
  m_memory.release(list, units);
  if (last == 0) return self;
  m_memory.releaseNearText(self, 1);
  return 0;
}

Ref Model::removeLoneContexts(Context* context, uint32_t order) {
  State* const states = context->last ? statesOf(*context) : &context->lone();
  for (int32_t i = context->last; i >= 0; i--) {
    const Ref successor = states[i].successor;
    states[i].successor =
        m_memory.isUnit(successor) && order < m_maxOrder ? removeLoneContexts(contextAt(successor), order + 1) : 0;
  }
  if (context->last || states[0].successor) return m_memory.refOf(context);
  const Context* const suffix = suffixOf(context);
  // The stamp also sets `last` to 255, so without this test a freed suffix would pass for one with
  // many symbols.
  const bool suffixIsGone = suffix->flags == 0xFF;  // the stamp of a free block
  if (suffix->last && !suffixIsGone) return m_memory.refOf(context);
  m_memory.release(m_memory.refOf(context), 1);
  return 0;
}

// The memory ran out in the middle of an update: the contexts before `reached` have got the symbol and lose it again.
void Model::restore(Context* reached, Ref successor) {
  // From here on the successors that point into the text are stale; the steps below drop them,
  // clear them or start anew.
  m_memory.emptyText();
  Context* context = m_longest;
  for (; context != reached; context = suffixOf(context)) {
    // addSymbol() put the symbol last, so lowering `last` removes it. The old size follows from
    // the new value: 2 now means 4 symbols before, in (2 + 3) / 2 = 2 units.
    if (--context->last) {
      refresh(context, (context->last + 3) / 2, 0);
    } else {
      const Ref list = context->states;
      makeLone(context, asSurvivor(*statesOf(*context)));
      m_memory.releaseNearText(list, 1);
    }
  }
  for (; context != m_current; context = suffixOf(context)) {
    if (context->last == 0) {
      // Halves and rounds up: 5 becomes 3.
      context->lone().frequency -= context->lone().frequency / 2;
    } else if ((context->total += 4) > 128 + 4 * context->last) {
      refresh(context, context->units(), 1);
    }
  }

  // A frozen model that already knows the next context simply goes on there.
  if (isFrozen() && m_memory.isUnit(successor)) {
    m_longest = contextAt(successor);
    return m_memory.postponeGluing();
  }
  if (m_restoration == PpmdI1Platform::kRestart) return restart();
  // With 16 MiB the model starts anew if less than 8 MiB is in use; otherwise it is cut until at
  // most 12 MiB is.
  if (m_restoration == PpmdI1Platform::kCutOff && m_memory.usedSize() < m_memory.size() / 2) return restart();

  while (m_longest->suffix) m_longest = suffixOf(m_longest);
  if (m_restoration == PpmdI1Platform::kCutOff) {
    do {
      cutOff(m_longest, 0);
      m_memory.expandText();
    } while (m_memory.usedSize() > m_memory.size() / 4 * 3);
  } else if (m_restoration == PpmdI1Platform::kFreeze) {
    removeLoneContexts(m_longest, 0);
    // From now on isFrozen() holds, so this branch is taken only once.
    m_restoration++;
  }
  m_memory.glueAtNextNeed();
  // m_longest is now the context of order 0, and the fall has to match it.
  m_orderFall = m_maxOrder;
}

}  // namespace tolvane::ppmd
