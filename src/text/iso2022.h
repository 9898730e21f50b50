// The seven-bit encodings of Japanese, Korean and Chinese mail, as byte transformations of Shift_JIS (932), EUC-KR (949)
// and GB 2312 (936).
// Every call starts in ASCII. Output is appended. Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

class DataBuffer;

class Japanese {
 public:
  static void iso2022JpToShiftJis(const void* data, size_t size, DataBuffer& out);
  // False when something has no form in ISO-2022-JP, such as user-defined characters: it is left out.
  static bool shiftJisToIso2022Jp(const void* data, size_t size, DataBuffer& out);

  // The full-width code of the katakana byte A1 to DF at p. A voice mark behind it is taken in where there is such a
  // character, and `absorbed` is then 1.
  static uint16_t halfWidthToFullWidth(const uint8_t* p, const uint8_t* end, int& absorbed);
};

class Korean {
 public:
  static void iso2022KrToEucKr(const void* data, size_t size, DataBuffer& out);
  static bool eucKrToIso2022Kr(const void* data, size_t size, DataBuffer& out);  // false as above
};

// HZ: "~{" and "~}" around what isn't ASCII, and "~~" for "~".
class Chinese {
 public:
  static void hzToGb2312(const void* data, size_t size, DataBuffer& out);
  static bool gb2312ToHz(const void* data, size_t size, DataBuffer& out);  // false as above
};

}  // namespace tolvane
