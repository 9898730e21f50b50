// The writer looks ahead for the cheapest way through the next bytes, by what each item would cost in bits under the
// present probabilities, and then writes that way. How an item is spelt stands once, for writing and for pricing.
#include <bit>
#include <cmath>
#include <memory>

#include "compress/abort_check.h"
#include "compress/lzma.h"
#include "compress/lzma/lzma_matcher.h"

namespace tolvane {
namespace {

using namespace lzma;

// m_low is the lower end of the current range and m_range its width. Bytes reach `output` late, so
// finish() has to follow the last bit.
class RangeEncoder {
 public:
  void bit(Probability& p, uint32_t bit) {
    // Has to split and adapt just as RangeDecoder::bit() does, or the reader goes astray from this
    // bit on.
    const uint32_t value = p.value, bound = (m_range >> kProbabilityBits) * value;
    m_low += bit ? bound : 0;
    m_range = bit ? m_range - bound : bound;
    p.value = uint16_t(bit ? value - (value >> kAdaptShift) : value + ((kCertain - value) >> kAdaptShift));
    normalise();
  }
  void evenBits(uint32_t value, uint32_t bits) {
    while (bits--) {
      m_range /= 2;
      m_low += value >> bits & 1 ? m_range : 0;
      normalise();
    }
  }
  void finish() {
    // Four shifts bring out the 32 bits of m_low, the fifth the byte that still waits.
    for (int i = 0; i < 5; i++) shift();
  }

  std::vector<uint8_t> output;

 private:
  void normalise() {
    if (m_range >= kMinRange) return;
    m_range <<= 8;
    shift();
  }
  // A byte, and all 0xFF behind it, wait until no carry can reach them.
  void shift() {
    // Bit 32 of m_low is the carry. If 0x12 waits with two 0xFF behind it and `top` is 0x134, then
    // 0x13, 0x00 and 0x00 go out and 0x34 waits.
    const uint32_t top = uint32_t(m_low >> 24), carry = top >> 8;
    m_low = (m_low & 0xFFFFFF) << 8;
    if (top == 0xFF) {
      m_waitingOnes++;
      return;
    }
    output.push_back(uint8_t(m_waiting + carry));
    for (; m_waitingOnes; m_waitingOnes--) output.push_back(uint8_t(0xFF + carry));
    m_waiting = uint8_t(top);
  }

  uint64_t m_low = 0, m_waitingOnes = 0;
  uint32_t m_range = UINT32_MAX;
  // This first 0 becomes the leading byte of the coded data, which the decoder insists on.
  uint8_t m_waiting = 0;
};

// Stands in for the range encoder and adds up what it would write, in sixteenths of a bit.
struct Pricer {
  // Each entry is priced at the middle of its 16 values. With kCertain at 2048, an even chance is
  // entry 64 of 128 and costs 16, one whole bit.
  static inline const auto kPrices = [] {
    std::array<uint8_t, kCertain / 16> prices;
    for (size_t i = 0; i < prices.size(); i++)
      prices[i] = uint8_t(std::lround(-16 * std::log2((i + 0.5) / prices.size())));
    return prices;
  }();
  // Takes the probability by value, so pricing adapts nothing. For a 1, the XOR turns the chance
  // of a 0 into that of a 1: 512 becomes 1535.
  void bit(Probability p, uint32_t bit) { price += kPrices[(p.value ^ (-bit & (kCertain - 1))) / 16]; }
  void evenBits(uint32_t, uint32_t bits) { price += 16 * bits; }
  uint32_t price = 0;
};

template <class Spell>
uint32_t priceOf(Spell spell) {
  Pricer pricer;
  spell(pricer);
  return pricer.price;
}

// With the leading 1 set, the upper bits of `value` are the node: 5 in three bits becomes 13, and
// the nodes 1, 3 and 6 code 1, 0 and 1.
void spellTree(auto& coder, Probability* p, uint32_t value, uint32_t bits) {
  value |= 1 << bits;
#pragma GCC unroll 8
  for (uint32_t i = bits; i > 0; i--) coder.bit(p[value >> i], value >> (i - 1) & 1);
}

// Lowest bit first. What `value` holds above `bits` is ignored, so callers may pass more than the
// low bits.
void spellReverseTree(auto& coder, Probability* p, uint32_t value, uint32_t bits) {
  for (uint32_t node = 1; bits--; node = 2 * node + value % 2, value /= 2) coder.bit(p[node], value % 2);
}

// Counterpart of literalAgainst(), with `byte >> 8` as the node. `byte` is doubled before the
// comparison, which puts the bit just coded level with the expected one at bit 8.
void spellLiteralAgainst(auto& coder, Probability* p, uint32_t byte, uint32_t expected) {
  byte |= 0x100;
#pragma GCC unroll 8
  for (uint32_t i = 0, agreeing = 0x100; i < 8; i++) {
    expected *= 2;
    coder.bit(p[agreeing + (expected & agreeing) + (byte >> 8)], byte >> 7 & 1);
    byte *= 2;
    agreeing &= ~(expected ^ byte);
  }
}

// A length of 12 is 10 after the subtraction, so it is coded as 2 in the middle tree.
void spellLength(auto& coder, LengthModel& model, uint32_t length, uint32_t phase) {
  length -= kMinLength;
  coder.bit(model.notLow, length >= 8);
  if (length < 8) return spellTree(coder, model.low[phase], length, 3);
  coder.bit(model.notMiddle, length >= 16);
  if (length < 16) return spellTree(coder, model.middle[phase], length - 8, 3);
  spellTree(coder, model.high, length - 16, 8);
}

// Distances are one less here.
uint32_t slotOf(uint32_t distance) {
  if (distance < 4) return distance;
  // Twice the place of the top bit, plus the bit below it: 100 is 1100100 in binary, with top bit
  // 6 and a 1 below, so slot 13.
  const uint32_t top = std::bit_width(distance) - 1;
  return 2 * top + (distance >> (top - 1) & 1);
}

void spellDistance(auto& coder, Model& model, uint32_t distance, uint32_t lengthClass) {
  const uint32_t slot = slotOf(distance);
  spellTree(coder, model.slots[lengthClass], slot, kSlotBits);
  if (slot < 4) return;
  const uint32_t rest = distance - baseOfSlot(slot);
  if (slot < kFirstLongSlot) return spellReverseTree(coder, model.lowBitsOf(slot), rest, lowBitsOfSlot(slot));
  coder.evenBits(rest >> kAlignBits, lowBitsOfSlot(slot) - kAlignBits);
  spellReverseTree(coder, model.align, rest, kAlignBits);
}

struct Item {
  // The first four double as indexes into History::distances, and explore() casts its loop counter
  // to them.
  enum Kind : uint8_t { kRepeat0, kRepeat1, kRepeat2, kRepeat3, kShortRepeat, kMatch, kLiteral };
  Kind kind;
  uint16_t length;
  uint32_t distance;  // of a match
};

// A match is spelt 1, 0, a short repeat 1, 1, 0, 0 and kRepeat3 1, 1, 1, 1, 1.
void spellKind(auto& coder, Model& model, Item::Kind kind, State state, uint32_t phase) {
  coder.bit(model.isMatch[state.value][phase], kind != Item::kLiteral);
  if (kind == Item::kLiteral) return;
  coder.bit(model.isRepeat[state.value], kind != Item::kMatch);
  if (kind == Item::kMatch) return;
  const bool isLast = kind == Item::kRepeat0 || kind == Item::kShortRepeat;
  coder.bit(model.notRepeat0[state.value], !isLast);
  if (isLast) return coder.bit(model.isLongRepeat[state.value][phase], kind == Item::kRepeat0);
  coder.bit(model.notRepeat1[state.value], kind != Item::kRepeat1);
  if (kind != Item::kRepeat1) coder.bit(model.notRepeat2[state.value], kind == Item::kRepeat3);
}

// What writer and reader remember of the items so far.
struct History {
  State state;
  std::array<uint32_t, 4> distances{1, 1, 1, 1};

  // Has to change state and distances as the decoder does for the same item. The distances are the
  // real ones, not one less.
  void add(Item item) {
    if (item.kind == Item::kLiteral) {
      state = state.afterLiteral();
    } else if (item.kind == Item::kShortRepeat) {
      state = state.afterShortRepeat();
    } else if (item.kind == Item::kMatch) {
      state = state.afterMatch();
      distances = {item.distance, distances[0], distances[1], distances[2]};
    } else {
      state = state.afterRepeat();
      for (uint32_t which = item.kind; which; which--) std::swap(distances[which], distances[which - 1]);
    }
  }
};

class Encoder {
 public:
  bool run(DataSource& in, _qxOutput& out, _qxIoParams& io, LogBase& log) {
    // The header leaves with the first piece of output. Only the top byte of the dictionary size
    // is filled in, so kDictionarySize has to be a multiple of 2^24.
    m_coder.output = {(kPhaseBits * 5 + kPositionBits) * 9 + kPreviousBits, 0, 0, 0, kDictionarySize >> 24};
    for (bool finished = false; !finished;) {
      for (const uint64_t until = m_position + kWorkSize; m_position < until && !finished;) {
        // Before each way, since the search can walk almost kMaxWay bytes ahead and compare up to
        // kMaxLength more from there.
        if (!m_matcher.fill(in, kMaxWay + 2 * kMaxLength, io, log)) return false;
        finished = m_matcher.available() == 0;
        finished ? m_coder.finish() : writeCheapestWay();
      }
      if (shallAbort(io.m_monitor, log) || !out.writeBytes(m_coder.output.data(), m_coder.output.size(), io, log))
        return false;
      // Loses nothing: bytes that a carry could still change are held in the range encoder's own
      // members.
      m_coder.output.clear();
    }
    return true;
  }

 private:
  static constexpr uint32_t kPreviousBits = 3, kPositionBits = 0, kPhaseBits = 2;
  static constexpr uint32_t kWorkSize = 128 << 10, kMaxWay = 2048, kMatchesUntilNewPrices = 256;

  // The cheapest way that is known to a position ahead.
  struct Step {
    uint32_t price;
    Item last;
    History history;  // filled in when the search gets there
  };

  void spellLiteral(auto& coder, const uint8_t* bytes, uint64_t position, const History& history) {
    Probability* const literals = m_model.literalsAt(position, position ? bytes[-1] : 0);
    if (history.state.wasLiteral()) return spellTree(coder, literals, *bytes, 8);
    spellLiteralAgainst(coder, literals, *bytes, *(bytes - history.distances[0]));
  }

  // Spells the item with the history from before it and adds it afterwards, in the order in which
  // the decoder picks its probabilities.
  void write(Item item, const uint8_t* bytes) {
    const uint32_t phase = m_position & m_model.phaseMask;
    spellKind(m_coder, m_model, item.kind, m_history.state, phase);
    if (item.kind == Item::kLiteral) {
      spellLiteral(m_coder, bytes, m_position, m_history);
    } else if (item.kind != Item::kShortRepeat) {
      spellLength(m_coder, item.kind == Item::kMatch ? m_model.matchLengths : m_model.repeatLengths, item.length,
                  phase);
      if (item.kind == Item::kMatch) spellDistance(m_coder, m_model, item.distance - 1, lengthClass(item.length));
      m_matchesSincePrices++;
    }
    m_history.add(item);
    m_position += item.length;
  }

  // The tables fall behind with every item written and are renewed only between ways. Old prices
  // can lead to a dearer way, never to a wrong stream, as write() codes with the model itself.
  void updatePrices() {
    m_matchesSincePrices = 0;
    for (uint32_t phase = 0; phase <= m_model.phaseMask; phase++) {
      // Lengths from kGoodLength on need no price, because they end the search.
      for (uint32_t length = kMinLength; length < kGoodLength; length++) {
        m_matchLengthPrices[phase][length] =
            priceOf([&](Pricer& p) { spellLength(p, m_model.matchLengths, length, phase); });
        m_repeatLengthPrices[phase][length] =
            priceOf([&](Pricer& p) { spellLength(p, m_model.repeatLengths, length, phase); });
      }
    }
    for (uint32_t kind = 0; kind < 4; kind++) {
      for (uint32_t slot = 0; slot < kSlots; slot++) {
        m_slotPrices[slot][kind] = priceOf([&](Pricer& p) {
          spellTree(p, m_model.slots[kind], slot, kSlotBits);
          // Even bits cost the same whatever their value, so they belong to the price of the slot.
          if (slot >= kFirstLongSlot) p.evenBits(0, lowBitsOfSlot(slot) - kAlignBits);
        });
      }
    }
    // Entries 0 to 3 stay 0, as the slot alone gives those distances.
    for (uint32_t distance = 4; distance < kShortDistances; distance++) {
      const uint32_t slot = slotOf(distance);
      m_lowBitPrices[distance] =
          priceOf([&](Pricer& p) { spellReverseTree(p, m_model.lowBitsOf(slot), distance, lowBitsOfSlot(slot)); });
    }
    for (uint32_t low = 0; low < 1 << kAlignBits; low++) {
      m_lowBitPrices[kShortDistances + low] =
          priceOf([&](Pricer& p) { spellReverseTree(p, m_model.align, low, kAlignBits); });
    }
  }

  // The step has to lie within `reach`, where explore() has set a price to beat. At equal prices
  // the earlier offer stays.
  void offer(uint32_t from, uint32_t price, Item item) {
    Step& step = m_steps[from + item.length];
    if (price < step.price) step.price = price, step.last = item;
  }

  // Offers every item that can begin at a step. One that is good enough to end the search is given back instead.
  Item explore(uint32_t at, uint32_t& reach) {
    const uint8_t* const bytes = m_matcher.here();
    const uint32_t limit = std::min(m_matcher.available(), kMaxLength);
    const uint64_t position = m_position + at;
    const uint32_t phase = position & m_model.phaseMask;
    const History& history = m_steps[at].history;

    Match matches[kGoodLength];
    const uint32_t count = m_matcher.findMatches(matches);
    // At least 1, so that a literal has a step to go to. The last match is taken as the longest,
    // so findMatches() has to list them by rising length.
    uint32_t longest = count ? matches[count - 1].length : 1, repeats[4] = {};
    // At position 0 there is nothing behind to repeat.
    for (uint8_t i = 0; i < 4 && position; i++) {
      repeats[i] = commonLength(bytes, bytes - history.distances[i], 0, limit);
      if (repeats[i] >= kGoodLength) return {Item::Kind(i), uint16_t(repeats[i]), 0};
      longest = std::max(longest, repeats[i]);
    }
    // Only a match can be this long here, since such a repeat has returned above. It is then
    // followed on to the limit.
    if (longest >= kGoodLength) {
      const uint32_t distance = matches[count - 1].distance;
      return {Item::kMatch, uint16_t(commonLength(bytes, bytes - distance, longest, limit)), distance};
    }
    while (reach < at + longest) m_steps[++reach].price = UINT32_MAX;

    const auto priceOfKind = [&](Item::Kind kind) {
      return m_steps[at].price + priceOf([&](Pricer& p) { spellKind(p, m_model, kind, history.state, phase); });
    };
    // If the kind alone costs as much as the way already known, the eight bits of the literal
    // needn't be priced.
    if (const uint32_t price = priceOfKind(Item::kLiteral); price < m_steps[at + 1].price) {
      offer(at, price + priceOf([&](Pricer& p) { spellLiteral(p, bytes, position, history); }), {Item::kLiteral, 1, 0});
    }
    if (repeats[0]) offer(at, priceOfKind(Item::kShortRepeat), {Item::kShortRepeat, 1, 0});
    for (uint8_t i = 0; i < 4; i++) {
      if (repeats[i] < kMinLength) continue;
      const uint32_t price = priceOfKind(Item::Kind(i));
      for (uint16_t length = kMinLength; length <= repeats[i]; length++) {
        offer(at, price + m_repeatLengthPrices[phase][length], {Item::Kind(i), length, 0});
      }
    }
    const uint32_t matchPrice = priceOfKind(Item::kMatch);
    uint16_t length = uint16_t(std::max(kMinLength, repeats[0] + 1));  // a repeat is cheaper as far as it goes
    // `length` carries on from match to match, so each length goes to the first match that reaches
    // it: with lengths 3 and 6, the second is offered for 4, 5 and 6 only.
    for (uint32_t i = 0; i < count; i++) {
      const uint32_t coded = matches[i].distance - 1;
      const uint32_t* const slotPrices = m_slotPrices[slotOf(coded)];
      const uint32_t price =
          matchPrice + m_lowBitPrices[coded < kShortDistances ? coded : kShortDistances + coded % (1 << kAlignBits)];
      for (; length <= matches[i].length; length++) {
        offer(at, price + slotPrices[lengthClass(length)] + m_matchLengthPrices[phase][length],
              {Item::kMatch, length, coded + 1});
      }
    }
    return {Item::kLiteral, 0, 0};
  }

  // The search ends where all ways meet, or at a match that is good enough.
  void writeCheapestWay() {
    if (m_matchesSincePrices >= kMatchesUntilNewPrices) updatePrices();
    const uint8_t* bytes = m_matcher.here();
    m_steps[0] = {0, {}, m_history};
    uint32_t at = 0, reach = 0;
    Item good;
    // Once `at` has caught up with `reach`, no item found reaches across that position, so what
    // follows can't change the way up to it. Where nothing matches, that is after a single
    // literal.
    while ((good = explore(at, reach)).length == 0 && ++at < std::min(reach, kMaxWay)) {
      Step& step = m_steps[at];
      // Ways to this step come only from earlier ones, which have all been explored, so `last` is
      // final by now.
      step.history = m_steps[at - step.last.length].history;
      step.history.add(step.last);
    }
    // Starts at 1 because explore() has already taken the matcher past the first byte of the item.
    for (uint32_t i = 1; i < good.length; i++) m_matcher.skip();

    uint32_t count = 0;
    if (good.length) m_way[count++] = good;
    // Collected from the end backwards and written in reverse: a literal and then a match of 4,
    // which lead to step 5, are stored as match, literal.
    for (; at; at -= m_steps[at].last.length) m_way[count++] = m_steps[at].last;
    while (count--) {
      write(m_way[count], bytes);
      bytes += m_way[count].length;
    }
  }

  static constexpr uint32_t kSlots = 2 * std::bit_width(kDictionarySize);
  Model m_model{kPreviousBits, kPositionBits, kPhaseBits};
  RangeEncoder m_coder;
  Matcher m_matcher;
  History m_history;
  uint64_t m_position = 0;

  // Starts at the limit so that the first way works out the prices.
  uint32_t m_matchesSincePrices = kMatchesUntilNewPrices;
  uint32_t m_matchLengthPrices[1 << kPhaseBits][kGoodLength], m_repeatLengthPrices[1 << kPhaseBits][kGoodLength];
  uint32_t m_slotPrices[kSlots][4];
  uint32_t m_lowBitPrices[kShortDistances + (1 << kAlignBits)] = {};  // by the distance; for long ones by its last bits
  // The last step explored is kMaxWay - 1, and offers from there go less than kGoodLength ahead.
  Step m_steps[kMaxWay + kGoodLength];
  Item m_way[kMaxWay + 1];
};

}  // namespace

bool lzmaEncodeSource(DataSource& in, _qxOutput& out, _qxIoParams& io, LogBase& log) {
  return std::make_unique<Encoder>()->run(in, out, io, log);
}

}  // namespace tolvane
