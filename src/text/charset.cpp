/*
 * Translates between charset names and code pages, and keeps a chosen charset with its byte order
 * mark preference. The rows give each code page its preferred name and its aliases, from which a
 * sorted list is built at compile time. A name is normalised first and then looked up there, while
 * the way back searches the rows themselves. 0 stands for an unknown name or for no charset.
 */
#include "text/charset.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <string>
#include <string_view>

#include "core/string/text_view.h"
#include "platform/system.h"
#include "text/encoding_mode.h"

namespace tolvane {

namespace {

struct Row {
  int32_t codePage;
  const char* preferred;
  std::string_view names;
};
// Must be in ascending order of code page, because preferredName does a binary search. Names are
// found only if they are written as normalised() leaves them.
constexpr Row kRows[] = {
#include "text/charset_names.inc"
};

struct Name {
  std::string_view name;
  int32_t codePage;
};

constexpr size_t countNames() {
  size_t count = 0;
  for (const Row& row : kRows) {
    if (!row.names.empty()) count += size_t(std::count(row.names.begin(), row.names.end(), '|')) + 1;
  }
  return count;
}

constexpr auto kNames = [] {
  std::array<Name, countNames()> all{};
  size_t at = 0;
  for (const Row& row : kRows) {
    for (std::string_view rest = row.names; !rest.empty();) {
      const size_t end = std::min(rest.find('|'), rest.size());
      all[at++] = {rest.substr(0, end), row.codePage};
      rest.remove_prefix(std::min(end + 1, rest.size()));
    }
  }
  // Sorted for the binary search in lookUp. A name belongs in one row only, since std::sort leaves
  // the order of equal names open.
  std::sort(all.begin(), all.end(), [](const Name& a, const Name& b) { return a.name < b.name; });
  return all;
}();

std::string normalised(std::string_view text) {
  std::string name(trimmedView(text));
  for (char& c : name) c = c == '_' ? '-' : asciiLower(c);
  // The longer mark goes first; otherwise "no-bom-utf-8" would lose "bom-" and become "no-utf-8".
  for (const std::string_view mark : {"no-bom-", "bom-"}) {
    if (const size_t at = name.find(mark); at != std::string::npos) name.erase(at, mark.size());
  }
  std::erase_if(name, [](char c) { return c == '"' || c == '\''; });
  if (name.starts_with("iso8859")) name.insert(name.begin() + 3, '-');  // so Java once wrote it
  if (name.starts_with("cp-")) name.erase(2, 1);
  return name;
}

int32_t lookUp(std::string_view name) {
  // This takes in the empty name, and so a null one in codePageFromName.
  if (name.size() < 3 || name == "ansi") return getAnsiCodePage();
  if (name.starts_with("hexlower")) return EncodingMode::hexLower;
  if (name.starts_with("hex")) return EncodingMode::hex;
  if (name.starts_with("quoted")) return EncodingMode::qp;
  const auto at = std::lower_bound(kNames.begin(), kNames.end(), name,
                                   [](const Name& entry, std::string_view wanted) { return entry.name < wanted; });
  return at != kNames.end() && at->name == name ? at->codePage : 0;
}

const char* preferredName(int32_t codePage) {
  // These numbers are encoding modes, except 37, which is a real code page and is looked up in the
  // rows.
  if (codePage >= 1 && codePage <= 99 && codePage != 37) return encodingModeName(codePage);
  const auto at = std::lower_bound(std::begin(kRows), std::end(kRows), codePage,
                                   [](const Row& row, int32_t wanted) { return row.codePage < wanted; });
  return at != std::end(kRows) && at->codePage == codePage ? at->preferred : "";
}

}  // namespace

int32_t charsetNameToCodePage(StringBuffer& name) {
  const std::string normal = normalised(name.view());
  name.setString(normal);
  return lookUp(normal);
}

// Leaves the normalised name in the buffer, as charsetNameToCodePage does.
bool isKnownCharset(StringBuffer& name) { return charsetNameToCodePage(name) != 0; }

int32_t codePageFromName(const char* name) { return lookUp(normalised(name ? name : "")); }

// Each replacement has the printable characters of the other charset in the same places and adds
// more, so it reads text of both.
uint32_t readingCodePage(uint32_t codePage) {
  constexpr uint32_t kEucKr = 51949, kKorean = 949, kIsoTurkish = 28599, kTurkish = 1254;
  return codePage == kEucKr ? kKorean : codePage == kIsoTurkish ? kTurkish : codePage;
}

bool isKnownCharsetName(const char* name) { return codePageFromName(name) != 0; }

bool codePageToName(int32_t codePage, StringBuffer& out) {
  out.setString(preferredName(codePage));
  return !out.isEmpty();
}

// Without a prefix the earlier choice about the mark stays. An unknown name gives false, and the
// earlier code page is lost.
bool _qxCharset::setByName(const char* name) {
  std::string_view text = name && *name ? name : "ansi";
  for (const auto& [prefix, choice] : {std::pair{std::string_view("bom"), bomWanted}, {"no-bom", bomRefused}}) {
    if (text.starts_with(prefix) && text.size() > prefix.size() &&
        (text[prefix.size()] == '-' || text[prefix.size()] == ':')) {
      m_bomChoice = choice;
      text.remove_prefix(prefix.size() + 1);
      break;
    }
  }
  if (text == "default" || text == "x-user-defined") {
    clear();
    return true;
  }
  if (equalsNoCase(text.data(), "oem")) {
    setByCodePage(getOemCodePage());
    return true;
  }
  // Prefixes are only cut from the front, so data() still ends with the NUL of the name.
  m_codePage = codePageFromName(text.data());
  m_name.setString(preferredName(m_codePage));
  return m_codePage != 0;
}

void _qxCharset::setByCodePage(int32_t codePage) {
  const char* const name = preferredName(codePage);
  // An unknown code page becomes 0 with an empty name, so the two fields agree.
  m_codePage = *name ? codePage : 0;
  m_name.setString(name);
}

void _qxCharset::clear() {
  m_codePage = 0;
  m_name.clearKeepCapacity();
}

void _qxCharset::copyFrom(const _qxCharset& other) {
  m_codePage = other.m_codePage;
  m_name.setStringSb(other.m_name);
  m_bomChoice = other.m_bomChoice;
}

}  // namespace tolvane
