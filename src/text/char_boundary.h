// Where characters end, in bytes that were cut anywhere. Any thread may call it.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace tolvane {

// How many of the bytes, which begin with a character and without a shift, can be read without those that follow.
size_t sizeOfWholeCharacters(uint32_t codePage, const uint8_t* p, size_t size);

// Whether shifts in the text change what the bytes behind them mean, so that it can only be read from the beginning: in
// ISO-2022 and HZ up to the end, in UTF-7 up to the end of the line.
bool isIso2022(uint32_t codePage);
bool hasShifts(uint32_t codePage);

// The shift with which the bytes begin; 0: with none. What follows it can be cut after each unit, and whoever reads on
// there needs the shift in front again.
size_t sizeOfShift(uint32_t codePage, std::string_view text);
size_t shiftedUnit(uint32_t codePage);

// Whether a character begins at this place of the text. In some charsets the second byte of one can look like a letter.
bool beginsCharacter(uint32_t codePage, const uint8_t* p, size_t size, size_t at);

}  // namespace tolvane
