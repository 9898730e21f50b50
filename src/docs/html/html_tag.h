// Single tags of HTML, as pages write them, and the classes into which the parser sorts their names.
#pragma once
#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tolvane {

// The length of the tag that the text begins with, through the first ">" outside a quoted value; 0 when it has no end.
size_t htmlTagLength(std::string_view text);

// Appends an attribute's value on one line, with "&quot;" for a quote behind a backslash.
void appendCleanHtmlValue(std::string_view value, std::string& out);

// The parts of one tag. They point into its text, with their case and their references as written.
class HtmlTag {
 public:
  enum Kind : uint8_t { kStart, kEnd, kSelfClosed };
  struct Attribute {
    std::string_view name, value;
    char quote = 0;  // the one that the value needs; 0 when there is no value
  };
  static constexpr size_t kMaxAttributes = 100;

  HtmlTag() = default;
  explicit HtmlTag(std::string_view text) { read(text); }

  void read(std::string_view text);                                // from "<" through ">"
  std::string_view valueOf(std::string_view attributeName) const;  // trimmed; empty for none
  std::string cleanText() const;                                   // single spaces, and every value in quotes

  Kind kind = kStart;
  std::string_view name;
  std::vector<Attribute> attributes;
};

// Names are sorted into classes mostly by how they begin; a class is an index into the rows below.
using HtmlClass = uint8_t;

namespace htmlTrait {
enum : uint8_t {
  kExact = 1,       // the name is just this
  kEmpty = 2,       // holds nothing
  kInline = 4,      // white space behind its tags counts
  kFormatting = 8,  // dropped unless somebody asks for it
  kStyle = kInline | kFormatting,
};

struct Row {
  std::string_view start;
  uint8_t traits = 0;
};

// By first letter; within one, the first match counts.
// clang-format off
inline constexpr Row kRows[] = {
    {"a", kExact | kInline}, {"area", kEmpty}, {"address"}, {"applet"},
    {"b", kExact | kStyle}, {"br", kEmpty | kStyle}, {"bi", kStyle}, {"body"}, {"basef", kEmpty}, {"base", kEmpty},
        {"block"}, {"bgso", kEmpty}, {"blin", kEmpty}, {"butt", kEmpty},
    {"cent", kStyle}, {"capt"}, {"colg"}, {"col", kEmpty}, {"cite"},
    {"dl"}, {"dt"}, {"dd"}, {"div"}, {"dir"}, {"de"},
    {"emb", kEmpty}, {"em", kStyle},
    {"fon", kStyle}, {"for"}, {"frames"}, {"fram", kEmpty}, {"fiel", kEmpty},
    {"h1"}, {"h2"}, {"h3"}, {"h4"}, {"h5"}, {"h6"}, {"hr", kEmpty}, {"ht"}, {"he"},
    {"i", kExact | kStyle}, {"im", kEmpty}, {"inpu", kEmpty}, {"if", kEmpty}, {"isindex", kEmpty}, {"ins"},
        {"ilay", kEmpty},
    {"k", kEmpty},
    {"link", kEmpty}, {"line"}, {"li"}, {"lab"}, {"lay", kEmpty}, {"leg", kEmpty},
    {"meta", kEmpty}, {"mso:div"}, {"map"}, {"menu"}, {"mar", kEmpty}, {"mul", kEmpty},
    {"nos"}, {"nof"}, {"nob", kEmpty}, {"noe", kEmpty}, {"nol", kEmpty},
    {"opti"}, {"obj", kEmpty}, {"ol"}, {"optg", kEmpty},
    {"p", kExact}, {"pre", kInline}, {"para", kEmpty},
    {"s", kExact | kFormatting}, {"spac", kEmpty}, {"sp", kInline}, {"strong", kStyle}, {"script"}, {"style"}, {"sele"},
        {"smal", kStyle}, {"strik", kStyle}, {"sub", kStyle}, {"sup", kStyle}, {"serv", kEmpty},
    {"tr"}, {"td"}, {"table"}, {"thead"}, {"th"}, {"title"}, {"tfoot"}, {"texta"}, {"tbody"}, {"tt", kStyle},
    {"u", kExact | kStyle}, {"ul"},
    {"v"},
    {"w", kEmpty},
    {"~"},  // every other name
};
// clang-format on
}  // namespace htmlTrait

inline constexpr HtmlClass kCustomHtmlClass = std::size(htmlTrait::kRows) - 1;

// The name is in lower case.
constexpr HtmlClass htmlClassOf(std::string_view name) {
  if (name.empty()) return kCustomHtmlClass;
  const auto* const last = htmlTrait::kRows + kCustomHtmlClass;
  const auto isBefore = [&](const htmlTrait::Row& row) { return row.start[0] < name[0]; };
  for (auto* row = std::partition_point(htmlTrait::kRows, last, isBefore); row < last && row->start[0] == name[0];
       ++row) {
    if (row->traits & htmlTrait::kExact ? name == row->start : name.starts_with(row->start)) {
      return HtmlClass(row - htmlTrait::kRows);
    }
  }
  return kCustomHtmlClass;
}

constexpr bool hasTrait(HtmlClass htmlClass, uint8_t trait) { return htmlTrait::kRows[htmlClass].traits & trait; }

}  // namespace tolvane
