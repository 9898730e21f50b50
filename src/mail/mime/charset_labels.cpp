#include "mail/mime/charset_labels.h"

#include <algorithm>

#include "core/bytes/data_buffer.h"
#include "core/string/text_view.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"

namespace tolvane {

namespace {

constexpr uint32_t kLatin1 = 28591, kLastIso8859 = 28605;
constexpr uint32_t kThai = 874, kShiftJis = 932, kGb2312 = 936, kKorean = 949, kBig5 = 950;

bool hasControls(std::string_view bytes) {
  return std::ranges::any_of(bytes, [](char c) { return uint8_t(c) >= 0x80 && uint8_t(c) < 0xA0; });
}

bool isJapanese(uint32_t codePage) {
  return codePage == kShiftJis || codePage == 20932 || codePage == 51932 || (codePage >= 50220 && codePage <= 50222);
}

// Whether the code of two bytes is not in the standard that the code page is named after.
bool isAddition(uint32_t codePage, uint32_t code) {
  const auto isWithin = [code](uint32_t first, uint32_t last) { return code >= first && code <= last; };
  const bool hasLowByte = code < 0xA1A1 || (code & 0xFF) < 0xA1;
  switch (codePage) {
    case kShiftJis:
      return isWithin(0x8540, 0x889E) || code > 0xEAA4;
    case kGb2312:
      return hasLowByte || isWithin(0xA2A1, 0xA2AA) || isWithin(0xA6E0, 0xA6F5) || isWithin(0xA8BB, 0xA8C0) ||
             isWithin(0xAAA1, 0xAFFE) || code > 0xF7FE;
    case kKorean:
      return hasLowByte || isWithin(0xA2E6, 0xA2E7);
    default:
      return isWithin(0xA3C0, 0xA3E1) || code > 0xF9D5;
  }
}

bool hasAdditions(uint32_t codePage, std::string_view bytes) {
  for (size_t i = 0; i < bytes.size(); ++i) {
    const uint8_t lead = uint8_t(bytes[i]);
    if (lead < 0x80 || (codePage == kShiftJis && lead >= 0xA0 && lead < 0xE0)) continue;
    const uint8_t trail = ++i < bytes.size() ? uint8_t(bytes[i]) : 0;
    if (isAddition(codePage, uint32_t{lead} << 8 | trail)) return true;
  }
  return false;
}

}  // namespace

bool isFalselyUtf8(std::string_view bytes) {
  if (isValidUtf8(bytes.data(), bytes.size(), uint32_t(bytes.size()))) return false;
  for (size_t i = 0; i < bytes.size(); ++i) {
    const uint8_t first = uint8_t(bytes[i]);
    const size_t length = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
    if (first < 0xC2 || length > bytes.size() - i) continue;
    if (isLegalUtf8(reinterpret_cast<const uint8_t*>(bytes.data()) + i, int(length))) return false;
  }
  return true;
}

uint32_t labelFor(uint32_t codePage, std::string_view bytes) {
  constexpr uint32_t kWindowsLatin1 = 1252;
  return codePage == kLatin1 && hasControls(bytes) ? kWindowsLatin1 : codePage;
}

const char* labelOf(uint32_t codePage, const char* name) {
  switch (codePage) {
    case kThai:
      return "tis-620";
    case CodePage::utf16le:
      return "utf-16le";
    case CodePage::utf16be:
      return "utf-16be";
  }
  return name;
}

bool convertForMail(std::string_view utf8, uint32_t& codePage, DataBuffer& out, LogBase& log) {
  const auto convert = [&log](uint32_t from, uint32_t to, std::string_view text, DataBuffer& converted) {
    return EncodingConvert().EncConvert(from, to, text.data(), text.size(), converted, log);
  };
  if (!convert(CodePage::utf8, codePage, utf8, out)) return false;
  codePage = labelFor(codePage, out.view());
  const bool hasNoControls = codePage == kThai || (codePage > kLatin1 && codePage <= kLastIso8859);
  if (hasNoControls && hasControls(out.view())) return false;
  if (isJapanese(codePage)) {  // all its forms hold the same characters
    DataBuffer shiftJis;
    if (!convert(CodePage::utf8, kShiftJis, utf8, shiftJis) || hasAdditions(kShiftJis, shiftJis.view())) return false;
  } else if (codePage == kGb2312 || codePage == kKorean || codePage == kBig5) {
    if (hasAdditions(codePage, out.view())) return false;
  }
  // Some characters were only replaced by similar ones, such as the sign of the yen by a backslash.
  DataBuffer back;
  return convert(codePage, CodePage::utf8, out.view(), back) && back.view() == withoutUtf8Mark(utf8);
}

}  // namespace tolvane
