/*
 * Counts the UTF-16 units of a text by script and picks a charset from the counts. countScripts
 * looks up each unit in a table of 65536 entries, filled from kRanges, and leaves the counts and
 * their total in the object, where SuggestCharset finds them. A preferred charset is tried first,
 * then plain ASCII is settled, then suggestCodePage makes a guess. canHold tests a candidate by
 * converting the text, and UTF-8 is what remains when the guess fails.
 */
#include "text/unicode_info.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "text/charset.h"
#include "text/encoding_convert.h"

namespace tolvane {

namespace {

constexpr uint8_t kUncounted = 0xFF;  // signs and full-width forms, which belong to no script

struct Range {
  uint16_t first, last;
  uint8_t script;
};

// Later rows replace earlier ones.
constexpr Range kRanges[] = {
    {0x0000, 0x007F, UnicodeInfo::kAscii},
    {0x0080, 0x00FF, UnicodeInfo::kLatin1},
    {0x0100, 0x02FF, UnicodeInfo::kCentralEuropean},
    {0x0152, 0x0153, UnicodeInfo::kLatin1},
    {0x0160, 0x0161, UnicodeInfo::kLatin1},
    {0x0178, 0x0178, UnicodeInfo::kLatin1},
    {0x0192, 0x0192, UnicodeInfo::kLatin1},
    {0x02C6, 0x02C6, UnicodeInfo::kLatin1},
    {0x02DC, 0x02DC, UnicodeInfo::kLatin1},
    {0x0370, 0x03FF, UnicodeInfo::kGreek},
    {0x0400, 0x04FF, UnicodeInfo::kCyrillic},
    {0x0590, 0x05FF, UnicodeInfo::kHebrew},
    {0x0600, 0x06FF, UnicodeInfo::kArabic},
    {0x0900, 0x097F, UnicodeInfo::kDevanagari},
    {0x0980, 0x09FF, UnicodeInfo::kDevanagari + 1},
    {0x0A00, 0x0A7F, UnicodeInfo::kDevanagari + 2},
    {0x0A80, 0x0AFF, UnicodeInfo::kDevanagari + 3},
    {0x0B00, 0x0B7F, UnicodeInfo::kDevanagari + 4},
    {0x0B80, 0x0BFF, UnicodeInfo::kDevanagari + 5},
    {0x0C00, 0x0C7F, UnicodeInfo::kDevanagari + 6},
    {0x0C80, 0x0CFF, UnicodeInfo::kDevanagari + 7},
    {0x0D00, 0x0D7F, UnicodeInfo::kDevanagari + 8},
    {0x0D80, 0x0DFF, UnicodeInfo::kDevanagari + 9},
    {0x0E00, 0x0E7F, UnicodeInfo::kThai},
    {0x0E80, 0x0EFF, UnicodeInfo::kLao},
    {0x0F00, 0x0FFF, UnicodeInfo::kTibetan},
    {0x1000, 0x109F, UnicodeInfo::kMyanmar},
    {0x10A0, 0x10FF, UnicodeInfo::kGeorgian},
    {0x1100, 0x11FF, UnicodeInfo::kKorean},
    {0x1E00, 0x1EFF, UnicodeInfo::kLatinAdditional},
    {0x2013, 0x2014, UnicodeInfo::kLatin1},
    {0x2018, 0x201A, UnicodeInfo::kLatin1},
    {0x201C, 0x201E, UnicodeInfo::kLatin1},
    {0x2020, 0x2022, UnicodeInfo::kLatin1},
    {0x2026, 0x2026, UnicodeInfo::kLatin1},
    {0x2030, 0x2030, UnicodeInfo::kLatin1},
    {0x2039, 0x203A, UnicodeInfo::kLatin1},
    {0x2122, 0x2122, UnicodeInfo::kLatin1},
    {0x25A0, 0x26FF, kUncounted},
    {0x2F00, 0x2FDF, UnicodeInfo::kJapanese},
    {0x3000, 0x303F, kUncounted},
    {0x3040, 0x30FF, UnicodeInfo::kJapanese},
    {0x3200, 0x32FF, kUncounted},
    {0x3400, 0x4DBF, UnicodeInfo::kChinese},
    {0x4E00, 0x9FAF, UnicodeInfo::kChinese},
    {0xAC00, 0xD7AF, UnicodeInfo::kKorean},
    {0xFE20, 0xFE6F, kUncounted},
    {0xFF00, 0xFFEF, kUncounted},
};

const std::array<uint8_t, 65536>& scripts() {
  // Built once, at the first call, even when several threads arrive together. It is never freed,
  // so it stays usable while the program ends.
  static const auto* const table = [] {
    auto* scripts = new std::array<uint8_t, 65536>;
    scripts->fill(UnicodeInfo::kUnknown);
    // Both ends belong to a range, hence the + 1. U+0152 is filled as kCentralEuropean first and
    // as kLatin1 afterwards, so moving rows can change the result.
    for (const Range& range : kRanges) std::fill(&(*scripts)[range.first], &(*scripts)[range.last] + 1, range.script);
    return scripts;
  }();
  return *table;
}

}  // namespace

void UnicodeInfo::countScripts(const uint16_t* units, size_t count) {
  const auto& table = scripts();
  std::fill(std::begin(m_counts), std::end(m_counts), 0);
  m_total = units ? uint32_t(count) : 0;
  for (uint32_t i = 0; i < m_total; i++) {
    // kUncounted lies beyond the end of m_counts and must not become an index. Such a unit still
    // counts in m_total. The halves of a surrogate pair count one by one, as kUnknown.
    if (const uint8_t script = table[units[i]]; script != kUncounted) m_counts[script]++;
  }
}

uint32_t UnicodeInfo::suggestCodePage(LogBase& log) const {
  const uint32_t* const n = m_counts;
  // This includes the uncounted units: ASCII with one U+3000 leaves a rest of 1, matches no script
  // below and ends at UTF-8.
  uint32_t rest = m_total - n[kAscii] - n[kLatin1];
  // This has to come first, because with a rest of 0 the next test would be true as well.
  if (rest == 0) return 28591;
  // Latin-1 letters do not prevent this answer, as the rest leaves them out. Whether the code page
  // has them is for canHold to find out.
  if (rest == n[kCentralEuropean]) return 28592;
  if (log.m_verboseLogging) {
    LogContextExitor context(log, "SuggestCharset");
    const std::pair<const char*, uint32_t> shown[] = {
        {"NumChinese", kChinese}, {"NumJapanese", kJapanese}, {"NumLatin1", kLatin1},
        {"NumGreek", kGreek},     {"NumHebrew", kHebrew},     {"NumArabic", kArabic},
        {"NumThai", kThai},       {"NumCyrillic", kCyrillic}, {"NumCentralEuropean", kCentralEuropean},
        {"NumAscii", kAscii},     {"NumUnknown", kUnknown}};
    for (const auto& [tag, script] : shown) {
      if (n[script]) log.LogDataUint32(tag, n[script]);
    }
  }
  const std::pair<Script, uint32_t> own[] = {{kJapanese, 932}, {kKorean, 949},     {kChinese, 936}, {kHebrew, 28598},
                                             {kArabic, 28596}, {kCyrillic, 28595}, {kGreek, 28597}, {kThai, 874}};
  // Ideographs stand in Japanese and Korean texts too
  const auto present = [n](const auto& script) { return script.first != kChinese && n[script.first] != 0; };
  // Greek with Cyrillic makes two and gives UTF-8, while kana with ideographs make only one.
  if (std::count_if(std::begin(own), std::end(own), present) > 1) return CodePage::utf8;
  // By now the text has something besides ASCII and these letters, and such a mixture goes to
  // UTF-8.
  if (n[kLatin1] || n[kCentralEuropean]) return CodePage::utf8;
  // The order of the list decides for ideographs: with kana they give 932, with Hangul 949, and
  // alone 936.
  for (const auto& [script, codePage] : own) {
    if (n[script]) return codePage;
  }
  return CodePage::utf8;
}

// Converts the whole text and drops the result, as only the success of EncConvert matters. It logs
// to a LogNull of its own, so the caller's log gets nothing from a failed try.
static bool canHold(uint32_t codePage, const DataBuffer& utf8) {
  LogNull log;
  DataBuffer converted;
  return EncodingConvert().EncConvert(CodePage::utf8, codePage, utf8.getData(), utf8.getSize(), converted, log);
}

void UnicodeInfo::SuggestCharset(_qxCharset& out, const char* preferred, const DataBuffer& utf8, LogBase& log) const {
  if (preferred) {
    _qxCharset charset;
    charset.setByName(preferred);
    if (log.m_verboseLogging) {
      log.LogData("preferredCharset", preferred);
      log.LogDataLong("preferredCodePage", charset.getCodePage());
    }
    // A name that leads to code page 0 is passed over, and so is a charset that cannot hold the
    // text. Both cases go on to the suggestion.
    if (charset.getCodePage() != 0 && canHold(uint32_t(charset.getCodePage()), utf8)) {
      out.setByCodePage(charset.getCodePage());
      return;
    }
  }
  // This holds for an empty text too, with 0 on both sides.
  if (m_counts[kAscii] == m_total) {
    out.clear();
    return;
  }
  const uint32_t codePage = suggestCodePage(log);
  // The ranges are coarser than a code page. The bullet U+2022 counts as kLatin1 and leads to
  // 28591, and if the conversion to that fails, UTF-8 is set.
  out.setByCodePage(int32_t(canHold(codePage, utf8) ? codePage : CodePage::utf8));
}

}  // namespace tolvane
