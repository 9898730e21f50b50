// The character tables of the code pages. A table is made when it is first asked for, by whichever thread, and stays
// for the life of the process.
#pragma once
#include <cstdint>

namespace tolvane {

struct CodePageTable {
  bool ascii;      // bytes below 0x80 are ASCII
  bool multiByte;  // a code is one byte, or a lead and a trail byte (lead * 256 + trail); only with ascii
  // From code to UTF-16 unit, 0 for none. A page of single bytes has only 256 codes.
  const uint16_t* decode;
  // The same as UTF-8: up to three bytes from the lowest on, and their number in the highest. Code 0 has no byte.
  const uint32_t* utf8;
  // From UTF-16 unit to the bytes of its code, the first one lowest; 0 for none.
  const uint16_t* encode;
  bool latin1 = false;    // every code is its own unit, but for 0x80 to 0x9F
  bool isLead[256] = {};  // the byte is the first of some pair
};

// Null for a code page that has no table, and when memory runs out.
const CodePageTable* codePageTable(uint32_t codePage);

// What the seven-bit encodings for Japanese (50220) and Korean (50225) can hold, as codes of 932 and 949. For encoding
// only.
const CodePageTable* sevenBitTable(uint32_t codePage);

}  // namespace tolvane
