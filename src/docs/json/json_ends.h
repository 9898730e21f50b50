// Finds where the names and values in JSON text end, 64 bytes at a time, well ahead of the parser that wants to know.
// One thread at a time may use an object.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

// An end is the first byte behind a closing quote or a literal. Only whole blocks of 64 bytes are read, and none from
// the first one on in which a literal runs into a quote or an opening bracket: whoever reads the rest does without.
class JsonEnds {
 public:
  // The text begins outside of strings and literals. Without AVX2 there are no ends at all.
  JsonEnds(const char* text, size_t size);

  // Ends that were found and not yet taken, as distances from the text's start.
  struct Known {
    const uint32_t *next, *last;
    bool has(uint32_t count) const { return last - next >= ptrdiff_t(count); }
  };
  // Looks on until there are so many, at most 64, or the text has no more. What was known moves.
  Known findMore(Known known, uint32_t wanted);

 private:
  struct Marks {
    uint64_t closers;  // commas, closing brackets and white space, which end a literal
    uint64_t openers;  // opening brackets and colons
  };
  // What goes on from one block into the next.
  struct State {
    bool isWithinString(uint64_t quotes, uint64_t backslashes);  // all of a block
    uint64_t unescaped(uint64_t quotes, uint64_t backslashes);
    bool findEnds(const Marks& marks, uint64_t quotes, uint64_t inStrings, uint64_t& ends);

    uint32_t at = 0;        // the next block
    uint64_t inString = 0;  // all bits set, or none
    uint64_t escaped = 0;   // bit 0, as the next two
    uint64_t behindQuote = 0;
    uint64_t inLiteral = 0;
  };
  static constexpr uint32_t kBlock = 64, kBlocksAtOnce = 64, kSpare = 32;

  uint32_t* readAvx2(uint32_t* to);
  uint32_t* readAvx512(uint32_t* to);

  const char* const m_text;
  const uint32_t m_size;  // of the whole blocks
  State m_state;
  uint32_t* (JsonEnds::*m_read)(uint32_t* to) = nullptr;
  uint32_t m_ends[kBlock + kBlocksAtOnce * kBlock / 2 + kSpare];
};

}  // namespace tolvane
