// How the model learns from a symbol.
#include "compress/ppmd/ppmd_model.h"

#include <algorithm>

#include "compress/ppmd.h"

namespace tolvane::ppmd {

Model::Model(int restoration, uint32_t maxOrder, uint32_t memorySize)
    : m_memory(memorySize),
      m_restoration(restoration),
      m_maxOrder(maxOrder),
      m_runStart(-int32_t(std::min(maxOrder, 12u)) - 1) {
  restart();
}

// With kFreeze the model still learns until its memory first runs out; restore() then raises
// m_restoration by one, which makes this true.
bool Model::isFrozen() const { return m_restoration > PpmdI1Platform::kFreeze; }

// A context has every symbol that a longer one has.
inline State* Model::find(const Context* context, uint8_t symbol) const {
  // The loop has no end check, so the symbol must be present, and a lone context has no list to
  // search: callers test `last` first.
  State* state = statesOf(*context);
  while (state->symbol != symbol) state++;
  return state;
}

// Halves the frequencies of the current context, sorts its symbols, and drops those that reach 0.
void Model::rescale() {
  Context& context = *m_current;
  State* states = statesOf(context);
  std::rotate(states, m_found, m_found + 1);
  // Frequencies may fall to 0 only at the greatest order of a model that is not frozen. Elsewhere
  // 1 stays 1, because find() relies on shorter contexts keeping the symbols of longer ones.
  const uint32_t roundUp = m_orderFall != 0 || isFrozen();
  // The 4 matches what the found symbol gains on the next line, so that escapes ends as the part
  // of the total that belongs to no symbol.
  uint32_t escapes = context.total + 4, sum = 0;
  states[0].frequency += 4;
  for (uint32_t i = 0; i <= context.last; i++) {
    State state = states[i];
    escapes -= state.frequency;
    sum += state.frequency = uint8_t((state.frequency + roundUp) / 2);
    uint32_t place = i;
    // The found symbol stays in front: it has at least 129 here and halves to 64 or more, while
    // the others come from at most 124 and reach 62.
    for (; place && states[place - 1].frequency < state.frequency; place--) states[place] = states[place - 1];
    states[place] = state;
  }

  if (states[context.last].frequency == 0) {
    const uint32_t oldUnits = context.units();
    for (; states[context.last].frequency == 0; context.last--) escapes++;
    if (context.last == 0) {
      State state = states[0];
      // With frequencies 125 and 1 and a total of 130, the halves are 64 and 0 and escapes goes
      // from 4 to 5. The survivor gets (128 + 5 - 1) / 5 = 26; the limit is 41.
      state.frequency = uint8_t(std::min((2 * state.frequency + escapes - 1) / escapes, kMaxFrequency / 3));
      // The list goes back before makeLone(), which writes the state over context.states.
      m_memory.release(context.states, oldUnits);
      makeLone(&context, state);
      m_found = &context.lone();
      return;
    }
    context.states = m_memory.shrink(context.states, oldUnits, context.units());
    states = statesOf(context);
    context.flags &= ~Context::kHasHighSymbol;
    for (uint32_t i = 0; i <= context.last; i++) context.flags |= highFlag(states[i].symbol);
  }
  context.total = uint16_t(sum + escapes - escapes / 2);
  context.flags |= Context::kRescaled;
  m_found = states;
}

// A symbol that is still rare counts a little in the next shorter context too.
inline State* Model::countInSuffix() {
  if (m_found->frequency >= kMaxFrequency / 4 || !m_current->suffix) return nullptr;
  Context* const suffix = suffixOf(m_current);
  if (suffix->last == 0) {
    suffix->lone().frequency += suffix->lone().frequency < 32;
    // The state found here is handed on to createSuccessors() or reduceOrder(), which then neither
    // search for it nor count it again.
    return &suffix->lone();
  }
  State* state = find(suffix, m_found->symbol);
  if (state != statesOf(*suffix) && state[0].frequency >= state[-1].frequency) {
    std::swap(state[0], state[-1]);
    state--;
  }
  if (state->frequency < kMaxFrequency - 9) {
    state->frequency += 2;
    suffix->total += 2;
  }
  return state;
}

// A symbol came for the second time: the contexts that end with it are made, each with the one symbol that followed it
// in the text. Gives the longest of them, or 0 when the memory is used up.
Ref Model::createSuccessors(State* found, bool skip, State* inSuffix, Context* context) {
  const Ref seenAt = found->successor;
  const uint8_t symbol = found->symbol;
  State* waiting[kMaxOrder + 1];
  uint32_t count = 0;
  // With skip the caller sets the successor of the found state itself, from the result.
  if (!skip) waiting[count++] = found;
  for (State* state = inSuffix; context->suffix; state = nullptr) {
    context = suffixOf(context);
    if (!state && context->last) {
      state = find(context, symbol);
      if (state->frequency < kMaxFrequency - 9) state->frequency++, context->total++;
    } else if (!state) {
      state = &context->lone();
      state->frequency += suffixOf(context)->last == 0 && state->frequency < 24;
    }
    // A successor other than the shared place in the text is a context that exists already. The
    // new ones are chained to it; if none turns up, the walk ends at the context without a suffix.
    if (state->successor != seenAt) {
      context = contextAt(state->successor);
      break;
    }
    waiting[count++] = state;
  }
  Ref shorter = m_memory.refOf(context);
  if (count == 0) return shorter;

  State next{*m_memory.at<uint8_t>(seenAt), context->lone().frequency, seenAt + 1};
  if (context->last) {
    const uint32_t own = find(context, next.symbol)->frequency - 1, rest = context->total - context->last - own;
    // A frequency of 7 in a context with last 1 and total 12 gives own 6 and rest 5, hence 1 + (6
    // + 10 - 3) / 5 = 3. With frequency 4, last 2 and total 12 it is own 3 and rest 7, hence 2.
    next.frequency = uint8_t(1 + (2 * own <= rest ? 5 * own > rest : (own + 2 * rest - 3) / rest));
  }
  const uint8_t flags = highFlag(next.symbol) | (highFlag(symbol) ? Context::kAfterHighSymbol : 0);
  // The shortest context is made first, since each longer one needs it as its suffix.
  while (count) {
    const Ref made = m_memory.allocateContext();
    if (!made) return 0;
    *contextAt(made) = {0, flags, 0, 0, shorter};
    contextAt(made)->lone() = next;
    waiting[--count]->successor = shorter = made;
  }
  return shorter;
}

// The symbol that was found leads nowhere: looks for a shorter context in which it does.
Ref Model::reduceOrder(State* inSuffix) {
  const Ref seenAt = m_memory.text;
  State* passed[kMaxOrder + 1];
  uint32_t count = 0;
  Context* context = m_current;
  State* state = m_found;
  do {
    passed[count++] = state;
    state->successor = seenAt;
    m_orderFall++;
    if (!context->suffix) {
      state = nullptr;
      break;
    }
    context = suffixOf(context);
    if (count == 1 && inSuffix) {
      state = inSuffix;
    } else if (context->last) {
      state = find(context, m_found->symbol);
      if (state->frequency < kMaxFrequency - 9) state->frequency += 2, context->total += 2;
    } else {
      state = &context->lone();
      state->frequency += state->frequency < 32;
    }
  } while (!state->successor);

  if (isFrozen()) {
    // A frozen model keeps no text, so the states passed on the way point straight at the context
    // that was reached.
    const Ref next = state ? state->successor : m_memory.refOf(context);
    while (count) passed[--count]->successor = next;
    m_memory.emptyText();
    m_memory.text++;
    // update() lowers this to 0 and so takes the branch that stores a context as the successor.
    m_orderFall = 1;
    return next;
  }
  if (!state) return m_memory.refOf(context);
  // A reference up to seenAt is a place in the text, not a context, so the contexts must be made
  // first.
  if (state->successor <= seenAt) state->successor = createSuccessors(state, false, nullptr, context);
  if (m_orderFall == 1 && m_current == m_longest) {
    m_found->successor = state->successor;
    // Nothing points to the byte just written any more. update() does not take it back a second
    // time, as m_longest equals m_current here.
    m_memory.text--;
  }
  return state->successor;
}

// A context from which the symbol escaped gets it, with a frequency that follows the one where it was found.
inline bool Model::addSymbol(Context* context, State found, uint32_t rest) {
  const uint32_t last = context->last, lastWhereFound = m_current->last;
  if (last == 0) {
    const Ref states = m_memory.allocate(1);
    if (!states) return false;
    // The lone state shares its bytes with total and states, so it is copied before they are set.
    State first = context->lone();
    first.frequency = first.frequency < kMaxFrequency / 4 - 1 ? first.frequency * 2 : kMaxFrequency - 4;
    *m_memory.at<State>(states) = first;
    context->states = states;
    context->total = uint16_t(first.frequency + m_firstEscape + (lastWhereFound > 2));
  } else {
    // An odd `last` means that the units are full: 4 symbols fill 2 units, and the fifth needs a
    // third.
    if (last % 2) {
      const Ref states = m_memory.growByOne(context->states, (last + 1) / 2);
      if (!states) return false;
      context->states = states;
    }
    context->total += 3 * last + 1 < lastWhereFound;
  }

  // With found.frequency 5, a total of 10 and rest 6, weight is 160 and all is 16. That is over 9
  // * 16 but not over 12 * 16, so the symbol gets 5.
  const uint32_t weight = 2 * found.frequency * (context->total + 6), all = rest + context->total;
  found.frequency = uint8_t(weight < 6 * all ? 1 + (weight > all) + (weight >= 4 * all)
                                             : 4 + (weight > 9 * all) + (weight > 12 * all) + (weight > 15 * all));
  // A symbol that gets less than 4 still adds 4 to the total; the difference goes to the escape.
  context->total += std::max<uint32_t>(found.frequency, 4);
  context->flags |= highFlag(found.symbol);
  statesOf(*context)[++context->last] = found;
  return true;
}

void Model::update() {
  // A copy, because the state itself may change or move below, while the longer contexts need the
  // frequency as it was.
  State found = *m_found;
  Ref next = found.successor;
  __builtin_prefetch(contextAt(next));
  State* const inSuffix = countInSuffix();

  // At the greatest order no longer context can gain the symbol, so it is enough to turn the place
  // in the text into a context.
  if (m_orderFall == 0 && next) {
    m_found->successor = createSuccessors(m_found, true, inSuffix, m_current);
    if (!m_found->successor) return restore(m_longest, next);
    m_longest = contextAt(m_found->successor);
    return;
  }

  *m_memory.at<uint8_t>(m_memory.text++) = found.symbol;
  found.successor = m_memory.text;
  if (m_memory.isTextFull()) return restore(m_longest, next);
  // A place in the text means that the symbol was seen here once before; 0 means that it leads
  // nowhere yet.
  if (!m_memory.isUnit(next))
    next = next ? createSuccessors(m_found, false, inSuffix, m_current) : reduceOrder(inSuffix);
  if (!next) return restore(m_longest, 0);

  if (--m_orderFall == 0) {
    found.successor = next;
    // After an escape the byte just written is not needed, since the new states point to a context
    // instead of the text.
    m_memory.text -= m_longest != m_current;
  } else if (isFrozen()) {
    found.successor = next;
    m_memory.emptyText();
    m_orderFall = 0;
  }

  // In a lone context total is part of the state and this number means nothing, but then m_current
  // is m_longest and the loop does not run.
  const uint32_t rest = m_current->total - m_current->last - found.frequency;
  for (Context* context = m_longest; context != m_current; context = suffixOf(context)) {
    // The contexts before this one already have the symbol; restore() takes it from them again.
    if (!addSymbol(context, found, rest)) return restore(context, next);
  }
  m_longest = contextAt(next);
}

}  // namespace tolvane::ppmd
