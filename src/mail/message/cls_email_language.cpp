// The language of an e-mail, as far as its charset and its letters tell.
#include <algorithm>
#include <string>

#include "core/log/log_base.h"
#include "docs/html/html_help.h"
#include "mail/message/cls_email.h"
#include "text/encoding_convert.h"
#include "text/unicode_info.h"

namespace tolvane {

namespace {

using Scripts = UnicodeInfo;

// A charset that is made for one language. It counts when the text has letters of that, or whatever the text.
struct Charset {
  const char* pattern;
  const char* language;
  // A row without a script keeps -1, and then the charset alone settles the language.
  int script = -1;
};
// detectLanguage takes the first row that matches and whose script condition holds; a row that
// matches but fails its condition doesn't end the search. The patterns are in lower case with
// hyphens, because get_Language brings the name into that form: "KS_C_5601-1987" arrives as
// "ks-c-5601-1987" and matches "ks-c*".
constexpr Charset kCharsets[] = {
    {"windows-1254", "turkish"},
    {"iso-8859-9", "turkish"},
    {"windows-1257", "baltic"},
    {"iso-8859-4", "baltic"},
    {"windows-1258", "vietnamese"},
    {"windows-1251", "russian", Scripts::kCyrillic},
    {"iso-8859-5", "russian", Scripts::kCyrillic},
    {"koi*", "russian", Scripts::kCyrillic},
    {"windows-1253", "greek", Scripts::kGreek},
    {"iso-8859-7", "greek", Scripts::kGreek},
    {"windows-1255", "hebrew", Scripts::kHebrew},
    {"iso-8859-8", "hebrew", Scripts::kHebrew},
    {"windows-1256", "arabic", Scripts::kArabic},
    {"iso-8859-6", "arabic", Scripts::kArabic},
    {"windows-874", "thai", Scripts::kThai},
    {"*jis", "japanese", Scripts::kJapanese},
    {"*jp", "japanese", Scripts::kJapanese},
    {"ks-c*", "korean", Scripts::kKorean},
    {"*-kr", "korean", Scripts::kKorean},
    {"big5", "chinese", Scripts::kChinese},
    {"gb*", "chinese", Scripts::kChinese},
    {"*-cn", "chinese", Scripts::kChinese},
};

struct Letters {
  uint32_t script;
  const char* language;
};
// The order decides when two scripts pass the same threshold in languageOf: the upper row wins.
constexpr Letters kCommon[] = {
    {Scripts::kLatinAdditional, "vietnamese"},
    {Scripts::kCyrillic, "russian"},
    {Scripts::kCentralEuropean, "central"},
    {Scripts::kJapanese, "japanese"},
    {Scripts::kArabic, "arabic"},
    {Scripts::kHebrew, "hebrew"},
    {Scripts::kGreek, "greek"},
    {Scripts::kKorean, "korean"},
    {Scripts::kThai, "thai"},
    {Scripts::kChinese, "chinese"},
};
// Entry i names the script with the number kDevanagari + i, so a name put in or moved here shifts
// the meaning of those behind it.
constexpr const char* kIndian[] = {"devanagari", "bengali",   "gurmukhi", "gujarati", "oriya",   "tamil",   "teluga",
                                   "kannada",    "malayalam", "sinhala",  "lao",      "tibetan", "myanmar", "georgian"};

void count(std::string_view text, Scripts& scripts) {
  LogNull quiet;
  DataBuffer units;
  EncodingConvert().EncConvert(CodePage::utf8, CodePage::utf16le, text.data(), text.size(), units, quiet).anyway();
  // The buffer's size is in bytes, and each UTF-16 unit takes two.
  scripts.countScripts(reinterpret_cast<const uint16_t*>(units.getData()), units.getSize() / 2);
}

// The script with clearly more letters than the others wins; null when there are only Latin ones.
const char* languageOf(const Scripts& scripts, int highest, int step, uint32_t vietnamese) {
  // With step 1, 3 Cyrillic and 5 Greek letters give "greek", since 5 alone passes threshold 4.
  // With step 10, body counts of 12 and 18 both pass first at 10, and the row order decides.
  for (int threshold = highest; threshold >= 0; threshold -= step) {
    for (const Letters& letters : kCommon) {
      if (scripts.getCount(letters.script) <= uint32_t(threshold)) continue;
      // A text that passes as Central European is still Vietnamese if it has enough letters of
      // kLatinAdditional. In a body with 40 Central European letters and 11 of those, threshold 30
      // picks the row, and 11 >= 11 turns it into "vietnamese".
      const bool isVietnamese =
          letters.script == Scripts::kCentralEuropean && scripts.getCount(Scripts::kLatinAdditional) >= vietnamese;
      return isVietnamese ? "vietnamese" : letters.language;
    }
  }
  // Here one letter is enough. The last threshold above is 0, so this is reached only if no script
  // of kCommon has a letter; that needs a highest threshold that is a multiple of the step.
  for (uint32_t i = 0; i < std::size(kIndian); ++i) {
    if (scripts.getCount(Scripts::kDevanagari + i) > 0) return kIndian[i];
  }
  return nullptr;
}

const char* detectLanguage(const StringBuffer& charset, const Scripts& subject, const Scripts& body) {
  constexpr uint32_t kCentral = Scripts::kCentralEuropean;
  const bool isCentral = charset.equals("windows-1250") || charset.equals("iso-8859-2");
  // One such letter in the subject or the body is enough. Without it the charset proves nothing,
  // and the letters decide below.
  if (isCentral && (subject.getCount(kCentral) > 0 || body.getCount(kCentral) > 0)) return "central";
  for (const Charset& row : kCharsets) {
    if (!charset.matchesWildcard(row.pattern, true)) continue;
    const uint32_t script = uint32_t(row.script);
    // The test for -1 has to come first, as it keeps that value from being used as a script
    // number. In the body, 30 letters of the script against 50 Latin ones are enough (60 > 50), 20
    // are not (40 < 50).
    if (row.script < 0 || subject.getCount(script) > 0 || 2 * body.getCount(script) > body.getCount(Scripts::kLatin1)) {
      return row.language;
    }
  }
  if (const char* const language = languageOf(subject, 25, 1, 2)) return language;
  if (const char* const language = languageOf(body, 250, 10, 11)) return language;
  return "latin1";
}

}  // namespace

void ClsEmail::get_Language(XString& out) {
  // Set beforehand, so that this answer stays if the code below doesn't get to run.
  out.setFromUtf8("unknown");
  runQuietly("Language", [&](Email2& email, LogBase& log) {
    StringBuffer charset(email.common().m_charset.getName());
    charset.toLowerCase();
    charset.replaceChar('_', '-');
    log.LogDataSb("charset", charset);
    // These charsets end the matter before any body is read, whatever letters the e-mail has.
    for (const char* const latin : {"windows-1252", "iso-8859-1", "us-ascii"}) {
      if (charset.equals(latin)) return out.setFromUtf8("latin1");
    }
    StringBuffer text, html;
    email.getPlainTextBody(text, log);
    email.getHtmlBody(html, log);
    // Without this the markup would be counted as if it were text.
    _qxHtmlHelp::stripTags(html);
    Scripts subject, body;
    count(std::string(email.getSubject()), subject);
    count(std::string(text.view()).append(html.view()), body);
    return out.setFromUtf8(detectLanguage(charset, subject, body));
  });
}

}  // namespace tolvane
