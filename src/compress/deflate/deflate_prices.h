// How the highest levels choose among the matches: by the bits that each way through the input costs. What a symbol
// costs follows from how often it is used, so the choice is made again with the prices that come of the last one. One
// thread at a time.
#pragma once
#include <cstdint>

#include "compress/deflate/deflate_blocks.h"
#include "compress/deflate/deflate_matcher.h"

namespace tolvane::deflate {

// The bits that each symbol costs. What does not occur costs as much as what occurs half a time. Where a symbol takes
// two bits or so, it matters that a code has whole ones.
void priceSymbols(const uint32_t* counts, uint32_t n, bool wholeBits, float* prices);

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
  static constexpr uint32_t kPart = 1024;  // tokens; a block can end after each part
  static constexpr uint32_t kMaxBlocks = Candidates::kRoom / kPart + 2;

  struct Block {
    uint32_t end;
    SymbolCounts counts;
    float cost;
  };
  struct Prices {
    Prices(const SymbolCounts& counts, bool wholeBits);
    uint32_t literals[256], lengths[kMaxMatch + 8], distances[kUsedDistances];
  };

  void divide();
  void choosePlain(uint32_t start, uint32_t end, const Prices& prices);
  void chooseAvx2(uint32_t start, uint32_t end, const Prices& prices);
  Candidates::Match chosen(uint32_t i) const;
  void count(uint32_t start, uint32_t end, SymbolCounts& counts) const;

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
  uint32_t m_costs[Candidates::kRoom + 8];  // from a position to the end of its block
  uint16_t m_choices[Candidates::kRoom];    // the length of the match; 1: a literal
};

}  // namespace tolvane::deflate
