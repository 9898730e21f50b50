// The lengths of a Huffman code for symbols whose frequencies are known. Any thread.
#pragma once
#include <cstdint>

namespace tolvane {

// For 2 to 512 symbols that occur fewer than 2^23 times each; no code gets longer than maxLength (31 at most). Symbols
// that do not occur get 0, except that there are always two codes: decoders insist on a complete code.
void huffmanLengths(const uint32_t* counts, uint32_t numSymbols, uint32_t maxLength, uint8_t* lengths);

}  // namespace tolvane
