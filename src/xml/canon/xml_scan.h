// Reads single pieces of XML markup where they lie, for those who work on the text itself and not on a tree: the
// canonical form and signatures. Nothing is copied or decoded. Each reader takes the text from its piece on, and
// returns the position behind the piece, or null when that is malformed or does not end. Safe from any thread.
#pragma once
#include <string_view>
#include <vector>

namespace tolvane {

class LogBase;

inline constexpr std::string_view kXmlNamespaceUri = "http://www.w3.org/XML/1998/namespace";

struct XmlStartTag {
  struct Attribute {
    std::string_view name;
    std::string_view value;  // as written between the quotes
  };
  struct Namespace {
    std::string_view prefix;  // empty for the default namespace
    std::string_view uri;     // as written
  };

  void add(std::string_view name, std::string_view value);  // to the attributes or to the namespaces

  std::string_view name;
  bool isEmptyElement = false;  // ends with "/>"
  std::vector<Attribute> attributes;
  std::vector<Namespace> namespaces;
};

// The two halves of "prefix:local". Without a colon all is local.
inline std::string_view xmlPrefixOf(std::string_view name) {
  for (size_t i = 0; i < name.size(); ++i) {
    if (name[i] == ':') return name.substr(0, i);
  }
  return {};
}
inline std::string_view xmlLocalNameOf(std::string_view name) { return name.substr(name.find(':') + 1); }

// Whether "#value" can refer to an element by an attribute of this name.
bool isXmlIdAttribute(std::string_view name);

// Replaces what the tag held; reusing one tag saves its memory. Failures are logged.
const char* captureElementTag(std::string_view text, XmlStartTag& tag, LogBase& log);

const char* skipXmlComment(std::string_view text);      // <!-- ... -->
const char* skipXmlInstruction(std::string_view text);  // <? ... ?>, the XML declaration too
const char* skipXmlCdata(std::string_view text);        // <![CDATA[ ... ]]>
bool isXmlDeclaration(std::string_view text);

// The character of a reference's name such as "#233" or "#xE9"; 0 when it names none.
char32_t xmlCharacterOf(std::string_view name);

}  // namespace tolvane
