/*
 * Finds repeats in the input and turns them into tokens or, for levels 8 and 9, into a list of
 * candidates to be priced later. parse passes over periods and noise, links the next stretch of
 * positions through the hash heads, and searches as long as the links reach far enough ahead.
 * findAll follows such links too, or a tree where the bytes have few values, and stores what it
 * finds. Both go by m_linked, the border up to which links exist, so linking has to come before
 * searching. begin comes first for new input.
 */
#include "compress/deflate/deflate_matcher.h"

#include <algorithm>
#include <utility>

#include "compress/deflate/deflate_search.h"
#include "core/bytes/cpu.h"

namespace tolvane::deflate {
namespace {

struct Effort {
  uint32_t depth, lazyDepth;  // candidates for a match, and for a better one behind the next byte
  uint32_t goodLength;        // ends the search
  uint32_t shortReach;        // how far back a match of three bytes may be
  bool looksTwice;            // for a better match also behind the second byte
};
// Indexed by level. The first two rows are empty because parse takes levels from 2 on. Those of 8
// and 9 leave lazyDepth and shortReach at 0, since findAll reads just depth and goodLength.
constexpr Effort kEfforts[] = {{},
                               {},
                               {2, 0, 32, 4096, false},
                               {9, 3, 32, 16384, false},
                               {12, 4, 64, 16384, true},
                               {24, 10, 128, 16384, true},
                               {48, 24, 258, 16384, true},
                               {96, 48, 258, 16384, true},
                               {24, 0, 258, 0, false},
                               {70, 0, 258, 0, false}};
// What the bytes of a match should cost otherwise, in eighths of a bit. Short matches of cheap bytes save little, and
// keep longer ones from beginning within them.
constexpr uint32_t kAmple = 16 * 8;
constexpr uint32_t kMoreCandidates = 3;         // among few values
constexpr uint32_t kTakenWhole[] = {130, 258};  // from this length on, levels 8 and 9 look no further

constexpr uint32_t kLongestByChance = 5;  // a longer match in noise: the noise is over
constexpr uint32_t kManyHashedBytes = Candidates::kFirstLong;
// With few values the tree stands in for findLong, so both must begin at the length where the
// short tables end.
static_assert(MatchTree::kMinLength == Candidates::kFirstLong);
constexpr int kFirstPricedLevel = 8;
// 516 positions, twice the longest match. A search that begins two bytes ahead still reads links
// up to 254 positions further on, and those must exist by then.
constexpr uint32_t kLinksAhead = Matcher::kLookAhead - kManyHashedBytes;
constexpr uint32_t kNowhere = kWindowSize + 1;
constexpr uint32_t kStretch = 8192;  // linked at a time

// Those of a picture of some colours look like each other everywhere, so more of these places are worth a look, and
// levels 8 and 9 have a tree for them. In text both find hardly more.
bool areFewValues(uint32_t bytePrice, bool inText) { return bytePrice <= (inText ? 4 * 8 : 6 * 8); }

uint64_t hashOfMany(const uint8_t* bytes) { return load<uint64_t>(bytes) * 0x9E3779B97F4A7C15; }

}  // namespace

void Matcher::begin(int level) {
  constexpr uint64_t kLastOrigin = 1 << 30;  // heads have 32 bits, and old ones must not come into reach again
  // The heads of earlier input now lie at least kRingSize behind position 0, beyond the window, so
  // no table needs clearing. On zeroed memory the origin becomes 65536, which puts the empty heads
  // out of reach as well.
  m_origin += m_linked + kRingSize;
  m_linked = 0;
  m_rowsAbove = {};
  m_hashedBytes = level < kFirstPricedLevel ? kHashedBytes : kManyHashedBytes;
  m_shortMatches = m_hasFewValues = false;
  m_places.begin();
  m_tree.begin();
  if (m_origin < kLastOrigin) return;
  std::ranges::fill(m_heads, 0);
  std::ranges::fill(m_shortHeads, 0);
  m_origin = kRingSize;
}

void Matcher::bytesMovedDown(uint32_t distance) {
  // A head holds origin plus position. The position of a byte falls by the distance and the origin
  // rises by it, so the sum stays true. The rings are indexed by position modulo kRingSize, which
  // is why the distance has to be a multiple of that.
  m_origin += distance;
  m_linked -= std::min(m_linked, distance);
  m_places.bytesMovedDown(distance);
  m_tree.bytesMovedDown(distance);
}

// Position 100000 moves m_linked up to 67232: the window in front is linked later, and older bytes
// could not be reached anyway. Links that exist are not made again.
void Matcher::skipTo(uint32_t position) { m_linked = std::max(m_linked, position - std::min(position, kWindowSize)); }

// The border is 16 eighths, or two bits a byte: eight such bytes cost 128, which is just kAmple.
bool Matcher::onlyLongMatchesPay(uint32_t bytePrice) { return bytePrice * kManyHashedBytes <= kAmple; }

[[gnu::always_inline]] inline uint32_t& Matcher::head(const uint8_t* bytes) {
  return m_heads[m_hashedBytes == kHashedBytes ? load<uint32_t>(bytes) * kHashFactor >> (32 - kHashBits)
                                               : hashOfMany(bytes) >> (64 - kHashBits)];
}

[[gnu::always_inline]] inline void Matcher::link(const uint8_t* data, uint32_t stop, uint32_t hashedBytes) {
  const auto link = [&](uint32_t* heads, uint16_t* links, auto hash) {
    const auto origin = uint32_t(m_origin);
#pragma GCC unroll 4
    for (size_t p = m_linked; p < stop; p++) {
      uint32_t& head = heads[hash(data + p)];
      const uint32_t here = origin + uint32_t(p);
      // The distance less one is capped at the window, then the one is added again: 100 stays 100,
      // and 65536 becomes 32769, which is nowhere. A distance of 0 would wrap round and be capped
      // too, so no link is 0 and no chain stands still.
      links[p % kRingSize] = uint16_t(std::min(here - head - 1, kWindowSize) + 1);
      head = here;
    }
  };
  // Both widths share m_heads. After a change old heads may lead to unrelated places, which the
  // searches reject by comparing the bytes.
  m_hashedBytes = hashedBytes;
  if (hashedBytes == kHashedBytes)
    link(m_heads, m_links, [](const uint8_t* p) { return load<uint32_t>(p) * kHashFactor >> (32 - kHashBits); });
  else
    link(m_heads, m_links, [](const uint8_t* p) { return hashOfMany(p) >> (64 - kHashBits); });
  if (m_shortMatches)
    link(m_shortHeads, m_shortLinks, [](const uint8_t* p) {
      return load<uint32_t>(p) * (kHashFactor << 8) >> (32 - kShortHashBits);  // shifts the fourth byte out
    });
  m_linked = stop;
}

[[gnu::always_inline]] inline void Matcher::linkUpTo(const uint8_t* data, uint32_t stop,
                                                     const TokenRun::Forecast& forecast) {
  const bool hadShortLinks = std::exchange(m_shortMatches, !isText(data + m_linked, stop - m_linked));
  // The search may still be up to kLinksAhead positions behind m_linked, and those got no short
  // links while the flag was off. The ring holds leftovers of older data there, so they are
  // overwritten.
  if (m_shortMatches && !hadShortLinks)
    for (uint32_t p = m_linked - std::min(m_linked, kLookAhead); p < m_linked; p++)
      m_shortLinks[p % kRingSize] = kNowhere;
  const uint32_t bytePrice = priceOfBytes(data + m_linked, stop - m_linked);
  m_hasFewValues = areFewValues(bytePrice, !m_shortMatches);
  // The chains of many bytes are far shorter. Lettering on much white has cheap bytes, but those between the matches
  // are not.
  const bool onlyLong = onlyLongMatchesPay(std::max(bytePrice, forecast.literalPrice));
  link(data, stop, onlyLong ? kManyHashedBytes : kHashedBytes);
}

// The heads do not lead to positions that were passed over, so those need no links.
uint32_t Matcher::passOver(const uint8_t* noise, const uint8_t* data, uint32_t position, uint32_t stop, TokenRun& run) {
  // Of the bytes taken here only the last kMaxMatch are still linked, so that later searches can
  // find matches that begin near the end of the period.
  if (const uint32_t behind = takePeriod(data, position, stop, run); behind != position) {
    m_linked = std::max(m_linked, behind - kMaxMatch);
    return behind;
  }
  if (!noise) return position;
  const auto lastAt = [&](uint32_t p) {
    return p < m_linked ? m_links[p % kRingSize] : uint32_t(m_origin) + p - head(data + p);
  };
  // Makes a position findable without linking it backwards, so a chain that arrives here ends.
  // Linked positions are left alone, as their heads may stand further on and must not go back.
  const auto enter = [&](uint32_t p) {
    if (p < m_linked) return;
    m_links[p % kRingSize] = kNowhere;
    head(data + p) = uint32_t(m_origin) + p;
  };
  position = takeNoise(noise, data, position, stop, run, lastAt, enter);
  m_linked = std::max(m_linked, position);
  return position;
}

// One call of Matcher::parse.
class Parser {
 public:
  Parser(Matcher& matcher, const uint8_t* data, uint32_t end, Effort effort)
      : m_matcher(matcher), m_data(data), m_end(end), m_effort(effort) {}

  uint32_t parsePlain(uint32_t position, uint32_t stop, TokenRun& run) const { return parse(position, stop, run); }
  // The same parse, inlined into a function where the compiler may use these instructions. Call it
  // only after cpuHas has confirmed them.
  __attribute__((target("avx2,bmi,bmi2,lzcnt"))) uint32_t parseAvx2(uint32_t position, uint32_t stop,
                                                                    TokenRun& run) const {
    return parse(position, stop, run);
  }

  void findAllPlain(uint32_t position, uint32_t stop, uint32_t takenWhole, Candidates& found) const {
    findAll(position, stop, takenWhole, found);
  }
  __attribute__((target("avx2,bmi,bmi2,lzcnt"))) void findAllAvx2(uint32_t position, uint32_t stop, uint32_t takenWhole,
                                                                  Candidates& found) const {
    findAll(position, stop, takenWhole, found);
  }

 private:
  struct Match {
    uint32_t length, distance;  // no distance: none
    int gain;                   // in eighths of a bit
  };

  [[gnu::always_inline]] uint32_t link(uint32_t position) const { return m_matcher.m_links[uint16_t(position)]; }

  // What a match saves when the bytes would cost so much otherwise.
  [[gnu::always_inline]] static int gainOf(uint32_t length, uint32_t distance, uint32_t bytePrice) {
    // Each binary digit of the distance is charged as one bit: 10 bytes at 40 from 100 back give
    // 400 - 8 * 7 = 344. The distance must not be 0, for which __builtin_clz is undefined.
    return int(length * bytePrice) - 8 * int(32 - __builtin_clz(distance));
  }

  // Of the matches that are longer than toBeat, which is 3 at least, the one that saves most.
  [[gnu::always_inline]] Match search(uint32_t position, uint32_t toBeat, int gainToBeat, uint32_t depth,
                                      uint32_t bytePrice, uint32_t hashedBytes) const {
    const uint8_t* const here = m_data + position;
    const uint32_t limit = std::min(kMaxMatch, m_end - position), reach = std::min(kWindowSize, position);
    // Among few values much is long, and what is longer still pays.
    const uint32_t good = m_matcher.m_hasFewValues ? limit : std::min(m_effort.goodLength, limit);
    const uint32_t head = load<uint32_t>(here);
    Match best{toBeat, 0, gainToBeat};
    for (uint32_t longest = toBeat; longest < good;) {
      // Every longer match contains the hashed bytes that end at index longest. With four of them
      // and longest at 10 these are bytes 7 to 10, so their chain is followed. toBeat must be
      // hashedBytes - 1 at least, or the offset would fall below 0.
      const uint32_t offset = longest + 1 - hashedBytes, tail = load<uint32_t>(here + offset);
      for (uint32_t distance = link(position + offset);; distance += link(position + offset - distance)) {
        // The depth is used up across all chains of one search and does not start afresh with a
        // longer match.
        if (distance > reach || depth-- == 0) return best;
        const uint8_t* const there = here - distance;
        if ((load<uint32_t>(there + offset) ^ tail) | (load<uint32_t>(there) ^ head)) continue;
        if (const uint32_t length = commonLength(here, there, 0, limit); length > longest) {
          // The length to beat grows even if the gain does not. At a price of 8, 17 bytes from 100
          // back save 136 - 56 = 80, but 18 bytes from 1000 back only 144 - 80 = 64: the former
          // stays best, and the search goes on from 18.
          longest = length;
          if (const int gain = gainOf(length, distance, bytePrice); gain > best.gain) best = {length, distance, gain};
          break;
        }
      }
    }
    return best;
  }

  [[gnu::always_inline]] Match shortMatch(uint32_t position, uint32_t bytePrice) const {
    const uint32_t distance = m_matcher.m_shortLinks[uint16_t(position)];
    // Read before the distance is checked. It may be kNowhere, which is why more than a window
    // must be readable in front of the input.
    const uint32_t difference = load<uint32_t>(m_data + position) ^ load<uint32_t>(m_data + position - distance);
    const bool found = (difference << 8 == 0) & (distance <= m_effort.shortReach) & (m_end - position >= kMinMatch);
    return {kMinMatch, found ? distance : 0, gainOf(kMinMatch, distance, bytePrice)};
  }

  // Takes the place in a row above if more bytes are the same there.
  [[gnu::always_inline]] void lookAbove(uint32_t position, Match& match, uint32_t bytePrice) const {
    constexpr uint32_t kShortest = 8;
    const uint32_t limit = std::min(kMaxMatch, m_end - position);
    for (const uint32_t distance : m_matcher.m_rowsAbove.distances) {
      if (!distance) return;
      const uint32_t length = commonLength(m_data + position, m_data + position - distance, 0, limit);
      if (length > (match.distance ? match.length : kShortest) + RowsAbove::kWorthIt)
        match = {length, distance, gainOf(length, distance, bytePrice)};
    }
  }

  // Where little repeats, links come from hashes that are equal by chance, and following them is all wrong guesses of
  // the processor.
  [[gnu::always_inline]] bool repeatsLastCandidate(uint32_t position, bool maybeShort) const {
    const auto difference = [&](uint32_t distance) {
      return load<uint32_t>(m_data + position) ^ load<uint32_t>(m_data + position - distance);
    };
    // Only the nearest place of each chain is tried. If it fails, parseLinked writes a literal and
    // forgoes what deeper candidates might offer.
    return difference(link(position)) == 0 ||
           (maybeShort && difference(m_matcher.m_shortLinks[uint16_t(position)]) << 8 == 0);
  }

  [[gnu::always_inline]] bool repeatsManyBytes(uint32_t position) const {
    return load<uint64_t>(m_data + position) == load<uint64_t>(m_data + position - link(position));
  }

  [[gnu::always_inline]] Candidates::Match* findLong(uint32_t position, Candidates::Match* const first) const {
    const uint8_t* const here = m_data + position;
    const uint32_t limit = std::min(kMaxMatch, m_end - position), reach = std::min(kWindowSize, position);
    const uint32_t good = std::min(m_effort.goodLength, limit), head = load<uint32_t>(here);
    Candidates::Match* next = first;
    uint32_t longest = kManyHashedBytes - 1, depth = m_effort.depth;
    while (longest < good) {
      const uint32_t offset = longest + 1 - kManyHashedBytes;
      const auto tail = load<uint64_t>(here + offset);
      for (uint32_t distance = link(position + offset);; distance += link(position + offset - distance)) {
        if (distance > reach || depth-- == 0) return next;
        const uint8_t* const there = here - distance;
        if (load<uint64_t>(there + offset) != tail || load<uint32_t>(there) != head) continue;
        if (const uint32_t length = commonLength(here, there, 0, limit); length > longest) {
          // A longer match that is no farther away replaces the one before it. Offsets therefore
          // rise with the lengths, and the first match that is long enough is the nearest.
          if (next != first && next[-1].offset >= distance - 1) next--;
          *next++ = {uint16_t(length), uint16_t(distance - 1)};
          longest = length;
          break;
        }
      }
    }
    return next;
  }

  // From position i of the candidates on, as many as have been looked up at once; gives the first one behind them.
  [[gnu::always_inline]] uint32_t findShort(uint32_t position, uint32_t hashable, uint32_t i, Candidates& found) const {
    constexpr uint32_t kTables = Candidates::kNumShort;
    LastPlaces& places = m_matcher.m_places;
    uint32_t from = places.indexOf(position);
    if (from == LastPlaces::kStretch) {
      places.lookUp<false, 3, 4, 5, 6, 7>(m_data, position, std::min(hashable - position, LastPlaces::kStretch), m_end);
      from = 0;
    }
    const uint32_t n = std::min(places.numFound() - from, Candidates::kRoom - i);
    for (uint32_t k = 0; k < n; k += kLanes) {
      Lanes offsets[kTables], length{}, offset{};
#pragma GCC unroll 8
      for (uint32_t t = 0; t < kTables; t++) {  // a place of more bytes is one of fewer, too
        const auto numBytes = int16_t(kMinMatch + t);
        // A table is asked only where the place at hand is too short for it. If the nearest place
        // of three bytes matches five, it serves for four and five as well, and the table of six
        // is the next to be asked.
        const Lanes isShorter = length < numBytes;
        length = isShorter ? *lanes(places.found[t].lengths + from + k) : length;
        offset = isShorter ? *lanes(places.found[t].offsets + from + k) : offset;
        offsets[t] = length < numBytes ? Lanes{} + Candidates::kNone : offset;
      }
      Lanes longest{};
#pragma GCC unroll 8
      for (uint32_t t = kTables; t-- > 0;) {
        // Going down from seven bytes, a gap is filled with the place of the next longer length,
        // which has these bytes too. The first length with a place becomes longestShort, and 0
        // means none.
        if (t + 1 < kTables) offsets[t] = offsets[t] < 0 ? offsets[t + 1] : offsets[t];
        longest = (longest == 0) & (offsets[t] >= 0) ? Lanes{} + int16_t(kMinMatch + t) : longest;
        *lanes(found.shortOffsets[t] + i + k) = offsets[t];
      }
      *lanes(found.longestShort + i + k) = longest;
    }
    return i + n;
  }

  // A long match is taken whole, so no long ones are looked for within it.
  [[gnu::always_inline]] void findAll(uint32_t position, uint32_t stop, uint32_t takenWhole, Candidates& found) const {
    // Unless the input ends at stop, the last eight positions before the end stay unlinked for
    // now, because their hashes would take in bytes that are not there yet.
    const uint32_t hashable = stop == m_end ? m_end : m_end - kManyHashedBytes;
    const uint32_t start = position;
    uint32_t shortUntil = 0;
    const bool inTree = m_matcher.m_hasFewValues;
    MatchTree& tree = m_matcher.m_tree;
    if (inTree) tree.enterWindow(m_data, position, m_end);
    // Room is checked only between positions. The kMaxMatch entries behind full take what findLong
    // can add for one of them: at most one match for each length from 8 to 258.
    Candidates::Match *next = found.matches, *const full = next + Candidates::kMaxMatches;
    for (uint32_t skipped = 0; skipped || (position < stop && next < full); position++) {
      const uint32_t i = position - start;
      found.first[i] = uint32_t(next - found.matches);
      if (i == shortUntil) shortUntil = findShort(position, hashable, i, found);
      Candidates::Match* const first = next;
      // The tree is given the positions within a match taken whole, too, so that it has no gaps,
      // but their matches are dropped.
      if (inTree)
        tree.enter(m_data, position, m_end, [&](uint32_t length, uint32_t distance) {
          if (!skipped) *next++ = {uint16_t(length), uint16_t(distance - 1)};
        });
      if (skipped) {
        skipped--;
        continue;
      }
      if (!inTree) {
        const uint32_t& linked = m_matcher.m_linked;
        if (linked < hashable && linked <= position + kLinksAhead)
          m_matcher.link(m_data, std::min(hashable, position + kStretch), kManyHashedBytes);
        // Eight equal bytes should show as seven in the tables or at the first link. Without
        // either sign the chain is not followed.
        if ((found.longestShort[i] < int16_t(Candidates::kFirstLong - 1)) & !repeatsManyBytes(position)) continue;
        next = findLong(position, first);
      }
      // After a match of 200 bytes at level 8, the next 199 positions get no long candidates, even
      // beyond stop.
      if (next != first && next[-1].length >= takenWhole) skipped = next[-1].length - 1u;
    }
    found.count = position - start;
    found.first[found.count] = uint32_t(next - found.matches);
  }

  [[gnu::always_inline]] uint32_t parse(uint32_t position, uint32_t stop, TokenRun& result) const {
    const uint32_t hashable = stop == m_end ? m_end : m_end - kManyHashedBytes;
    TokenRun run = result;
    while (position < stop && !run.isFull()) {
      const uint32_t& linked = m_matcher.m_linked;
      if (linked < hashable && linked <= position + kLinksAhead) {
        // Noise and periods are tried only when new links are due. If bytes were taken, the
        // conditions are checked again before anything is linked.
        const uint32_t start = std::exchange(
            position, m_matcher.passOver(run.noiseBefore(m_data + position), m_data, position, stop, run));
        if (position != start) continue;
        m_matcher.linkUpTo(m_data, std::min(hashable, position + kStretch), run.forecast);
      }
      // Ends kLinksAhead short of m_linked, so that the links ahead which a search reads have been
      // made. After linkUpTo this border lies beyond position, so the loop advances.
      position = parseLinked(position, linked >= hashable ? stop : std::min(stop, linked - kLinksAhead), run);
    }
    result = run;
    return position;
  }

  [[gnu::always_inline]] uint32_t parseLinked(uint32_t position, uint32_t stop, TokenRun& run) const {
    constexpr uint32_t kDearBytes = 5 * 8;  // matches of three bytes pay from here on
    constexpr int kWorthAMatch = 40, kWorthALiteral = 24, kWorthTwoLiterals = 64;
    const uint32_t bytePrice = run.forecast.literalPrice;
    const uint32_t hashedBytes = m_matcher.m_hashedBytes;
    // With four hashed bytes this is 3 at a price of 40, so matches need four bytes, and 16 at a
    // price of 8. The inner maximum avoids dividing by 0.
    const uint32_t toBeat = std::max(kAmple / std::max(bytePrice, 1u), hashedBytes - 1);
    const uint32_t more = m_matcher.m_hasFewValues ? kMoreCandidates : 1;
    const uint32_t depth = m_effort.depth * more, lazyDepth = m_effort.lazyDepth * more;
    const bool looksTwice = m_effort.looksTwice && bytePrice < kDearBytes;
    const bool shortMatches = m_matcher.m_shortMatches && bytePrice >= kDearBytes;
    while (position < stop && !run.isFull()) {
      const bool isNoise = run.forecast.isNoise;
      if ((isNoise || shortMatches) && !repeatsLastCandidate(position, shortMatches && !isNoise)) {
        run.addLiteral(m_data[position++]);
        continue;
      }
      Match match = search(position, toBeat, kWorthAMatch, depth, bytePrice, hashedBytes);
      if (!match.distance && shortMatches) match = shortMatch(position, bytePrice);
      if (m_matcher.m_hasFewValues) lookAbove(position, match, bytePrice);
      // search has applied this limit itself, but shortMatch and lookAbove have not. At 40 a byte,
      // three bytes from 1023 back save 120 - 80 = 40 and stay; from 1024 back they save 32 and
      // go.
      if (match.gain < kWorthAMatch) match.distance = 0;
      if (!match.distance) {
        run.addLiteral(m_data[position++]);
        continue;
      }
      while (lazyDepth) {
        // The later match need not be longer, but must gain more by worth, which makes up for the
        // literals in front of it. The present match has three bytes at least, so position + 2 is
        // still within the input.
        const auto searchLater = [&](uint32_t ahead, int worth) __attribute__((always_inline)) {
          return search(position + ahead, std::max(match.length, hashedBytes) - 1, match.gain + worth, lazyDepth,
                        bytePrice, hashedBytes);
        };
        Match later = searchLater(1, kWorthALiteral);
        if (!later.distance) {
          if (!looksTwice) break;
          later = searchLater(2, kWorthTwoLiterals);
          if (!later.distance) break;
          // Two bytes are passed by: one here and one below.
          run.addLiteral(m_data[position++]);
        }
        run.addLiteral(m_data[position++]);
        match = later;
      }
      if (match.length > kLongestByChance) run.forecast.isNoise = false;
      m_matcher.m_rowsAbove.sawMatch(match.length, match.distance);
      run.addMatch(match.length, match.distance);
      position += match.length;
    }
    return position;
  }

  Matcher& m_matcher;
  const uint8_t* const m_data;
  const uint32_t m_end;
  const Effort m_effort;
};

uint32_t Matcher::parse(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, int level, TokenRun& run) {
  const Parser parser(*this, data, end, kEfforts[level]);
  return cpuHas(kCpuAvx2 | kCpuBmi2) ? parser.parseAvx2(position, stop, run) : parser.parsePlain(position, stop, run);
}

void Matcher::findAll(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, int level,
                      Candidates& found) {
  const uint32_t n = stop - position;
  m_hasFewValues = areFewValues(priceOfBytes(data + position, n), isText(data + position, n));
  const Parser parser(*this, data, end, kEfforts[level]);
  cpuHas(kCpuAvx2 | kCpuBmi2) ? parser.findAllAvx2(position, stop, kTakenWhole[level - 8], found)
                              : parser.findAllPlain(position, stop, kTakenWhole[level - 8], found);
}

}  // namespace tolvane::deflate
