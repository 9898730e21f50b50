// How the highest levels choose among the matches: by the bits that each way through the input costs. What a symbol
// costs follows from how often it is used, so the choice is made again with the prices that come of the last one. One
// thread at a time.
#pragma once
#include <cstdint>

#include "compress/deflate/deflate_blocks.h"
#include "compress/deflate/deflate_match_prices.h"
#include "compress/deflate/deflate_matcher.h"

namespace tolvane::deflate {

// Needs no constructor.
class PricedParser {
 public:
  void forget() { m_lastTotal = 0, m_keepsPrices = false; }  // what earlier blocks were like
  // From now on the prices come of the choices alone, which begin with these. Where matches are short, too many of them
  // are worth a thought, and prices that spring from the longest ones lead to choices that keep them as they are.
  void startFrom(const SymbolCounts& choices) { m_lastCounts = choices, m_keepsPrices = true; }
  void foreseeAgain() { m_keepsPrices = false; }
  bool keepsPrices() const { return m_keepsPrices; }
  // Finds the next stretch of input and where blocks should end in it; gives how many bytes it takes.
  uint32_t begin(Matcher& matcher, const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, int level);
  // Adds the tokens of the next block, and gives how many bytes they stand for; 0 behind the last.
  uint32_t parseBlock(TokenRun& run);

 private:
  static constexpr uint32_t kPart = 1024;     // tokens; a block can end after each part
  static constexpr uint32_t kStretch = 1024;  // positions whose short matches are priced at once
  static constexpr uint32_t kMaxBlocks = Candidates::kRoom / kPart + 2;

  struct Block {
    uint32_t end;
    SymbolCounts counts;
    float cost;
  };

  void divide();
  void choosePlain(uint32_t start, uint32_t end);
  void chooseAvx2(uint32_t start, uint32_t end);
  void setPrices(const SymbolCounts& counts);
  void priceShort(uint32_t start, uint32_t n);
  uint32_t cheapestLong(uint32_t i, uint32_t end) const;
  Candidates::Match shortOne(uint32_t i, uint16_t length) const;
  uint32_t chosen(uint32_t i, uint32_t& value, uint32_t& offset) const;
  SymbolCounts count(uint32_t start, uint32_t end) const;
  SymbolCounts foresee(const SymbolCounts& counts) const;

  SymbolCounts m_lastCounts;
  uint32_t m_lastTotal;
  bool m_keepsPrices;
  Candidates m_candidates;
  const uint8_t* m_bytes;
  bool m_cheapBytes;
  int m_passes;
  uint32_t m_numBlocks, m_nextBlock;
  Block m_blocks[kMaxBlocks];
  MatchPrices m_prices;
  uint32_t m_lengthPrices[kMaxMatch + 8];  // each above its length
  int16_t m_shortLengths[kStretch + kLanes];
  uint16_t m_shortPrices[Candidates::kNumShort][kStretch + kLanes];
  uint32_t m_costs[Candidates::kRoom + 8];  // from a position to the end of its block
  uint16_t m_choices[Candidates::kRoom];    // the length of the match; 1: a literal
};

}  // namespace tolvane::deflate
